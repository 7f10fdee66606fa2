import {
  createEntity,
  getEntityTree,
  listEntities,
  moveEntity,
  updateEntity
} from '#contract/asset-assurance.ts';
import { canLieIn, type EntityType } from '#domain/property-places.ts';
import { userIdOf } from '../core/access.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { checkLater, refreshPlace } from './checking.ts';
import {
  columnsOf,
  findEntity,
  followStatus,
  insertEntity,
  joinBuilding,
  pathTo,
  settleEnd,
  showEntity,
  shownEntitySql,
  toEntity,
  type EntityRow,
  type ShownEntity
} from './entities.ts';
import { namedAnew, namerOf } from './naming.ts';
import { takeContract } from './reviews.ts';
import { findPortfolio } from './store.ts';
import { matchAgain } from './watching.ts';

// ---- Lists

/** Where a list goes on: the sorting of the last row, sealed in Base64 since names hold any sign. */
const cursorOf = (row: Pick<EntityRow, 'status' | 'sort_name' | 'id'>) =>
  Buffer.from(JSON.stringify([row.status, row.sort_name, row.id])).toString('base64url');
function readCursor(cursor: string | undefined) {
  if (!cursor) return;
  try {
    const [status, name, id] = JSON.parse(Buffer.from(cursor, 'base64url').toString()) as string[];
    if (typeof status === 'string' && typeof name === 'string' && typeof id === 'string')
      return { status, name, id };
  } catch {
    // Refused below, as what was made up.
  }
  throw new Refusal(400, 'INVALID_CURSOR', 'This list has no such place');
}

/** One part of a list, by name, those that are no longer in use last. */
function readPart(
  db: Database,
  wanted: Conditions,
  { cursor, limit = 100 }: { cursor?: string; limit?: number }
) {
  const after = readCursor(cursor);
  const rows = db.all<ShownEntity>(
    `${shownEntitySql} WHERE ${wanted.sql}
       ${after ? 'AND (e.status, e.sort_name, e.id) > (:afterStatus, :afterName, :afterId)' : ''}
     ORDER BY e.status, e.sort_name, e.id LIMIT :most`,
    {
      ...wanted.values,
      most: limit + 1,
      ...(after && { afterStatus: after.status, afterName: after.name, afterId: after.id })
    }
  );
  const shown = rows.slice(0, limit);
  return { items: shown.map(toEntity), next_cursor: rows.length > limit ? cursorOf(shown.at(-1)!) : '' };
}

handle(listEntities, (call) => {
  const { db, query } = call;
  const { id } = findPortfolio(call);
  const wanted = new Conditions()
    .add('e.portfolio_id = ?', id)
    .add('e.entity_type = ?', query.entity_type)
    .add('(e.id = ? OR e.reference = ?)', query.reference)
    .addWords(query.search, 'instr(e.search_text, ?) > 0');
  return readPart(db, wanted, query);
});

handle(getEntityTree, (call) => {
  const { db, query } = call;
  const { id } = findPortfolio(call);
  const parent = query.parent_id ? findEntity(db, id, query.parent_id) : undefined;
  const wanted = new Conditions().add('e.portfolio_id = ?', id);
  if (parent) wanted.add('e.parent_id = ?', parent.id);
  else wanted.add('e.parent_id IS NULL');
  return {
    ...readPart(db, wanted, query),
    entity: parent ? showEntity(db, parent.id) : null,
    path: parent ? pathTo(db, parent.id).slice(0, -1) : []
  };
});

// ---- Changes

function refuseTaken(db: Database, portfolioId: string, reference: string, except?: string) {
  const known =
    reference &&
    db.one(
      `SELECT 1 FROM portfolio_entities
       WHERE portfolio_id = :portfolioId AND reference = :reference AND reference <> '' AND id IS NOT :except`,
      {
        portfolioId,
        reference,
        except
      }
    );
  if (known)
    throw new Refusal(409, 'REFERENCE_TAKEN', `Another property has the number "${reference}"`, {
      details: { field: 'reference' }
    });
}

function refuseWrongParent(type: EntityType, parent: EntityRow | undefined) {
  if (canLieIn(type, parent?.entity_type ?? null)) return;
  throw new Refusal(409, 'WRONG_PARENT', 'It can not lie there');
}

/** What lies in a place that is no longer in use isn't either. */
function refuseArchived(parent: EntityRow | undefined) {
  if (parent?.status === 'archived')
    throw new Refusal(409, 'PARENT_ARCHIVED', `"${parent.display_name}" is no longer in use`);
}

handle(createEntity, (call) => {
  const { db, body } = call;
  const portfolio = findPortfolio(call);
  const parent = body.parent_id ? findEntity(db, portfolio.id, body.parent_id) : undefined;
  refuseWrongParent(body.entity_type, parent);
  refuseArchived(parent);
  refuseTaken(db, portfolio.id, body.reference.trim());
  const namer = namerOf(call, portfolio);
  const id = insertEntity(db, portfolio, { type: body.entity_type, parent, facts: body, namer });
  if (body.entity_type === 'lease')
    takeContract(db, portfolio, findEntity(db, portfolio.id, id), {
      now: call.now,
      userId: userIdOf(call.caller)
    });
  refreshPlace(db, id, call.now);
  matchAgain(db, portfolio, namer === null ? body : undefined);
  return showEntity(db, id);
});

handle(updateEntity, (call) => {
  const { db, params, body } = call;
  const portfolio = findPortfolio(call);
  const row = findEntity(db, portfolio.id, params.entityId);
  // Two systems may have given it to two places.
  if (body.reference.trim() !== row.reference) refuseTaken(db, portfolio.id, body.reference.trim(), row.id);
  if (row.status !== body.status && body.status === 'active' && row.parent_id)
    refuseArchived(findEntity(db, portfolio.id, row.parent_id));
  const columns = columnsOf(body);
  const namer = namedAnew(namerOf(call, portfolio), row, columns);
  const wanted = { status: body.status, valid_to: body.valid_to, parent_id: row.parent_id };
  const settled = settleEnd(db, row, wanted, call.now);
  db.updateVersion('portfolio_entities', row.id, body.expected_version, {
    ...columns,
    ...settled,
    named_by: namer
  });
  if (row.status !== settled.status) {
    followStatus(db, row, settled.status);
    checkLater(db, portfolio);
  }
  refreshPlace(db, row.id, call.now);
  matchAgain(db, portfolio, namer === null ? body : undefined);
  return showEntity(db, row.id);
});

handle(moveEntity, (call) => {
  const { db, params, body } = call;
  const portfolio = findPortfolio(call);
  const row = findEntity(db, portfolio.id, params.entityId);
  const parent = body.parent_id ? findEntity(db, portfolio.id, body.parent_id) : undefined;
  refuseWrongParent(row.entity_type, parent);
  if (parent && pathTo(db, parent.id).some(({ id }) => id === row.id))
    throw new Refusal(409, 'WRONG_PARENT', 'A property can not lie in itself');
  if (row.status === 'active') refuseArchived(parent);
  db.updateVersion('portfolio_entities', row.id, body.expected_version, { parent_id: parent?.id });
  const buildingId = parent?.building_id ?? row.id;
  if (buildingId !== row.building_id) {
    joinBuilding(db, row.id, buildingId);
    for (const id of [row.building_id, buildingId]) refreshPlace(db, id, call.now);
  }
  return showEntity(db, row.id);
});
