import { seenFiles } from '../archive/documents.ts';
import { inNameOf, userIdOf } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { visitOf } from '../drive/nodes.ts';
import type { EntityRow } from './entities.ts';
import { seesAll } from './sight.ts';
import type { PortfolioRow } from './store.ts';

/*
 * Files are looked through for the names, numbers and addresses of places, and everybody who may see the portfolio hears
 * how many speak of one. Else whoever names a place "95.400,00" would learn whether a closed file holds this sum. So a place
 * finds papers only among the files that whoever has named it may see, until somebody who sees all of them stands by it.
 */

/** Who names a place now: null where he sees all files, so that it may be looked for in each. "" is a program. */
export const namerOf = (call: Parameters<typeof seesAll>[0], portfolio: PortfolioRow) =>
  seesAll(call, portfolio) ? null : (userIdOf(call.caller) ?? '');
export type Namer = ReturnType<typeof namerOf>;

/** Whoever sees all files stands by what he saves; anybody else answers for a name once he has changed it. */
export const namedAnew = (namer: Namer, before: EntityRow, after: { search_text: string }) =>
  namer === null || after.search_text !== before.search_text ? namer : before.named_by;

/** Somebody who sees all files has linked one with a place, and so knows it. Answers whether that is news. */
export const standBy = (db: Database, entityId: string, namer: Namer) =>
  namer === null &&
  db.run('UPDATE portfolio_entities SET named_by = NULL WHERE id = :entityId AND named_by IS NOT NULL', {
    entityId
  }) > 0;

/** For each of these files the people whose places it must not be looked through for. */
export function findBlind(db: Database, portfolio: PortfolioRow, nodeIds: number[]) {
  const blind = new Map(nodeIds.map((id) => [id, [] as string[]]));
  const namers = db.all<{ id: string }>(
    'SELECT DISTINCT named_by AS id FROM portfolio_entities WHERE portfolio_id = :id AND named_by IS NOT NULL',
    { id: portfolio.id }
  );
  for (const { id } of namers) {
    const caller = inNameOf(db, id);
    const { viewer } = caller ? visitOf({ db, caller, now: new Date().toISOString() }) : {};
    const seen = viewer && seenFiles(db, viewer, nodeIds);
    for (const [nodeId, people] of blind) if (!seen?.has(nodeId)) people.push(id);
  }
  return blind;
}

// Nothing is told any more to somebody who has left.
during('member.removed', (db, { companyId, userId }) => {
  db.run(
    'UPDATE portfolio_entities SET named_by = NULL WHERE company_id = :companyId AND named_by = :userId',
    {
      companyId,
      userId
    }
  );
});
