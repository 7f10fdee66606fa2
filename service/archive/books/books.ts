/*
 * Manages a company's archive books, one for each year, up to the locking of that year and its
 * unlocking. booksSql counts a book's entries and reads its lock, show turns the row into the
 * answer, and findBook joins the two. Editing, deleting and syncing start with findBook and then
 * require an open year. Closing a year takes an order of calls: keepTranscript stores the state
 * that was downloaded, submitTranscript compares it with the present one and inserts the lock, and
 * unlockYear lifts that lock again.
 */
import { v7 as newId } from 'uuid';
import { listClosedYears } from '#contract/archive.ts';
import {
  createArchiveBook,
  deleteArchiveBook,
  getArchiveBook,
  keepTranscript,
  listArchiveBooks,
  listTranscriptIssues,
  mostIssues,
  submitTranscript,
  syncArchiveBook,
  unlockYear,
  updateArchiveBook,
  type ArchiveBook,
  type TranscriptFixItem
} from '#contract/archive-books.ts';
import { userIdOf } from '../../core/access.ts';
import type { Database } from '../../core/database.ts';
import { dayOf } from '../../core/days.ts';
import { companyOf, handle } from '../../core/handle.ts';
import { startJob } from '../../core/jobs.ts';
import { notFound, Refusal } from '../../core/refusal.ts';
import { issueOf, needsMending } from './entries.ts';
import { lockInForce, requireNeverHandedOver, requireOpenYear } from './locks.ts';
import '../review/tables.ts';
import { syncJob } from './sync.ts';
import '../tables.ts';

companyOf(
  'bookId',
  (db, id) =>
    db.one<{ company_id: string }>('SELECT company_id FROM archive_books WHERE id = :id', { id })?.company_id
);

/**
 * The row as SQLite gives it: was_submitted is 0 or 1, while locked_at, transcript and issues
 * serve show alone and stay out of the answer.
 */
type Row = Omit<ArchiveBook, 'deadline' | 'submitted_at' | 'was_submitted' | 'is_downloaded'> & {
  locked_at: string | null;
  was_submitted: number;
  transcript: string;
  issues: number;
};

/**
 * Ends inside its WHERE, so callers add their conditions and then eachYear. The join to locks must
 * find one row at most, as a second lock in force would count each entry twice. Without coalesce,
 * the state of a book with no entries would be NULL, because SUM is NULL there. Three entries of
 * versions 1, 1 and 2 with a last_number of 5 give 3-5-4, and editing one makes it 3-5-5.
 */
const booksSql = `
  SELECT books.id, books.name, books.year, books.version, document_types, locked_at, transcript,
    COUNT(entries.id) AS entry_count, COUNT(entries.id) FILTER (WHERE ${needsMending}) AS blockers,
    COUNT(${issueOf}) AS issues,
    (SELECT COUNT(*) FROM archive_documents loose
     WHERE entry_id IS NULL AND loose.company_id = books.company_id
       AND loose.date BETWEEN books.year || '-01-01' AND books.year || '-12-31' AND loose.status = 'archived'
       AND type_id IN (SELECT value FROM json_each(document_types))) AS unlisted,
    EXISTS (SELECT 1 FROM archive_year_locks past
      WHERE past.company_id = books.company_id AND past.year = books.year) AS was_submitted,
    -- A change raises an entry's version, a new one takes a number, and a deleted one is missing.
    COUNT(entries.id) || '-' || last_number || '-' || coalesce(SUM(entries.version), 0) AS state
  FROM archive_books books LEFT JOIN archive_entries entries ON book_id = books.id
  LEFT JOIN archive_documents documents ON documents.id = document_id
  LEFT JOIN archive_year_locks locks
    ON locks.company_id = books.company_id AND locks.year = books.year AND lifted_at IS NULL
  WHERE books.company_id = :companyId`;

/** A year has one book, and an index in this order: by their ids, twenty thousand entries would be sorted first. */
const eachYear = 'GROUP BY books.year';

/**
 * Issues include the blockers, so 7 issues with 2 blockers leave 5 warnings. A transcript counts
 * as downloaded while the stored state is the present one and no archived document of the book's
 * year and types lacks an entry. submitted_at is null without a lock in force, but was_submitted
 * stays true after the lock is lifted. The deadline for 2023 is 2024-04-30.
 */
const show = ({ locked_at, was_submitted, transcript, issues, ...book }: Row): ArchiveBook => ({
  ...book,
  warnings: issues - book.blockers,
  is_downloaded: transcript === book.state && book.unlisted === 0,
  deadline: `${book.year + 1}-04-30`,
  submitted_at: locked_at && dayOf(locked_at),
  was_submitted: Boolean(was_submitted)
});

type Asking = { db: Database; company: { id: string }; now: string };

