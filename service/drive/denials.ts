import { identityOf, type Caller } from '../core/access.ts';
import { collect } from '../core/counting.ts';
import { Refusal } from '../core/refusal.ts';
import { watchAnswers } from '../core/visits.ts';
import { writeLog } from './log.ts';
import { readRow, visitOf } from './nodes.ts';
import { findPlace, toNodeId } from './rights.ts';

type Denial = { nodeId: number; caller: Caller; at: string; request: string; times: number };

/** Whoever is refused over and over leaves no endless list. */
const noteDenial = collect<Denial>({
  merge: (known, next) => ({ ...next, times: known.times + 1 }),
  write(db, _key, { nodeId, caller, at, request, times }) {
    const place = findPlace(db, nodeId);
    if (!place) return;
    writeLog(visitOf({ db, caller, now: at }), place, {
      action: 'denied',
      category: 'access',
      outcome: 'denied',
      isFile: Boolean(readRow(db, nodeId).is_file),
      details: { request, times }
    });
  }
});

/** Administrators see who has tried to reach what isn't open to him. */
watchAnswers((db, { endpoint, params, caller, at, error }) => {
  const nodeId = toNodeId(params.nodeId ?? '');
  if (!nodeId || !caller || !(error instanceof Refusal) || error.code !== 'FORBIDDEN') return;
  const request = `${endpoint.method} ${endpoint.path}`;
  noteDenial(db, `${identityOf(caller)} ${nodeId} ${request}`, { nodeId, caller, at, request, times: 1 });
});
