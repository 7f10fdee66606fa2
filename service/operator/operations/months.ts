import { setImmediate as nextTurn } from 'node:timers/promises';
import { parseDate } from '@internationalized/date';
import { collect } from '../../core/counting.ts';
import type { Database } from '../../core/database.ts';
import { dayOf } from '../../core/days.ts';
import { during } from '../../core/events.ts';
import { defineJob, growingPauses } from '../../core/jobs.ts';
import { bytesIn } from '../../workspace/storage.ts';
import './tables.ts';

declare module '../../core/events.ts' {
  interface EventMap {
    /** A machine has read pictures of text for a company. */
    'pages.recognised': { companyId: string; pages: number };
    /** A new revision of a file has so many more signatures than the one before. */
    'file.signed': { companyId: string; signatures: number };
  }
}

export const monthOf = (at: string) => dayOf(at).slice(0, 7);

const nothing = { signatures: 0, ai_calls: 0, ocr_pages: 0, ocr_documents: 0 };
type Sums = typeof nothing;

/** By company and hour, which lies in one month. */
const addToMonth = collect<Sums>({
  merge: (known, next) => ({
    signatures: known.signatures + next.signatures,
    ai_calls: known.ai_calls + next.ai_calls,
    ocr_pages: known.ocr_pages + next.ocr_pages,
    ocr_documents: known.ocr_documents + next.ocr_documents
  }),
  write: (db, key, sums) => {
    const [companyId = '', hour = ''] = key.split(' ');
    db.run(
      `INSERT INTO company_months (month, company_id, signatures, ai_calls, ocr_pages, ocr_documents)
       SELECT :month, id, :signatures, :ai_calls, :ocr_pages, :ocr_documents FROM companies WHERE id = :companyId
       ON CONFLICT DO UPDATE SET signatures = signatures + excluded.signatures, ai_calls = ai_calls + excluded.ai_calls,
         ocr_pages = ocr_pages + excluded.ocr_pages, ocr_documents = ocr_documents + excluded.ocr_documents`,
      { month: monthOf(`${hour}:00:00.000Z`), companyId, ...sums }
    );
  }
});
export const addToMonths = (db: Database, companyId: string, sums: Partial<Sums>) =>
  addToMonth(db, `${companyId} ${new Date().toISOString().slice(0, 13)}`, { ...nothing, ...sums });

during('pages.recognised', (db, { companyId, pages }) => {
  if (pages > 0) addToMonths(db, companyId, { ocr_pages: pages, ocr_documents: 1 });
});
during('file.signed', (db, { companyId, signatures }) => addToMonths(db, companyId, { signatures }));

/** Storage has no history of its own, so each month's end is kept. A service that was off then keeps what it finds later. */
defineJob<{ until: string }>(
  'MONTH_END',
  async ({ service }, { until }) => {
    const { db } = service;
    const month = parseDate(dayOf(until)).subtract({ days: 1 }).toString().slice(0, 7);
    for (const { id } of db.all<{ id: string }>('SELECT id FROM companies WHERE ended_at IS NULL')) {
      if (service.closed) return;
      keepStorage(db, id, month);
      await nextTurn();
    }
  },
  { clock: '0 0 1 * *', canStop: false, retryAfter: growingPauses, title: 'notifications.jobs.monthEnd' }
);

function keepStorage(db: Database, companyId: string, month: string) {
  const bytes = { drive: bytesIn('drive', db, companyId), mail: bytesIn('mail', db, companyId) };
  db.withoutWaiting(() =>
    db.run(
      `INSERT INTO company_months (month, company_id, drive_bytes, mail_bytes)
       SELECT :month, id, :drive, :mail FROM companies WHERE id = :companyId
       ON CONFLICT DO UPDATE SET drive_bytes = coalesce(drive_bytes, :drive), mail_bytes = coalesce(mail_bytes, :mail)`,
      { month, companyId, ...bytes }
    )
  );
}

/** Null stands for a storage that nobody has kept. */
type CompanyMonth = Sums & { month: string; drive_bytes: number | null; mail_bytes: number | null };

/** A company's last months, the oldest first. The present one ends with what there is now. */
export function monthsOf(db: Database, companyId: string, now: string, count = 6): CompanyMonth[] {
  const month = monthOf(now);
  const known = db.all<CompanyMonth>(
    `SELECT month, drive_bytes, mail_bytes, signatures, ai_calls, ocr_pages, ocr_documents
     FROM company_months WHERE company_id = :companyId AND month <= :month ORDER BY month DESC LIMIT :count`,
    { companyId, month, count }
  );
  const present = known[0]?.month === month ? known.shift() : undefined;
  const storage = {
    drive_bytes: bytesIn('drive', db, companyId),
    mail_bytes: bytesIn('mail', db, companyId)
  };
  return [...known.slice(0, count - 1).reverse(), { ...nothing, ...present, month, ...storage }];
}