/**
 * Callers rely on this for ownership too, since the company is part of the condition. GROUP BY
 * keeps the refusal working: without it, an aggregate query gives one row even when nothing
 * matches.
 */
function findBook({ db, company, now }: Asking, id: string) {
  const asked = { companyId: company.id, today: dayOf(now), id };
  const book = db.one<Row>(`${booksSql} AND books.id = :id ${eachYear}`, asked);
  if (!book) throw notFound('This archive book');
  return show(book);
}

handle(listArchiveBooks, ({ db, company, now }) =>
  db
    .all<Row>(`${booksSql} ${eachYear} ORDER BY books.year DESC`, {
      companyId: company.id,
      today: dayOf(now)
    })
    .map(show)
);

handle(listClosedYears, ({ db, company }) =>
  db
    .all<{ year: number }>(
      'SELECT year FROM archive_year_locks WHERE company_id = :companyId AND lifted_at IS NULL ORDER BY year',
      { companyId: company.id }
    )
    .map(({ year }) => year)
);

handle(getArchiveBook, (call) => findBook(call, call.params.bookId));

handle(createArchiveBook, (call) => {
  const { db, company, body, now } = call;
  refuseSecondBook(db, company.id, body.year);
  requireOpenYear(db, company.id, body.year);
  const id = newId();
  // readTypes runs before the insert does, so a refused list of types leaves no book behind.
  db.insert('archive_books', {
    id,
    company_id: company.id,
    year: body.year,
    name: body.name.trim(),
    document_types: readTypes(db, company.id, body.document_types),
    created_at: now
  });
  return findBook(call, id);
});

handle(updateArchiveBook, (call) => {
  const { db, company, params, body } = call;
  const book = findBook(call, params.bookId);
  requireOpenYear(db, company.id, book.year);
  // These checks wait for a changed year, because refuseSecondBook would otherwise find this very
  // book.
  if (body.year !== book.year) {
    refuseSecondBook(db, company.id, body.year);
    requireOpenYear(db, company.id, body.year);
    requireNeverHandedOver(db, company.id, book.year);
    // Its entries are those of their year, and keep their numbers.
    if (book.entry_count > 0) {
      throw new Refusal(409, 'BOOK_HAS_ENTRIES', 'A book with entries stays with its year');
    }
  }
  db.updateVersion('archive_books', book.id, body.version ?? book.version, {
    name: body.name.trim(),
    year: body.year,
    document_types: readTypes(db, company.id, body.document_types)
  });
  return findBook(call, book.id);
});

handle(deleteArchiveBook, (call) => {
  const { db, company, params } = call;
  const { id, year } = findBook(call, params.bookId);
  requireOpenYear(db, company.id, year);
  // An open year isn't enough here: unlockYear keeps the row of a lifted lock, so a year can be
  // open and still have been handed over.
  requireNeverHandedOver(db, company.id, year);
  if (db.one('SELECT 1 FROM archive_entries WHERE book_id = :id AND zapisnik_id IS NOT NULL', { id })) {
    throw new Refusal(409, 'HAS_RECORD', 'A record of disposal names entries of this book');
  }
  db.run('DELETE FROM archive_books WHERE id = :id', { id });
});

handle(syncArchiveBook, (call) => {
  const { db, company, body, caller } = call;
  // The id comes from the body, and findBook makes sure that the book is the company's before a
  // job gets it.
  const { id, year } = findBook(call, body.id);
  requireOpenYear(db, company.id, year);
  const by = { companyId: company.id, userId: userIdOf(caller) };
  return { job_id: startJob(call, syncJob, by, { bookId: id }) };
});

handle(listTranscriptIssues, (call) => {
  const { db, params, now } = call;
  // Called for its refusal alone, as the query below goes by book_id and knows no company.
  findBook(call, params.bookId);
  // A true condition is 1 in SQLite, so blockers sort first and the limit cuts off warnings before
  // them.
  return db.all<TranscriptFixItem>(
    `SELECT entries.id, book_id AS arhivska_knjiga_id, ${issueOf} AS issue, redni_broj, sadrzaj, napomena
     FROM archive_entries entries LEFT JOIN archive_documents documents ON documents.id = document_id
     WHERE book_id = :bookId AND ${issueOf} IS NOT NULL
     ORDER BY ${needsMending} DESC, redni_broj LIMIT :most`,
    { bookId: params.bookId, today: dayOf(now), most: mostIssues }
  );
});

// The caller names the state its transcript was made from. If an entry has changed since that
// download, the two states differ and the book doesn't count as downloaded.
handle(keepTranscript, (call) => {
  const { id } = findBook(call, call.params.bookId);
  call.db.update('archive_books', id, { transcript: call.body.state });
});

