import { countArchiveWaiting, type ArchiveWaiting } from '#contract/archive.ts';
import { identityOf } from '../core/access.ts';
import { dayLength, dayOf } from '../core/days.ts';
import { handle, type Call } from '../core/handle.ts';
import { visitOf } from '../drive/nodes.ts';
import { countDueDeadlines } from './deadlines/deadlines.ts';
import { countLapsing } from './signing/signatures.ts';

/** Each room asks, and what the caller may see of many files takes a while. */
handle(countArchiveWaiting, (call) => {
  const key = `archive waiting ${call.company.id} ${identityOf(call.caller)} ${dayOf(call.now)}`;
  return call.db.remember(key, () => countWaiting(call));
});

function countWaiting(call: Call<typeof countArchiveWaiting>): ArchiveWaiting {
  const { db, company, now } = call;
  const inDays = (days: number) => dayOf(new Date(Date.parse(now) + days * dayLength).toISOString());
  const { documents, books } = db.one<{ documents: number; books: number }>(
    `SELECT
       (SELECT COUNT(*) FROM archive_documents WHERE company_id = :companyId AND status = 'review') AS documents,
       (SELECT COUNT(*) FROM archive_books books WHERE company_id = :companyId AND year < :year AND NOT EXISTS (
          SELECT 1 FROM archive_year_locks locks
          WHERE locks.company_id = books.company_id AND locks.year = books.year AND lifted_at IS NULL
        )) AS books`,
    { companyId: company.id, year: Number(dayOf(now).slice(0, 4)) }
  )!;
  return {
    documents,
    books,
    signatures: countLapsing(db, visitOf(call).viewer, company.id, inDays(30)),
    deadlines: countDueDeadlines(call, company.id, inDays(7))
  };
}
