import { v7 as newId } from 'uuid';
import type { ArchiveDocument } from '#contract/archive.ts';
import {
  addBookEntry,
  assignDisposal,
  deleteBookEntries,
  editBookEntry,
  type entryColumns,
  getBookEntry,
  getEntryDocuments,
  listBookEntries,
  listLinkableDocuments,
  type ArchiveBookEntry,
  type EntryForm
} from '#contract/archive-books.ts';
import { retentionRule } from '#domain/retention.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../../core/database.ts';
import { dayLength, dayOf } from '../../core/days.ts';
import { handle } from '../../core/handle.ts';
import { notFound, Refusal } from '../../core/refusal.ts';
import {
  documentsSql,
  findDocument,
  show as showDocument,
  verdictOf,
  type DocumentRow
} from '../documents.ts';
import { requireOpenYear } from './locks.ts';
import '../tables.ts';

const blockingIssue = `CASE WHEN entries.klasifikaciona_oznaka = '' THEN 'code'
  WHEN entries.rok_cuvanja_tip = 'YEARS' AND entries.rok_cuvanja <= 0 THEN 'retention'
  WHEN entries.kolicina <= 0 THEN 'quantity' END`;
/** An entry that can't be handed over so. */
export const needsMending = `${blockingIssue} IS NOT NULL`;
/** The first thing that is wrong with an entry, or at least deserves a look; asks for its document and the day. */
export const issueOf = `coalesce(${blockingIssue},
  CASE WHEN elektronski = 0 AND adresa = '' AND lokacija = '' AND skladiste = '' THEN 'place'
    WHEN documents.signed AND documents.valid_until <> '' AND substr(documents.valid_until, 1, 10) < :today
      THEN 'signature' END)`;

export type EntryRow = Omit<
  ArchiveBookEntry,
  'arhivska_knjiga_id' | 'signature_status' | 'signature_days_left' | 'needs_mending'
> & {
  book_id: string;
  book_year: number;
  source_key: string | null;
  snapshot_count: number;
  corrected: string;
  needs_mending: number;
  signed: number | null;
  valid_until: string | null;
  verdict: ArchiveDocument['verdict'];
};

export const entriesSql = `
  SELECT entries.*, books.name AS arhivska_knjiga_name, books.year AS book_year,
    coalesce(records.broj, '') AS zapisnik_broj, coalesce(records.datum, '') AS zapisnik_datum,
    documents.signed, documents.valid_until, ${verdictOf('documents.node_id')} AS verdict,
    ${needsMending} AS needs_mending
  FROM archive_entries entries JOIN archive_books books ON books.id = book_id
  LEFT JOIN disposal_records records ON records.id = zapisnik_id
  LEFT JOIN archive_documents documents ON documents.id = document_id AND documents.company_id = books.company_id`;

/**
 * Material whose time is over, and that with a condition, which only a person can check. A period runs from the end of
 * the year in which the material arose.
 */
export const isExpired = `(entries.rok_cuvanja_tip = 'UNTIL_CONDITION' AND entries.godina_nastanka < substr(:today, 1, 4) + 0
  OR entries.rok_cuvanja_tip = 'YEARS' AND entries.rok_cuvanja > 0
    AND date((entries.godina_nastanka + 1) || '-01-01', '+' || entries.rok_cuvanja || ' months') <= :today)`;

/** Asked for all that is in a record of disposal, or gets into one. */
export function requireExpired(db: Database, ids: string[], now: string) {
  const early = db.one(
    `SELECT 1 FROM archive_entries entries WHERE id IN (SELECT value FROM json_each(:ids)) AND NOT ${isExpired}`,
    { ids: JSON.stringify(ids), today: dayOf(now) }
  );
  if (early) throw new Refusal(409, 'NOT_EXPIRED', 'One of these entries must still be kept');
}

const soonDays = 30;

function signatureOf({ signed, valid_until: until, verdict }: EntryRow, today: string) {
  if (!signed) return { signature_status: '', signature_days_left: null } as const;
  const end = Date.parse(until?.slice(0, 10) ?? '');
  // Some signatures name no end.
  const days = Number.isNaN(end) ? null : Math.round((end - Date.parse(today)) / dayLength);
  return { signature_status: statusOf(verdict, days ?? Infinity), signature_days_left: days };
}

function statusOf(verdict: EntryRow['verdict'], daysLeft: number): ArchiveBookEntry['signature_status'] {
  if (daysLeft < 0) return 'expired';
  if (verdict !== 'TOTAL-PASSED') return verdict === 'TOTAL-FAILED' ? 'invalid' : 'unconfirmed';
  return daysLeft <= soonDays ? 'expiring_soon' : 'valid';
}

export function show(row: EntryRow, now: string): ArchiveBookEntry {
  const {
    book_id,
    book_year: _year,
    source_key: _key,
    snapshot_count: _count,
    corrected: _corrected,
    signed: _signed,
    valid_until: _until,
    verdict: _verdict,
    needs_mending,
    ...entry
  } = row;
  delete (entry as { search_text?: string }).search_text;
  return {
    ...entry,
    arhivska_knjiga_id: book_id,
    needs_mending: Boolean(needs_mending),
    ...signatureOf(row, dayOf(now))
  };
}

