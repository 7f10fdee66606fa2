/*
 * Keeps a company's archive books, one for a year, and closes and reopens their years. Handlers
 * find the book within the caller's company first and then ask requireOpenYear before they change
 * it, so a handed-over year refuses them. Handing over adds a row to archive_year_locks, and
 * unlocking marks that row as lifted. Entries are filled in by a background job, which
 * syncArchiveBook only starts.
 */
import { v7 as newId } from 'uuid';
import {
  createArchiveBook,
  deleteArchiveBook,
  getArchiveBook,
  listArchiveBooks,
  submitTranscript,
  syncArchiveBook,
  unlockYear,
  updateArchiveBook,
  type ArchiveBook
} from '#contract/archive-books.ts';
import { userIdOf } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { companyOf, handle } from '../core/handle.ts';
import { startJob } from '../core/jobs.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { needsMending } from './entries.ts';
import { lockInForce, requireOpenYear } from './locks.ts';
import { syncJob } from './sync.ts';
import './tables.ts';

companyOf(
  'bookId',
  (db, id) =>
    db.one<{ company_id: string }>('SELECT company_id FROM archive_books WHERE id = :id', { id })?.company_id
);

type Row = Omit<ArchiveBook, 'deadline' | 'submitted_at'> & { locked_at: string | null };

/**
 * Ends inside its WHERE, so callers add further conditions with AND, and they must add GROUP BY
 * books.id or the counts would run over several books. The lock's conditions belong in the join:
 * as part of WHERE, lifted_at IS NULL would drop a book whose lock was lifted. A book without
 * entries counts 0.
 */
const booksSql = `
  SELECT books.id, books.name, books.year, document_types, locked_at, COUNT(entries.id) AS entry_count,
    COUNT(entries.id) FILTER (WHERE ${needsMending}) AS blockers
  FROM archive_books books LEFT JOIN archive_entries entries ON book_id = books.id
  LEFT JOIN archive_year_locks locks
    ON locks.company_id = books.company_id AND locks.year = books.year AND lifted_at IS NULL
  WHERE books.company_id = :companyId`;

/**
 * The book of 2025 is due on 2026-04-30. The day of submission is that of the lock in force, so it
 * is null again after unlocking.
 */
const show = ({ locked_at, ...book }: Row): ArchiveBook => ({
  ...book,
  deadline: `${book.year + 1}-04-30`,
  submitted_at: locked_at && dayOf(locked_at)
});

function findBook(db: Database, companyId: string, id: string) {
  const book = db.one<Row>(`${booksSql} AND books.id = :id GROUP BY books.id`, { companyId, id });
  if (!book) throw notFound('This archive book');
  return show(book);
}

handle(listArchiveBooks, ({ db, company }) =>
  db.all<Row>(`${booksSql} GROUP BY books.id ORDER BY books.year DESC`, { companyId: company.id }).map(show)
);

handle(getArchiveBook, ({ db, company, params }) => findBook(db, company.id, params.bookId));

handle(createArchiveBook, ({ db, company, body, now }) => {
  // Both checks come before the insert, so a refused book leaves nothing behind.
  refuseSecondBook(db, company.id, body.year);
  requireOpenYear(db, company.id, body.year);
  const id = newId();
  db.insert('archive_books', {
    id,
    company_id: company.id,
    year: body.year,
    name: body.name.trim(),
    document_types: readTypes(db, company.id, body.document_types),
    created_at: now
  });
  return findBook(db, company.id, id);
});

handle(updateArchiveBook, ({ db, company, params, body }) => {
  const book = findBook(db, company.id, params.bookId);
  // A move needs two open years: the one the book leaves, checked here, and the one it goes to,
  // checked below.
  requireOpenYear(db, company.id, book.year);
  // Asked only when the year changes, as refuseSecondBook would otherwise find this very book.
  if (body.year !== book.year) {
    refuseSecondBook(db, company.id, body.year);
    requireOpenYear(db, company.id, body.year);
    // Its entries are those of their year, and keep their numbers.
    if (book.entry_count > 0) {
      throw new Refusal(409, 'BOOK_HAS_ENTRIES', 'A book with entries stays with its year');
    }
  }
  db.update('archive_books', book.id, {
    name: body.name.trim(),
    year: body.year,
    document_types: readTypes(db, company.id, body.document_types)
  });
  return findBook(db, company.id, book.id);
});

