import { v7 as newId } from 'uuid';
import type { EntityFacts, PortfolioEntity } from '#contract/asset-assurance.ts';
import { nameSortKey } from '#domain/drive-names.ts';
import type { EntityType } from '#domain/property-places.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import type { PortfolioRow } from './store.ts';

export type EntityRow = Omit<PortfolioEntity, 'address' | 'child_count'> & {
  company_id: string;
  portfolio_id: string;
  building_id: string;
  sort_name: string;
  /** Where an import has brought it from; "" for what people have entered. */
  source_system: string;
  /** The place that has taken it along into the archive; none for what was archived by itself. */
  archived_with: string | null;
  search_text: string;
  /** Only among files that he may see it finds its papers; null for all of them. */
  named_by: string | null;
};

export const findEntity = (db: Database, portfolioId: string, id: string) => {
  const row = db.one<EntityRow>(
    'SELECT * FROM portfolio_entities WHERE id = :id AND portfolio_id = :portfolioId',
    { id, portfolioId }
  );
  if (!row) throw notFound('This property');
  return row;
};

export type ShownEntity = EntityRow & {
  child_count: number;
  building_address: string | null;
  building_postal_code: string | null;
  building_city: string | null;
};
/** All that a list shows, of the rows that the rest of the statement chooses from `e`. */
export const shownEntitySql = `
  SELECT e.*, b.address_line AS building_address, b.postal_code AS building_postal_code, b.city AS building_city,
    (SELECT count(*) FROM portfolio_entities c WHERE c.parent_id = e.id) AS child_count
  FROM portfolio_entities e JOIN portfolio_entities b ON b.id = e.building_id`;

type Address = Record<'address_line' | 'postal_code' | 'city', string | null>;
export const addressOf = ({ address_line: line, postal_code: code, city }: Address) =>
  [line, [code, city].filter(Boolean).join(' ')].filter(Boolean).join(', ');
export const addressSql =
  "concat_ws(', ', nullif(address_line, ''), nullif(trim(postal_code || ' ' || city), ''))";

export function toEntity(row: ShownEntity): PortfolioEntity {
  const isOwn = row.address_line || row.city;
  return {
    id: row.id,
    entity_type: row.entity_type,
    parent_id: row.parent_id,
    display_name: row.display_name,
    reference: row.reference,
    status: row.status,
    registry_reference: row.registry_reference,
    unit_reference: row.unit_reference,
    asset_class: row.asset_class,
    address_line: row.address_line,
    postal_code: row.postal_code,
    city: row.city,
    country_code: row.country_code,
    address: addressOf(
      isOwn
        ? row
        : {
            address_line: row.building_address,
            postal_code: row.building_postal_code,
            city: row.building_city
          }
    ),
    latitude: row.latitude,
    longitude: row.longitude,
    valid_from: row.valid_from,
    valid_to: row.valid_to,
    child_count: row.child_count,
    version: row.version
  };
}

export const showEntity = (db: Database, id: string) =>
  toEntity(db.one<ShownEntity>(`${shownEntitySql} WHERE e.id = :id`, { id })!);

export const showEntities = (db: Database, ids: string[]) =>
  db
    .all<ShownEntity>(
      `${shownEntitySql} WHERE e.id IN (SELECT value FROM json_each(:ids)) ORDER BY e.sort_name, e.id`,
      {
        ids: JSON.stringify(ids)
      }
    )
    .map(toEntity);

/** Its ancestors, top first, and the place itself. */
export const pathTo = (db: Database, id: string) =>
  db.all<Pick<EntityRow, 'id' | 'display_name' | 'entity_type'>>(
    `WITH RECURSIVE up (id, parent_id, display_name, entity_type, step) AS (
       SELECT id, parent_id, display_name, entity_type, 0 FROM portfolio_entities WHERE id = :id
       UNION ALL
       SELECT e.id, e.parent_id, e.display_name, e.entity_type, step + 1
       FROM up JOIN portfolio_entities e ON e.id = up.parent_id
     ) SELECT id, display_name, entity_type FROM up ORDER BY step DESC`,
    { id }
  );

/** A place and all that lies in it. */
export const belowSql = (id: string) => `
  WITH RECURSIVE below (id) AS (
    SELECT ${id} UNION ALL SELECT e.id FROM below JOIN portfolio_entities e ON e.parent_id = below.id
  ) SELECT id FROM below`;

