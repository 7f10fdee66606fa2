import { v7 as newId } from 'uuid';
import {
  addStorageLocation,
  addStorageUnit,
  deleteStorageLocation,
  deleteStorageUnit,
  editStorageLocation,
  editStorageUnit,
  listStorageLocations,
  moveStorageUnit,
  type StorageLocation,
  type StorageUnit
} from '#contract/archive-types.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { handle } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import './tables.ts';

type Unit = Pick<StorageUnit, 'id' | 'name'> & { location_id: string };
type Filled = Unit & Pick<StorageUnit, 'document_count' | 'last_added'>;

handle(listStorageLocations, ({ db, company }) => {
  const at = { companyId: company.id };
  const units = Map.groupBy(
    db.all<Filled>(
      `SELECT units.*, COUNT(documents.id) AS document_count, MAX(documents.created_at) AS last_added
       FROM storage_units units JOIN storage_locations places ON places.id = location_id
       LEFT JOIN archive_documents documents ON storage_id = units.id AND documents.company_id = places.company_id
       WHERE places.company_id = :companyId GROUP BY units.id ORDER BY units.id`,
      at
    ),
    ({ location_id }) => location_id
  );
  return db
    .all<StorageLocation>(
      'SELECT id, name, address, version FROM storage_locations WHERE company_id = :companyId ORDER BY id',
      at
    )
    .map((place) => ({
      ...place,
      storages: (units.get(place.id) ?? []).map(({ location_id: _place, last_added: last, ...unit }) => ({
        ...unit,
        last_added: last && dayOf(last)
      }))
    }));
});

handle(addStorageLocation, ({ db, company, body }) => {
  const id = newId();
  const name = body.name.trim();
  refuseNamesake(db, 'storage_locations', { company_id: company.id }, name, id);
  db.insert('storage_locations', { id, company_id: company.id, name, address: body.address.trim() });
  return { id, version: 1 };
});

handle(editStorageLocation, ({ db, company, params, body }) => {
  const { id, version } = findLocation(db, company.id, params.locationId);
  const name = body.name.trim();
  refuseNamesake(db, 'storage_locations', { company_id: company.id }, name, id);
  const address = body.address.trim();
  return db.updateVersion('storage_locations', id, body.version ?? version, { name, address });
});

handle(deleteStorageLocation, ({ db, company, params }) => {
  const { id } = findLocation(db, company.id, params.locationId);
  if (db.one('SELECT 1 FROM storage_units WHERE location_id = :id LIMIT 1', { id })) throw notEmpty();
  db.run('DELETE FROM storage_locations WHERE id = :id', { id });
});

handle(addStorageUnit, ({ db, company, params, body }) => {
  const { id: locationId } = findLocation(db, company.id, params.locationId);
  const id = newId();
  const name = body.name.trim();
  refuseNamesake(db, 'storage_units', { location_id: locationId }, name, id);
  db.insert('storage_units', { id, location_id: locationId, name });
  return { id };
});

handle(editStorageUnit, ({ db, company, params, body }) => {
  const { id, location_id } = findUnit(db, company.id, params.unitId);
  const name = body.name.trim();
  refuseNamesake(db, 'storage_units', { location_id }, name, id);
  db.update('storage_units', id, { name });
});

handle(moveStorageUnit, ({ db, company, params, body }) => {
  const { id, name } = findUnit(db, company.id, params.unitId);
  const { id: locationId } = findLocation(db, company.id, body.location_id);
  refuseNamesake(db, 'storage_units', { location_id: locationId }, name, id);
  db.update('storage_units', id, { location_id: locationId });
});

handle(deleteStorageUnit, ({ db, company, params }) => {
  const { id } = findUnit(db, company.id, params.unitId);
  if (db.one('SELECT 1 FROM archive_documents WHERE storage_id = :id LIMIT 1', { id })) throw notEmpty();
  db.run('DELETE FROM storage_units WHERE id = :id', { id });
});

const notEmpty = () => new Refusal(409, 'NOT_EMPTY', 'Something is still kept here');

function findLocation(db: Database, companyId: string, id: string) {
  const place = db.one<{ id: string; version: number }>(
    'SELECT id, version FROM storage_locations WHERE id = :id AND company_id = :companyId',
    { id, companyId }
  );
  if (!place) throw notFound('This place');
  return place;
}

export const requireStorageUnit = (db: Database, companyId: string, id: string) =>
  void findUnit(db, companyId, id);

function findUnit(db: Database, companyId: string, id: string) {
  const unit = db.one<Unit>(
    `SELECT units.* FROM storage_units units JOIN storage_locations places ON places.id = location_id
     WHERE units.id = :id AND company_id = :companyId`,
    { id, companyId }
  );
  if (!unit) throw notFound('This storage unit');
  return unit;
}

/** The archive book prints these names: two places of one name couldn't be told apart. */
function refuseNamesake(
  db: Database,
  table: 'storage_locations' | 'storage_units',
  within: { company_id: string } | { location_id: string },
  name: string,
  id: string
) {
  const [[column, value]] = Object.entries(within) as [[string, string]];
  const namesake = db.one(
    `SELECT 1 FROM ${table} WHERE ${column} = :value AND name = :name COLLATE NOCASE AND id <> :id`,
    { value, name, id }
  );
  if (namesake) {
    throw new Refusal(409, 'NAME_TAKEN', `"${name}" already exists here`, { details: { field: 'name' } });
  }
}
