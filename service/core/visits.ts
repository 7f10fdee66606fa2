import type { ServerResponse } from 'node:http';
import type { Endpoint } from '#contract/endpoint.ts';
import type { Caller } from './access.ts';
import type { Database } from './database.ts';

/** A call as far as it has come: a refused one may end before anybody knows who calls. */
export type Visit = {
  endpoint: Endpoint;
  requestId: string;
  at: string;
  caller?: Caller;
  /** On whom the call is booked. */
  userId?: string;
  companyId?: string;
  params: Record<string, string>;
  body?: unknown;
  ip: string;
  userAgent: string;
  /** What the records were called that it names, and of which files they tell. */
  subject?: string;
  nodeIds?: number[];
  /** Its entry in the audit log, where it has changed something. */
  auditId?: string;
  /** Another call must complete it: until then nothing was done that anybody would be told of. */
  isUnfinished?: boolean;
  /** Why it was refused, or has failed. */
  error?: unknown;
};

type Answer = { status: number; milliseconds: number };
type Watcher = (db: Database, visit: Visit, answer: Answer) => void;
const watchers: Watcher[] = [];

/**
 * Hears of every call once its answer has gone out, also of those that were refused. It comes with each read, so a
 * watcher only notes (`collect`) what is to be counted.
 */
export const watchAnswers = (watcher: Watcher) => void watchers.push(watcher);

export function follow(db: Database, visit: Visit, response: ServerResponse) {
  const begun = performance.now();
  response.once('finish', () => {
    const answer = { status: response.statusCode, milliseconds: Math.round(performance.now() - begun) };
    for (const watch of watchers) watch(db, visit, answer);
  });
}
