import { isDisabled } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { afterRest, defineJob, growingPauses, startJob } from '../core/jobs.ts';
import { sendMail, type MailOutcome } from '../core/outbox.ts';
import type { Service } from '../core/service.ts';
import { stateOf, type LinkRow, type LinkState } from './links.ts';
import { noteMailed } from './mailing.ts';

/** What a rule writes to somebody for whom it has made links. */
type Letter = {
  company_id: string;
  recipient: { name: string; email: string };
  subject: string;
  text: string;
  links: string[];
};

/** How a letter stands. While a server is busy it waits, and is tried again by itself. */
export type LetterState = {
  status: 'waiting' | 'sent' | 'failed' | 'ambiguous';
  reason: '' | 'withdrawn' | Exclude<MailOutcome, 'sent'>;
  next_attempt_at: string | null;
};

/** Letters stand in the lists of the features whose rules write them. */
type Feature = {
  /**
   * One that waits. While a server was busy its recipient may have left, or somebody has decided that he gets nothing: then
   * it is withdrawn.
   */
  find: (service: Service, id: string) => Letter | 'withdrawn' | undefined;
  /** Keeps how they stand now, and tells people which didn't arrive. */
  settle: (db: Database, letters: (LetterState & { id: string })[]) => void;
};

type Input = { kind: string; id: string; since: string };
const features = new Map<string, Feature>();

/** Answers what hands over the letters of a feature that wait, in the change around its call. */
export function defineLetters(kind: string, feature: Feature) {
  features.set(kind, feature);
  return (service: Service, ids: string[]) => send(service, kind, ids, new Date().toISOString());
}

function send(service: Service, kind: string, ids: string[], since: string) {
  const { find, settle } = features.get(kind)!;
  const letters = ids.flatMap((id) => {
    const letter = find(service, id);
    const state =
      letter === 'withdrawn' ? failed(letter) : letter && handOver(service.db, letter, { kind, id, since });
    return state ? { id, ...state } : [];
  });
  settle(service.db, letters);
  return letters;
}

const failed = (reason: LetterState['reason']): LetterState => ({
  status: 'failed',
  reason,
  next_attempt_at: null
});
const hasWaitedLong = (since: string) => Date.now() - Date.parse(since) > dayLength;
const [shortestPause, longestPause] = [5 * 60_000, 6 * 60 * 60_000];

/** A busy server is asked again for a day, each time after as long again as the letter has waited already. */
function handOver(db: Database, letter: Letter, input: Input): LetterState {
  const { company_id: companyId, recipient, subject, text, links: ids } = letter;
  const now = new Date().toISOString();
  const links = db.all<LinkRow>('SELECT * FROM share_links WHERE id IN (SELECT value FROM json_each(:ids))', {
    ids: JSON.stringify(ids)
  });
  const isAny = (state: LinkState) => links.some((link) => stateOf(db, link, now) === state);
  // Those that have ended by themselves nobody has taken back: the server was busy for too long. Deliveries from long ago
  // don't name theirs.
  if (ids.length > 0 && !isAny('open')) return failed(isAny('expired') ? 'later' : 'withdrawn');
  const outcome = sendMail(db, { to: recipient.email, subject, text });
  for (const { id } of links) noteMailed(db, id, { ...recipient, outcome }, now);
  if (outcome === 'sent') return { status: 'sent', reason: '', next_attempt_at: null };
  if (outcome === 'unknown') return { status: 'ambiguous', reason: outcome, next_attempt_at: null };
  if (outcome === 'refused' || hasWaitedLong(input.since)) return failed(outcome);
  const age = Date.parse(now) - Date.parse(input.since);
  const pause = Math.min(Math.max(age, shortestPause), longestPause);
  const at = new Date(Date.parse(now) + pause).toISOString();
  startJob(db, letterJob, { companyId }, input, { at });
  return { status: 'waiting', reason: outcome, next_attempt_at: at };
}

const letterJob = 'RULE_LETTER';

defineJob<Input>(
  letterJob,
  async ({ service, companyId }, { kind, id, since }) => {
    const { db } = service;
    if (isDisabled(db, companyId!)) return afterRest();
    try {
      db.transaction(() => send(service, kind, [id], since));
    } catch (error) {
      if (!hasWaitedLong(since)) throw error;
      console.error('[letters]', error);
      db.transaction(() => features.get(kind)!.settle(db, [{ id, ...failed('later') }]));
    }
  },
  { atOnce: 8, retryAfter: growingPauses, title: 'notifications.jobs.sharing' }
);