handle(deleteArchiveBook, ({ db, company, params }) => {
  const { id, year } = findBook(db, company.id, params.bookId);
  requireOpenYear(db, company.id, year);
  // One entry that stands in a disposal record is enough to keep the whole book.
  if (db.one('SELECT 1 FROM archive_entries WHERE book_id = :id AND zapisnik_id IS NOT NULL', { id })) {
    throw new Refusal(409, 'HAS_RECORD', 'A record of disposal names entries of this book');
  }
  db.run('DELETE FROM archive_books WHERE id = :id', { id });
});

handle(syncArchiveBook, (call) => {
  const { db, company, body, caller } = call;
  const { id, year } = findBook(db, company.id, body.id);
  // Refuses a closed year before a job exists; the caller gets the job's id and doesn't wait for
  // its end.
  requireOpenYear(db, company.id, year);
  const by = { companyId: company.id, userId: userIdOf(caller) };
  return { job_id: startJob(call, syncJob, by, { bookId: id }) };
});

handle(submitTranscript, ({ db, company, params, caller, now }) => {
  const year = Number(params.year);
  const row = db.one<{ id: string }>(
    'SELECT id FROM archive_books WHERE company_id = :companyId AND year = :year',
    { companyId: company.id, year }
  );
  if (!row) throw notFound('The archive book of this year');
  requireOpenYear(db, company.id, year);
  const { blockers, entry_count } = findBook(db, company.id, row.id);
  // An empty book has no blockers either, so the number of entries is checked as well.
  if (blockers > 0 || entry_count === 0) {
    throw new Refusal(409, 'NOT_READY', 'The book has entries that must be mended first, or none at all');
  }
  // The year 2025 can be closed from 2026-01-01 on, by the day that dayOf gives for now.
  if (year >= Number(dayOf(now).slice(0, 4))) {
    throw new Refusal(409, 'YEAR_RUNNING', 'A year can be closed once it is over');
  }
  db.insert('archive_year_locks', {
    id: newId(),
    company_id: company.id,
    year,
    locked_at: now,
    locked_by: userIdOf(caller)
  });
});

handle(unlockYear, ({ db, company, params, body, caller, now }) => {
  const lock = lockInForce(db, company.id, Number(params.year));
  if (!lock) throw notFound('The lock of this year');
  // The row stays, with who lifted it and why. As lifted locks no longer count, the year can be
  // handed over again with a new row.
  db.update('archive_year_locks', lock.id, {
    lifted_at: now,
    lifted_by: userIdOf(caller),
    reason: body.reason.trim()
  });
});

function refuseSecondBook(db: Database, companyId: string, year: number) {
  const known = db.one('SELECT 1 FROM archive_books WHERE company_id = :companyId AND year = :year', {
    companyId,
    year
  });
  if (known) throw new Refusal(409, 'BOOK_EXISTS', `There is an archive book for ${year} already`);
}

/** The company's own types among those that were sent, as JSON text again. */
function readTypes(db: Database, companyId: string, sent: string) {
  let ids: unknown;
  try {
    ids = JSON.parse(sent);
  } catch {
    // Text that is no JSON ends in the same refusal as JSON that is no list.
    ids = undefined;
  }
  if (!Array.isArray(ids)) throw new Refusal(400, 'INVALID_TYPES', '"document_types" is no list of ids');
  // Ids that are unknown or belong to another company are dropped without a word, and repeated
  // ones come back once. From ["b","a","b","x"] with a foreign x remains ["a","b"]; the call is
  // refused only if nothing remains.
  const known = db.all<{ id: string }>(
    `SELECT types.id FROM document_subgroups types JOIN document_groups ON document_groups.id = group_id
     WHERE company_id = :companyId AND types.id IN (SELECT value FROM json_each(:ids)) ORDER BY types.id`,
    { companyId, ids: JSON.stringify(ids.map(String)) }
  );
  if (known.length === 0) throw new Refusal(400, 'TYPES_REQUIRED', 'The book needs a type of documents');
  return JSON.stringify(known.map(({ id }) => id));
}