/** A place takes along into another building what lies in it, and its tasks. */
export function joinBuilding(db: Database, id: string, buildingId: string) {
  db.run(`UPDATE portfolio_entities SET building_id = :buildingId WHERE id IN (${belowSql(':id')})`, {
    id,
    buildingId
  });
  db.run(`UPDATE portfolio_issues SET building_id = :buildingId WHERE entity_id IN (${belowSql(':id')})`, {
    id,
    buildingId
  });
}

/**
 * What lies in a place goes out of use with it, and comes back with it unless it was archived before. Answers how many
 * places have changed.
 */
export function followStatus(
  db: Database,
  { id, archived_with: takenAlongBy }: EntityRow,
  status: EntityRow['status']
) {
  if (status === 'archived')
    return db.run(
      `UPDATE portfolio_entities SET status = 'archived', archived_with = :id
       WHERE id IN (${belowSql(':id')}) AND id <> :id AND status = 'active'`,
      { id }
    );
  return db.run(
    `UPDATE portfolio_entities SET status = 'active', archived_with = NULL
     WHERE id IN (${belowSql(':id')}) AND (id = :id OR archived_with IN (:id, :takenAlongBy))`,
    { id, takenAlongBy }
  );
}

/** Whether a place has left the portfolio. On its last day it still belongs there. */
export const hasLeft = ({ valid_to: end }: Pick<EntityRow, 'valid_to'>, now: string) =>
  end !== null && end < dayOf(now);

/**
 * What has left the portfolio goes out of use with the next check. Whoever brings it back takes its end away, and one whose
 * end is put off is back, unless it lies in a place that isn't.
 */
export function settleEnd(
  db: Database,
  row: EntityRow,
  wanted: Pick<EntityRow, 'status' | 'valid_to' | 'parent_id'>,
  now: string
): Pick<EntityRow, 'status' | 'valid_to'> {
  const { status, valid_to } = wanted;
  if (row.status === 'active') return { status, valid_to };
  if (status === 'active') return { status, valid_to: hasLeft(wanted, now) ? null : valid_to };
  const isBack =
    hasLeft(row, now) &&
    !hasLeft(wanted, now) &&
    !db.one("SELECT 1 FROM portfolio_entities WHERE id = :id AND status = 'archived'", {
      id: wanted.parent_id
    });
  return { status: isBack ? 'active' : status, valid_to };
}

const searchTextOf = (facts: Partial<EntityFacts>) =>
  foldText(
    [
      facts.display_name,
      facts.reference,
      facts.registry_reference,
      facts.unit_reference,
      facts.address_line,
      facts.city
    ]
      .filter(Boolean)
      .join(' ')
  );

export function columnsOf(facts: EntityFacts) {
  const name = facts.display_name.trim();
  if (!name) throw new Refusal(400, 'NAME_REQUIRED', 'A property needs a name');
  if (facts.valid_from && facts.valid_to && facts.valid_to < facts.valid_from)
    throw new Refusal(400, 'WRONG_PERIOD', 'It ends before it begins');
  const columns = {
    display_name: name,
    reference: facts.reference.trim(),
    registry_reference: facts.registry_reference.trim(),
    unit_reference: facts.unit_reference.trim(),
    asset_class: facts.asset_class.trim(),
    address_line: facts.address_line.trim(),
    postal_code: facts.postal_code.trim(),
    city: facts.city.trim(),
    country_code: facts.country_code.trim().toUpperCase(),
    latitude: facts.latitude,
    longitude: facts.longitude,
    valid_from: facts.valid_from,
    valid_to: facts.valid_to
  };
  return { ...columns, sort_name: nameSortKey(name), search_text: searchTextOf(columns) };
}

/** Adds a place whose form and parent are right. */
export function insertEntity(
  db: Database,
  portfolio: Pick<PortfolioRow, 'id' | 'company_id'>,
  {
    type,
    parent,
    facts,
    namer,
    source = ''
  }: {
    type: EntityType;
    parent: Pick<EntityRow, 'id' | 'building_id'> | undefined;
    facts: EntityFacts;
    namer: string | null;
    source?: string;
  }
) {
  const id = newId();
  db.insert('portfolio_entities', {
    id,
    company_id: portfolio.company_id,
    portfolio_id: portfolio.id,
    parent_id: parent?.id,
    building_id: parent?.building_id ?? id,
    entity_type: type,
    source_system: source,
    named_by: namer,
    ...columnsOf(facts)
  });
  return id;
}