export const searchTextOf = (
  entry: Pick<EntryForm, 'sadrzaj' | 'klasifikaciona_oznaka' | 'napomena'> & Place
) =>
  foldText(
    [
      entry.sadrzaj,
      entry.klasifikaciona_oznaka,
      entry.adresa,
      entry.lokacija,
      entry.skladiste,
      entry.napomena
    ].join(' ')
  );
type Place = Pick<EntryForm, 'adresa' | 'lokacija' | 'skladiste'>;

/** The next number of a book. One that was given stays given, also when its entry is deleted. */
export function takeNumber(db: Database, bookId: string) {
  db.run('UPDATE archive_books SET last_number = last_number + 1 WHERE id = :bookId', { bookId });
  return db.one<{ last_number: number }>('SELECT last_number FROM archive_books WHERE id = :bookId', {
    bookId
  })!.last_number;
}

const filters = {
  all: '1',
  mending: needsMending,
  paper: 'elektronski = 0',
  electronic: 'elektronski = 1'
};

/** Behind what a person sorts by; the book's own order otherwise decides. */
const orders: Record<(typeof entryColumns)[number], string> = {
  redni_broj: 'redni_broj',
  sadrzaj: 'entries.search_text',
  klasifikaciona_oznaka: 'entries.klasifikaciona_oznaka',
  retention: "CASE entries.rok_cuvanja_tip WHEN 'YEARS' THEN entries.rok_cuvanja ELSE 99999 END",
  kolicina: 'entries.kolicina',
  place: "CASE WHEN entries.skladiste <> '' THEN entries.skladiste ELSE entries.lokacija END",
  signature: 'documents.valid_until',
  record: 'records.broj'
};

handle(listBookEntries, ({ db, company, params, query, now }) => {
  findBook(db, company.id, params.bookId);
  const { page = 1, per_page: perPage = 25, show: filter = 'all', search = '' } = query;
  const { sort = 'redni_broj', direction = 'asc' } = query;
  const values = { bookId: params.bookId, search: foldText(search) };
  const found = `book_id = :bookId AND instr(search_text, :search) > 0 AND ${filters[filter]}`;
  const { total } = db.one<{ total: number }>(
    `SELECT COUNT(*) AS total FROM archive_entries entries WHERE ${found}`,
    values
  )!;
  const sums = db.one<{ paper: number; documents: number }>(
    `SELECT COUNT(*) FILTER (WHERE elektronski = 0) AS paper,
       coalesce(SUM(kolicina) FILTER (WHERE elektronski = 1), 0) AS documents
     FROM archive_entries WHERE book_id = :bookId`,
    { bookId: params.bookId }
  )!;
  const items = db.all<EntryRow>(
    `${entriesSql} WHERE ${found} ORDER BY ${orders[sort]} ${direction}, redni_broj LIMIT :perPage OFFSET :start`,
    { ...values, perPage, start: (page - 1) * perPage }
  );
  return { items: items.map((row) => show(row, now)), total, ...sums };
});

handle(addBookEntry, ({ db, company, params, body: { operation_id: _operation, ...form }, now }) => {
  const { id: bookId, year } = findBook(db, company.id, params.bookId);
  requireOpenYear(db, company.id, year);
  const id = newId();
  db.insert('archive_entries', {
    id,
    book_id: bookId,
    redni_broj: takeNumber(db, bookId),
    ...readForm(db, company.id, form)
  });
  if (form.zapisnik_id) requireExpired(db, [id], now);
  return show(findEntry(db, company.id, id), now);
});

handle(getBookEntry, ({ db, company, params, now }) => show(findEntry(db, company.id, params.entryId), now));

const decideDisposal = new Set(['zapisnik_id', 'godina_nastanka', 'rok_cuvanja_tip', 'rok_cuvanja']);

handle(editBookEntry, ({ db, company, params, body, now }) => {
  const row = findEntry(db, company.id, params.entryId);
  const { version = row.version, operation_id: _operation, ...form } = body;
  const next: Record<string, string | number | null> = readForm(db, company.id, form, row);
  const stored = row as unknown as typeof next;
  const changed = Object.keys(next).filter((field) => next[field] !== stored[field]);
  if (changed.some((field) => field !== 'zapisnik_id')) requireOpenYear(db, company.id, row.book_year);
  const corrected = new Set([...(JSON.parse(row.corrected) as string[]), ...changed]);
  db.updateVersion('archive_entries', row.id, version, {
    ...next,
    corrected: JSON.stringify([...corrected])
  });
  if (form.zapisnik_id && changed.some((field) => decideDisposal.has(field)))
    requireExpired(db, [row.id], now);
  return show(findEntry(db, company.id, row.id), now);
});

