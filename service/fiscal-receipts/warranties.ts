import { parseDate } from '@internationalized/date';
import type { WarrantyGroup } from '#contract/fiscal-receipts.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { emit } from '../core/events.ts';
import { defineJob, type Period } from '../core/jobs.ts';
import { onceForEach } from '../core/pieces.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';
import { listColumns, toReceipt, type ListedRow, type ReceiptRow } from './records.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** A warranty ends in so many days. */
    'warranty.ending': { companyId: string; receiptId: string; days: number };
  }
}

type Company = Pick<CompanyAccess, 'id' | 'pib'>;

/** How long an ended warranty is still shown. */
const daysAfter = 30;
/** So long before its end people hear of it: with time to plan a repair, and once more at the last moment. */
const reminders = [30, 7];

const later = (day: string, days: number) => parseDate(day).add({ days }).toString();

/** The last day: what was bought on 29 February runs out on the 28th in other years. */
export const warrantyEnd = (issuedOn: string, years: number) => parseDate(issuedOn).add({ years }).toString();

const firstShown = 25;
const moreShown = 100;

export function groupWarranties(db: Database, company: Company, now: string) {
  const first = (group: WarrantyGroup) => listGroup(db, company, now, { group, offset: 0 }, firstShown);
  const groups = {
    expiring_7: first('expiring_7'),
    expiring_30: first('expiring_30'),
    active: first('active'),
    recently_expired: first('recently_expired')
  };
  const soon = groups.expiring_7.count + groups.expiring_30.count;
  return {
    summary: { active: soon + groups.active.count, expiring_7: groups.expiring_7.count, expiring_30: soon },
    groups
  };
}

export function listGroup(
  db: Database,
  company: Company,
  now: string,
  { group, offset }: { group: WarrantyGroup; offset: number },
  limit = moreShown
) {
  const today = dayOf(now);
  const ends = {
    recently_expired: [later(today, -daysAfter), later(today, -1)],
    expiring_7: [today, later(today, 7)],
    expiring_30: [later(today, 8), later(today, 30)],
    active: [later(today, 31), '9999-12-31']
  };
  const [from, to] = ends[group];
  const values = { id: company.id, from, to };
  const found = 'FROM fiscal_receipts WHERE company_id = :id AND warranty_until BETWEEN :from AND :to';
  const { count } = db.one<{ count: number }>(`SELECT COUNT(*) AS count ${found}`, values)!;
  // The last to end first.
  const order = group === 'recently_expired' ? 'DESC' : 'ASC';
  const rows = db.all<ListedRow>(
    `SELECT ${listColumns} ${found} ORDER BY warranty_until ${order}, issued_at ${order}, id
     LIMIT :limit OFFSET :offset`,
    { ...values, limit, offset }
  );
  return { count, receipts: rows.map((row) => toReceipt(row, company)) };
}

/** Which warranties have come near their end since the last time; what ended while nobody looked stays unsaid. */
function listEnding(db: Database, { since, until }: Period) {
  const [from, today] = [dayOf(since), dayOf(until)];
  const ending = new Map<string, { id: string; companyId: string; days: number }>();
  for (const days of reminders) {
    const found = db.all<{ id: string; company_id: string; warranty_until: string }>(
      `SELECT id, company_id, warranty_until FROM fiscal_receipts
       WHERE warranty_until > :from AND warranty_until <= :to AND warranty_until >= :today`,
      { from: later(from, days), to: later(today, days), today }
    );
    for (const { id, company_id: companyId, warranty_until: end } of found)
      ending.set(id, { id, companyId, days: parseDate(end).compare(parseDate(today)) });
  }
  return [...ending.values()];
}

defineJob<Period>(
  'WARRANTY_REMINDERS',
  (job, period) => {
    const { db } = job.service;
    return onceForEach(job, period, listEnding(db, period), ({ id: receiptId, ...ending }) =>
      emit(db, 'warranty.ending', { receiptId, ...ending })
    );
  },
  { clock: '0 8 * * *', atOnce: 1, canStop: false, title: 'notifications.jobs.warrantyReminders' }
);

notifyOn('warranty.ending', {
  type: 'warranty_ending',
  category: 'deadlines',
  title: 'warranty.notice',
  company: ({ companyId }) => companyId,
  receivers: ({ companyId }, db) => membersOf(db, companyId, { mayDo: ['archive-document'] }),
  groupKey: ({ receiptId }) => `warranty:${receiptId}`,
  content: ({ receiptId, days }, db) => {
    const receipt = db.one<ReceiptRow>('SELECT * FROM fiscal_receipts WHERE id = :receiptId', { receiptId })!;
    const [bought] = JSON.parse(receipt.items) as { name: string }[];
    return {
      subtitle: [bought?.name, receipt.vendor_name].filter(Boolean).join(' · '),
      values: { days },
      resource_type: 'fiscal_receipt',
      resource_id: receiptId,
      data: { path: `/company/fiscal-receipts/warranties?fiscalReceiptId=${receiptId}` }
    };
  }
});
