import { v7 as newId } from 'uuid';
import { largestReceiptFile } from '#contract/fiscal-receipts.ts';
import { sumOf, toCents } from '#domain/money.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { emit } from '../core/events.ts';
import type { StoreFile } from '../core/files.ts';
import type { Upload } from '../core/handle.ts';
import { defineJob, startJob } from '../core/jobs.ts';
import { Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { inThreads } from '../core/workers.ts';
import { receiptCategoryOf } from './category.ts';
import { readJournal, type ReceiptFacts } from './journal.ts';
import type * as reading from './reading.ts';
import type { ReceiptRow } from './records.ts';
import { readVerificationAddress } from './verification.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** A receipt is in the books, with all that could be read of it. */
    'fiscal-receipt.kept': { receiptId: string };
  }
}

const files = inThreads<typeof reading>(new URL('./reading.ts', import.meta.url));

const unread = readJournal('');

export type NewReceipt = { facts: ReceiptFacts; pictureHash: string | null; isPending: boolean };

/** Reads an uploaded receipt. Of a photo the code is read at once, and its words later. */
export async function readUpload(service: Service, upload: Upload, store: StoreFile): Promise<NewReceipt> {
  if (upload.size > largestReceiptFile) throw new Refusal(413, 'FILE_TOO_LARGE', 'The file is too large');
  const file = await files.readReceiptFile(() => service.files.bytes(upload.hash));
  const code = file.codes.flatMap((address) => {
    const verified = readVerificationAddress(address);
    return verified ? [{ ...verified, verification_url: address }] : [];
  })[0];

  const isPhoto = file.picture !== undefined && !file.facts;
  const read = isPhoto && !code ? await files.recogniseReceipt(file.picture!) : (file.facts ?? unread);
  const facts = { ...read, ...code };
  if (!facts.pfr_number || !facts.issued_at || !facts.total_amount) {
    throw new Refusal(422, 'RECEIPT_UNREADABLE', 'No fiscal receipt could be read from this file');
  }
  if (!facts.is_fiscal)
    throw new Refusal(422, 'NOT_FISCAL', 'This is a proforma or a training, not a receipt');
  // A journal without items says less than the picture.
  const isPaper = facts.items.length > 0 && !(isPhoto && !addsUp(facts));
  const picture = !isPaper && file.picture ? await store(file.picture) : undefined;
  return {
    facts: isPaper ? facts : { ...facts, journal: '', items: [] },
    pictureHash: picture?.hash ?? null,
    isPending: isPhoto && code !== undefined
  };
}

export const addsUp = ({ items, total_amount: total }: Pick<ReceiptFacts, 'items' | 'total_amount'>) =>
  Math.abs(toCents(sumOf(items.map((item) => item.total)))) === Math.abs(total);

/** Puts a receipt into the company's books. One whose number is known already stays as it is. */
export function addReceipt(
  db: Database,
  company: { id: string; pib: string },
  { facts, pictureHash, isPending }: NewReceipt,
  by: { userId?: string; at: string }
) {
  const known = db.one<{ id: string }>(
    'SELECT id FROM fiscal_receipts WHERE company_id = :id AND pfr_number = :number',
    { id: company.id, number: facts.pfr_number }
  );
  if (known) return { id: known.id, isNew: false };
  const { is_fiscal: _fiscal, ...columns } = facts;
  const id = newId();
  const shop = facts.vendor_name ? {} : findShop(db, company.id, facts.pfr_number);
  const buyerTin = taxNumberOf(facts.buyer_raw);
  db.insert('fiscal_receipts', {
    ...columns,
    ...shop,
    id,
    company_id: company.id,
    issued_on: dayOf(facts.issued_at),
    buyer_tin: buyerTin,
    items: JSON.stringify(facts.items),
    payments: JSON.stringify(facts.payments),
    currency: 'RSD',
    ai_category: receiptCategoryOf({ ...facts, ...shop }),
    // Whoever gives the company's number at the till buys for the company.
    purpose: buyerTin && buyerTin === company.pib ? 'business' : '',
    picture_hash: pictureHash,
    is_pending: isPending,
    search_text: searchTextOf({ ...facts, ...shop }),
    created_by: by.userId,
    created_at: by.at
  });
  if (isPending) startJob(db, job, { companyId: company.id, userId: by.userId }, { id });
  else emit(db, 'fiscal-receipt.kept', { receiptId: id });
  return { id, isNew: true };
}

