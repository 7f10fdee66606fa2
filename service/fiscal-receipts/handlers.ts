import {
  getFiscalReceipt,
  getReceiptPicture,
  listFiscalReceipts,
  listFiscalVendors,
  listMoreWarranties,
  listWarranties,
  setFiscalReceiptNote,
  setFiscalReceiptPurpose,
  setFiscalReceiptWarranty,
  summariseFiscalReceipts,
  uploadFiscalReceipt
} from '#contract/fiscal-receipts.ts';
import { userIdOf } from '../core/access.ts';
import { companyOf, FileAnswer, handle, handleSlowly } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { addReceipt, readUpload, searchTextOf } from './intake.ts';
import { listReceipts, listVendors, summarise } from './list.ts';
import { findReceipt, itemsOf, readReceiptDetail } from './records.ts';
import './tables.ts';
import { groupWarranties, listGroup, warrantyEnd } from './warranties.ts';

companyOf(
  'receiptId',
  (db, id) =>
    db.one<{ company_id: string }>('SELECT company_id FROM fiscal_receipts WHERE id = :id', { id })
      ?.company_id
);

handle(listFiscalReceipts, ({ db, company, query }) => ({ data: listReceipts(db, company, query) }));
handle(listFiscalVendors, ({ db, company }) => listVendors(db, company));
handle(listWarranties, ({ db, company, now }) => groupWarranties(db, company, now));
handle(listMoreWarranties, ({ db, company, query, now }) => listGroup(db, company, now, query));
handle(summariseFiscalReceipts, ({ db, company, query }) => summarise(db, company, query));
handle(getFiscalReceipt, ({ db, company, params }) => readReceiptDetail(db, company, params.receiptId));

handle(getReceiptPicture, ({ db, company, params }) => {
  const { picture_hash: hash } = findReceipt(db, company.id, params.receiptId);
  if (!hash) throw notFound('The picture of this receipt');
  return new FileAnswer('racun.jpg', 'image/jpeg', { hash }, true);
});

handle(setFiscalReceiptWarranty, ({ db, company, params, body }) => {
  const { id, issued_on: day } = findReceipt(db, company.id, params.receiptId);
  const { is_warranty: isWarranty, warranty_years: years } = body;
  db.update('fiscal_receipts', id, {
    is_warranty: isWarranty,
    // They are found again when the mark comes back.
    warranty_years: years,
    warranty_until: isWarranty && years ? warrantyEnd(day, years) : null
  });
  return readReceiptDetail(db, company, id);
});

handle(setFiscalReceiptNote, ({ db, company, params, body }) => {
  const row = findReceipt(db, company.id, params.receiptId);
  const note = body.note.trim();
  const search_text = searchTextOf({ ...row, note, items: itemsOf(row) });
  db.updateVersion('fiscal_receipts', row.id, body.version ?? row.version, { note, search_text });
  return readReceiptDetail(db, company, row.id);
});

handle(setFiscalReceiptPurpose, ({ db, company, params, body }) => {
  const { id } = findReceipt(db, company.id, params.receiptId);
  db.update('fiscal_receipts', id, { purpose: body.purpose });
  return readReceiptDetail(db, company, id);
});

handleSlowly(
  uploadFiscalReceipt,
  async ({ service, db, company, caller, uploads, storeFile, now, change }) => {
    const file = uploads.find(({ field }) => field === 'file');
    if (!file) throw new Refusal(400, 'FILE_MISSING', 'The file is missing');
    const receipt = await readUpload(service, file, storeFile);
    return change(() => {
      const { id, isNew } = addReceipt(db, company, receipt, { userId: userIdOf(caller), at: now });
      return { receipt: readReceiptDetail(db, company, id), is_new: isNew };
    });
  }
);
