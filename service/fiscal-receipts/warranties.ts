import { parseDate } from '@internationalized/date';
import type { FiscalReceipt, WarrantyGroup } from '#contract/fiscal-receipts.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { emit } from '../core/events.ts';
import { defineJob, type Period } from '../core/jobs.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';
import { listColumns, toReceipt, type ListedRow, type ReceiptRow } from './records.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** A warranty ends in so many days. */
    'warranty.ending': { companyId: string; receiptId: string; days: number };
  }
}

/** How long an ended warranty is still shown. */
const daysAfter = 30;
/** So long before its end people hear of it: with time to plan a repair, and once more at the last moment. */
const reminders = [30, 7];

const later = (day: string, days: number) => parseDate(day).add({ days }).toString();

/** The last day: what was bought on 29 February runs out on the 28th in other years. */
export const warrantyEnd = (issuedOn: string, years: number) => parseDate(issuedOn).add({ years }).toString();

export function groupWarranties(db: Database, company: Pick<CompanyAccess, 'id' | 'pib'>, now: string) {
  const today = dayOf(now);
  const [week, month] = [later(today, 7), later(today, 30)];
  const rows = db.all<ListedRow>(
    `SELECT ${listColumns} FROM fiscal_receipts
     WHERE company_id = :id AND warranty_until >= :oldest ORDER BY warranty_until, issued_at`,
    { id: company.id, oldest: later(today, -daysAfter) }
  );
  const groups: Record<WarrantyGroup, FiscalReceipt[]> = {
    expiring_7: [],
    expiring_30: [],
    active: [],
    recently_expired: []
  };
  for (const row of rows) groups[groupOf(row.warranty_until!)].push(toReceipt(row, company));
  function groupOf(until: string): WarrantyGroup {
    if (until < today) return 'recently_expired';
    if (until <= week) return 'expiring_7';
    return until <= month ? 'expiring_30' : 'active';
  }

  const soon = groups.expiring_7.length + groups.expiring_30.length;
  return {
    summary: {
      active: soon + groups.active.length,
      expiring_7: groups.expiring_7.length,
      expiring_30: soon
    },
    ...groups,
    // The last to end first.
    recently_expired: groups.recently_expired.toReversed()
  };
}

/** Says which warranties have come near their end since the last time; what ended while nobody looked stays unsaid. */
export function remindOfWarranties(db: Database, { since, until }: Period) {
  const [from, today] = [dayOf(since), dayOf(until)];
  for (const days of reminders) {
    const ending = db.all<{ id: string; company_id: string; warranty_until: string }>(
      `SELECT id, company_id, warranty_until FROM fiscal_receipts
       WHERE warranty_until > :from AND warranty_until <= :to AND warranty_until >= :today`,
      { from: later(from, days), to: later(today, days), today }
    );
    for (const { id, company_id: companyId, warranty_until: end } of ending) {
      const left = parseDate(end).compare(parseDate(today));
      emit(db, 'warranty.ending', { companyId, receiptId: id, days: left });
    }
  }
}

defineJob<Period>(
  'WARRANTY_REMINDERS',
  async ({ service: { db } }, period) => db.transaction(() => remindOfWarranties(db, period)),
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