handle(submitTranscript, (call) => {
  const { db, company, params, caller, now } = call;
  const year = Number(params.year);
  const row = db.one<{ id: string }>(
    'SELECT id FROM archive_books WHERE company_id = :companyId AND year = :year',
    { companyId: company.id, year }
  );
  if (!row) throw notFound('The archive book of this year');
  requireOpenYear(db, company.id, year);
  const { blockers, entry_count, is_downloaded: isDownloaded } = findBook(call, row.id);
  if (blockers > 0 || entry_count === 0) {
    throw new Refusal(409, 'NOT_READY', 'The book has entries that must be mended first, or none at all');
  }
  // On 2025-01-01 the year 2024 passes and 2025 is refused.
  if (year >= Number(dayOf(now).slice(0, 4))) {
    throw new Refusal(409, 'YEAR_RUNNING', 'A year can be closed once it is over');
  }
  // What the archive got and what is locked here must be the same.
  if (!isDownloaded) {
    // An unchanged state can end here too, when a document archived later for this year has no
    // entry yet.
    throw new Refusal(409, 'TRANSCRIPT_OLD', 'The book has changed since its transcript was downloaded');
  }
  // unlockYear compares the ids of types with this lock's id, so both must come from a generator
  // that follows the time.
  db.insert('archive_year_locks', {
    id: newId(),
    company_id: company.id,
    year,
    locked_at: now,
    locked_by: userIdOf(caller)
  });
});

handle(unlockYear, ({ db, company, params, body, caller, now }) => {
  const year = Number(params.year);
  const lock = lockInForce(db, company.id, year);
  if (!lock) throw notFound('The lock of this year');
  // Must come before addToOpenBooks, which skips a year with a lock in force.
  db.update('archive_year_locks', lock.id, {
    lifted_at: now,
    lifted_by: userIdOf(caller),
    reason: body.reason.trim()
  });
  // While the lock held, addToOpenBooks passed this book by. Types created in that time have an id
  // above the lock's and are added now, oldest first.
  const added = db.all<{ id: string }>(
    `SELECT types.id FROM document_subgroups types JOIN document_groups ON document_groups.id = group_id
     WHERE company_id = :companyId AND types.id > :lockId ORDER BY types.id`,
    { companyId: company.id, lockId: lock.id }
  );
  // Ids follow the time. These types are new to the book, so nobody has left them out.
  for (const { id } of added) addToOpenBooks(db, company.id, id, year);
});

/** Documents of a new type would be missing from a book that doesn't know it, and nobody would notice. */
export function addToOpenBooks(db: Database, companyId: string, typeId: string, year?: number) {
  // The path '$[#]' is the place after the last element, so ["a"] becomes ["a","b"]. It appends
  // without looking for the type in the list, so pass one that the book doesn't have yet. Without
  // a year, the type goes to all open books of the company.
  db.run(
    `UPDATE archive_books SET document_types = json_insert(document_types, '$[#]', :typeId), version = version + 1
     WHERE company_id = :companyId AND (:year IS NULL OR year = :year) AND NOT EXISTS (
       SELECT 1 FROM archive_year_locks locks
       WHERE locks.company_id = archive_books.company_id AND locks.year = archive_books.year AND lifted_at IS NULL)`,
    { companyId, typeId, year }
  );
}

/**
 * booksSql groups by year, so two books of one year would melt into a single row with their counts
 * mixed.
 */
function refuseSecondBook(db: Database, companyId: string, year: number) {
  const known = db.one('SELECT 1 FROM archive_books WHERE company_id = :companyId AND year = :year', {
    companyId,
    year
  });
  if (known) throw new Refusal(409, 'BOOK_EXISTS', `There is an archive book for ${year} already`);
}

/** The company's own types among those that were sent, as JSON text again. */
function readTypes(db: Database, companyId: string, sent: string) {
  // Broken JSON becomes undefined and meets the same refusal as a value that is no list.
  let ids: unknown;
  try {
    ids = JSON.parse(sent);
  } catch {
    ids = undefined;
  }
  if (!Array.isArray(ids)) throw new Refusal(400, 'INVALID_TYPES', '"document_types" is no list of ids');
  // Unknown ids and those of other companies drop out silently, and duplicates merge:
  // ["b","a","b","x"] with a foreign x is stored as ["a","b"].
  const known = db.all<{ id: string }>(
    `SELECT types.id FROM document_subgroups types JOIN document_groups ON document_groups.id = group_id
     WHERE company_id = :companyId AND types.id IN (SELECT value FROM json_each(:ids)) ORDER BY types.id`,
    { companyId, ids: JSON.stringify(ids.map(String)) }
  );
  // An empty list ends here, and so does one that holds foreign ids alone.
  if (known.length === 0) throw new Refusal(400, 'TYPES_REQUIRED', 'The book needs a type of documents');
  return JSON.stringify(known.map(({ id }) => id));
}