handle(assignDisposal, ({ db, company, body, now }) => {
  if (body.zapisnik_id) {
    findRecord(db, company.id, body.zapisnik_id);
    requireExpired(db, body.ids, now);
  }
  const ids = JSON.stringify(findEntries(db, company.id, body.ids).map(({ id }) => id));
  db.run(
    `UPDATE archive_entries SET zapisnik_id = :recordId, version = version + 1
     WHERE id IN (SELECT value FROM json_each(:ids))`,
    { ids, recordId: body.zapisnik_id }
  );
});

handle(deleteBookEntries, ({ db, company, body }) => {
  const entries = findEntries(db, company.id, body.ids);
  for (const year of new Set(entries.map(({ book_year }) => book_year)))
    requireOpenYear(db, company.id, year);
  if (entries.some(({ zapisnik_id }) => zapisnik_id)) {
    throw new Refusal(409, 'HAS_RECORD', 'A record of disposal names one of these entries');
  }
  db.run('DELETE FROM archive_entries WHERE id IN (SELECT value FROM json_each(:ids))', {
    ids: JSON.stringify(body.ids)
  });
});

handle(getEntryDocuments, ({ db, company, params, query }) => {
  const entry = findEntry(db, company.id, params.entryId);
  const rows = entry.source_key
    ? db.all<DocumentRow>(
        `${documentsSql} WHERE entry_id = :id AND (:after IS NULL OR (date, archive_documents.id) <
           (SELECT date, id FROM archive_documents WHERE id = :after))
         ORDER BY date DESC, archive_documents.id DESC LIMIT 500`,
        { id: entry.id, after: query.after }
      )
    : db.all<DocumentRow>(
        `${documentsSql} WHERE archive_documents.id = :id AND archive_documents.company_id = :companyId`,
        { id: entry.document_id, companyId: company.id }
      );
  const documents = rows.map(showDocument).map((document) => ({ ...document, size: document.size_bytes }));
  const isMissing =
    entry.document_id && !db.one('SELECT 1 FROM archive_documents WHERE id = :id', { id: entry.document_id });
  const { total } = db.one<{ total: number }>(
    'SELECT COUNT(*) AS total FROM archive_documents WHERE entry_id = :id',
    { id: entry.id }
  )!;
  return {
    documents,
    total: entry.source_key ? total : documents.length,
    missing_ids: isMissing ? [entry.document_id!] : [],
    snapshot_count: entry.snapshot_count
  };
});

handle(listLinkableDocuments, ({ db, company, query }) =>
  db.all<Pick<ArchiveDocument, 'id' | 'name' | 'valid_until'> & { serial_number: string }>(
    `SELECT id, name, certificate AS serial_number, valid_until FROM archive_documents
     WHERE company_id = :companyId AND status = 'archived' AND (:typeId IS NULL OR type_id = :typeId)
       AND (:year IS NULL OR date BETWEEN :year || '-01-01' AND :year || '-12-31')
     ORDER BY date DESC, id DESC LIMIT 200`,
    { companyId: company.id, typeId: query.type_id, year: query.year && String(query.year) }
  )
);

function readForm(db: Database, companyId: string, form: EntryForm, known?: EntryRow) {
  if (form.zapisnik_id) findRecord(db, companyId, form.zapisnik_id);
  if (form.document_id && form.document_id !== known?.document_id)
    findDocument(db, companyId, form.document_id);
  const rule = retentionRule({
    kind: form.rok_cuvanja_tip,
    months: form.rok_cuvanja,
    condition: form.rok_cuvanja_uslov
  });
  const entry = {
    ...form,
    sadrzaj: form.sadrzaj.trim(),
    rok_cuvanja: rule.months,
    rok_cuvanja_uslov: rule.condition
  };
  return { ...entry, search_text: searchTextOf(entry) };
}

export function findRecord(db: Database, companyId: string, id: string) {
  const record = db.one<{ id: string; broj: string; datum: string; version: number }>(
    'SELECT id, broj, datum, version FROM disposal_records WHERE id = :id AND company_id = :companyId',
    { id, companyId }
  );
  if (!record) throw notFound('This record of disposal');
  return record;
}

function findBook(db: Database, companyId: string, id: string) {
  const book = db.one<{ id: string; year: number }>(
    'SELECT id, year FROM archive_books WHERE id = :id AND company_id = :companyId',
    { id, companyId }
  );
  if (!book) throw notFound('This archive book');
  return book;
}

function findEntry(db: Database, companyId: string, id: string) {
  const entry = db.one<EntryRow>(`${entriesSql} WHERE entries.id = :id AND books.company_id = :companyId`, {
    id,
    companyId
  });
  if (!entry) throw notFound('This entry');
  return entry;
}

/** All of them, or a refusal: what was asked for some entries must not be done to a part of them. */
export function findEntries(db: Database, companyId: string, ids: string[]) {
  const entries = db.all<EntryRow>(
    // Without the plus all of the company's entries are read.
    `${entriesSql} WHERE +books.company_id = :companyId AND entries.id IN (SELECT value FROM json_each(:ids))
     ORDER BY books.year, redni_broj`,
    { companyId, ids: JSON.stringify(ids) }
  );
  if (entries.length < new Set(ids).size) throw notFound('One of these entries');
  return entries;
}
