import type { PayableState } from '#contract/payables.ts';
import { personSql } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { membersOf } from '../notifications/receivers.ts';
import type { CaseRow } from './store.ts';

/** Who may take the next steps of a company's cases, and who of them asks. */
export type People = { readers: Person[]; deciders: Person[]; userId?: string; mayDecide: boolean };
type Person = { id: string; name: string };

export function findPeople(
  db: Database,
  companyId: string,
  userId: string | undefined,
  mayDecide: boolean
): People {
  const named = (ids: string[]) =>
    ids.map((id) => ({ id, name: nameOf(db, id) })).sort((a, b) => (a.name < b.name ? -1 : 1));
  return {
    readers: named(membersOf(db, companyId, { mayDo: ['ap-cases-read'] })),
    deciders: named(membersOf(db, companyId, { mayDo: ['ap-approvals-decide'] })),
    userId,
    mayDecide
  };
}

const nameOf = (db: Database, id: string) =>
  db.one<{ name: string }>(`SELECT ${personSql()} AS name FROM users WHERE id = :id`, {
    id
  })?.name ?? '';

const waitForReaders: PayableState[] = ['exception', 'ready', 'posting_failed', 'reversal'];

type Waiting = Pick<CaseRow, 'state' | 'assignee_id'>;

/** The one who has taken it; without one everybody who may, but only where that names somebody. */
function waitsFor(db: Database, row: Waiting, { readers, deciders }: People): Person[] {
  if (row.state === 'awaiting_approval') return deciders;
  if (!waitForReaders.includes(row.state)) return [];
  if (row.assignee_id) return [{ id: row.assignee_id, name: nameOf(db, row.assignee_id) }];
  return readers.length === 1 ? readers : [];
}

/** Whom lists name for a case, and for all that holds it up. */
export function turnOf(db: Database, row: Waiting, people: People) {
  const waiting = waitsFor(db, row, people);
  return {
    waits_for: waiting.map(({ name }) => name),
    waits_for_me:
      waiting.some(({ id }) => id === people.userId) ||
      (row.state === 'awaiting_approval' && people.mayDecide)
  };
}

/** The same as a condition, for lists. */
export function mineOnly({ readers, userId = '', mayDecide }: People) {
  const isOnlyReader = readers.length === 1 && readers[0]!.id === userId;
  const taken = isOnlyReader ? 'coalesce(assignee_id, :userId)' : 'assignee_id';
  const states = waitForReaders.map((state) => `'${state}'`).join();
  // The states come first, so that the index finds the cases.
  return mayDecide
    ? `state IN (${states}, 'awaiting_approval') AND (state = 'awaiting_approval' OR ${taken} = :userId)`
    : `state IN (${states}) AND ${taken} = :userId`;
}