/** "10:108734526" is a company, "12:108734526:82120" one with budget funds; other kinds are people. */
const taxNumberOf = (buyer: string) => /^(?:1[023]:)?(\d{9})(?::\d+)?$/.exec(buyer.trim())?.[1] ?? '';

type Found = Pick<ReceiptFacts, 'vendor_name' | 'vendor_tin' | 'pfr_number' | 'items'> & { note?: string };

export const searchTextOf = ({
  vendor_name: name,
  vendor_tin: tin,
  pfr_number: number,
  items,
  note = ''
}: Found) => foldText([name, tin, number, ...items.map((item) => item.name), note].join(' '));

type Shop = Pick<ReceiptFacts, 'vendor_name' | 'vendor_tin' | 'location_name' | 'address'>;

/** A fiscal device stands in one shop, and its number begins that of each receipt. */
const findShop = (db: Database, companyId: string, number: string): Partial<Shop> =>
  db.one<Shop>(
    `SELECT vendor_name, vendor_tin, location_name, address FROM fiscal_receipts
     WHERE company_id = :companyId AND pfr_number >= :device AND pfr_number < :device || '~' AND vendor_name <> ''
     LIMIT 1`,
    { companyId, device: `${number.split('-')[0]}-` }
  ) ?? {};

const job = 'FISCAL_RECEIPT_READING';

/** The words of a photo: the shop, and the items where they come to what the code says. */
defineJob<{ id: string }>(
  job,
  async ({ service }, { id }) => {
    const { db } = service;
    const find = () => db.one<ReceiptRow>('SELECT * FROM fiscal_receipts WHERE id = :id', { id });
    const receipt = find();
    if (!receipt?.is_pending || !receipt.picture_hash) return;
    const { picture_hash: hash } = receipt;
    const read = await files
      .recogniseReceipt(() => service.files.bytes(hash))
      .catch((error: unknown) => {
        // The receipt stays what its code says.
        console.error('[fiscal-receipts]', error);
        return unread;
      });
    if (service.closed) return;
    emit(db, 'pages.recognised', { companyId: receipt.company_id, pages: read === unread ? 0 : 1 });
    db.transaction(() => {
      const row = find();
      if (!row) return;
      db.update('fiscal_receipts', id, completed(row, read));
      emit(db, 'fiscal-receipt.kept', { receiptId: id });
    });
  },
  { atOnce: 1, canStop: false, retryAfter: [10, 60, 600], title: 'notifications.jobs.receiptReading' }
);

function completed(row: ReceiptRow, read: ReceiptFacts) {
  const items = addsUp({ items: read.items, total_amount: row.total_amount }) ? read.items : [];
  const facts = {
    vendor_name: row.vendor_name || read.vendor_name,
    vendor_tin: row.vendor_tin || read.vendor_tin,
    location_name: row.location_name || read.location_name,
    address: row.address || read.address,
    cashier: row.cashier || read.cashier,
    invoice_number: row.invoice_number || read.invoice_number
  };
  return {
    ...facts,
    items: JSON.stringify(items),
    payments: JSON.stringify(
      toCents(sumOf(read.payments.map(({ amount }) => amount))) === Math.abs(row.total_amount)
        ? read.payments
        : []
    ),
    ai_category: row.ai_category || receiptCategoryOf({ ...facts, items }),
    search_text: searchTextOf({ ...facts, pfr_number: row.pfr_number, note: row.note, items }),
    is_pending: false
  };
}
