/*
 * Keeps two lists that belong to a company: its vehicle plates and its saved addresses. Plates are
 * brought into one form before they are stored, and are deleted by that form. An address is stored
 * as JSON beside the columns by which it is found and sorted, and toSaved joins both again for the
 * answers.
 */
import { v7 as newId } from 'uuid';
import {
  addSavedAddress,
  addVehiclePlate,
  deleteSavedAddress,
  deleteVehiclePlate,
  listSavedAddresses,
  listVehiclePlates,
  type DespatchAddress,
  type SavedAddress
} from '#contract/despatch-advices.ts';
import { handle } from '../core/handle.ts';
import { findPartner } from '../partners/partners.ts';

handle(listVehiclePlates, ({ db, company }) => ({
  plates: db
    .all<{ plate: string }>('SELECT plate FROM vehicle_plates WHERE company_id = :companyId ORDER BY plate', {
      companyId: company.id
    })
    .map(({ plate }) => plate)
}));

/** Plates are written in many ways; kept in one, the same vehicle stands in the list once. */
handle(addVehiclePlate, ({ db, company, body, now }) => {
  // "bg 123-ab" becomes BG123AB and then BG-123-AB. A plate of another pattern stays in capitals
  // without spaces or hyphens.
  const plate = body.plate
    .toUpperCase()
    .replace(/[\s-]+/g, '')
    .replace(/^([A-ZČĆŠŽĐ]{2})(\d{3,5})([A-ZČĆŠŽĐ]{2})$/, '$1-$2-$3');
  db.run(
    'INSERT OR IGNORE INTO vehicle_plates (company_id, plate, created_at) VALUES (:companyId, :plate, :now)',
    {
      companyId: company.id,
      plate,
      now
    }
  );
  return { plate };
});

handle(deleteVehiclePlate, ({ db, company, params }) => {
  db.run('DELETE FROM vehicle_plates WHERE company_id = :companyId AND plate = :plate', {
    companyId: company.id,
    plate: params.plate
  });
});

type Row = Pick<SavedAddress, 'id' | 'partner_id' | 'label'> & { address: string; is_default: number };
/**
 * The flag is set last, as a boolean in place of the stored 0 or 1.
 */
const toSaved = ({ address, is_default: isDefault, ...row }: Row): SavedAddress => ({
  ...row,
  ...(JSON.parse(address) as DespatchAddress),
  is_default: Boolean(isDefault)
});

// IS also matches null, where = would not: without a partner in the query, the addresses that
// belong to none are listed.
handle(listSavedAddresses, ({ db, company, query }) =>
  db
    .all<Row>(
      `SELECT id, partner_id, label, address, is_default FROM saved_addresses
       WHERE company_id = :companyId AND partner_id IS :partnerId ORDER BY is_default DESC, label, id`,
      { companyId: company.id, partnerId: query.partner_id ?? null }
    )
    .map(toSaved)
);

handle(addSavedAddress, ({ db, company, body, now }) => {
  // What is left after these fields is the address itself, so the operation's id doesn't get into
  // the stored JSON.
  const { partner_id: partnerId, label, is_default: isDefault, operation_id: _id, ...address } = body;
  if (partnerId) findPartner(db, company.id, partnerId);
  const row = {
    id: newId(),
    partner_id: partnerId,
    label: label.trim(),
    address: JSON.stringify(address),
    is_default: Number(isDefault)
  };
  db.insert('saved_addresses', { ...row, company_id: company.id, created_at: now });
  return toSaved(row);
});

handle(deleteSavedAddress, ({ db, company, params }) => {
  db.run('DELETE FROM saved_addresses WHERE id = :id AND company_id = :companyId', {
    id: params.addressId,
    companyId: company.id
  });
});
