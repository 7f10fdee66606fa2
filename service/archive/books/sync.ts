import { setImmediate as othersFirst } from 'node:timers/promises';
import { v7 as newId } from 'uuid';
import type { DocumentType } from '#contract/company.ts';
import { retentionRule, type RetentionType } from '#domain/retention.ts';
import type { Database } from '../../core/database.ts';
import { dayOf } from '../../core/days.ts';
import { defineJob, growingPauses, startJob, type RunningJob } from '../../core/jobs.ts';
import { searchTextOf, takeNumber } from './entries.ts';
import { lockInForce, requireOpenYear } from './locks.ts';
import '../tables.ts';

export const syncJob = 'ARCHIVE_BOOK_SYNC';

type Book = { id: string; company_id: string; year: number; document_types: string };
type TypeRow = Omit<DocumentType, 'save_duration' | 'label'> & {
  saving_duration: number;
  /** Whose documents these are, where not the company's own. */
  system: string;
};

/** The documents of one type that are kept in one way at one place. */
type Documents = {
  rows: string;
  type_id: string;
  entry_id: string | null;
  izvor: string;
  storage_id: string | null;
  unit: string | null;
  place: string | null;
  address: string | null;
  count: number;
  size: number;
  duration: number;
  /** Somebody may have chosen another kind for single ones. */
  retentions: string;
  extensions: string;
  weakest: string | null;
  latest: string;
};

type Known = Record<string, string | number | null> & { id: string; corrected: string };

/**
 * Brings a book up to date with the archived documents of its year. Each document knows the entry that lists it, so an
 * entry stays the same one when its texts are corrected, or its type or unit gets another name. What is archived later
 * joins the entry of its type and place, unless that has been disposed of: then it gets a new one.
 */
defineJob<{ bookId: string }>(
  syncJob,
  (job, { bookId }) => doPieces(job, syncTypes(job.service.db, bookId)),
  { atOnce: 1, canStop: false }
);

async function doPieces(job: RunningJob, pieces: Generator<number, void>) {
  const { db } = job.service;
  const isDone = () => {
    const { done, value } = pieces.next();
    if (!done) job.progress(value);
    return done;
  };
  // What a power cut takes is done again with the job.
  while (!job.stopped && !db.withoutWaiting(() => db.transaction(isDone))) await othersFirst();
  await db.saved();
}

/** All of it at once, for books of a few documents, or those of one type. */
export function syncBook(db: Database, bookId: string, typeId?: string) {
  const pieces = syncTypes(db, bookId, typeId);
  while (!pieces.next().done);
}

/** Those of the years that are open; with a type, only those that take its documents. */
const openBooks = (db: Database, companyId: string, typeId?: string) =>
  db
    .all<{ id: string; year: number }>(
      `SELECT id, year FROM archive_books WHERE company_id = :companyId
         AND (:typeId IS NULL OR :typeId IN (SELECT value FROM json_each(document_types)))`,
      { companyId, typeId }
    )
    .filter(({ year }) => !lockInForce(db, companyId, year));

/** For changes of many types, which would hold everybody up. */
export function syncOpenBooks(db: Database, companyId: string) {
  for (const { id } of openBooks(db, companyId)) startJob(db, syncJob, { companyId }, { bookId: id });
}

const followJob = 'ARCHIVE_TYPE_CHANGE';

/**
 * A type's new rule holds for its documents too, and for the entries that list them, in all years that are open. Where
 * there are many, this is known soon afterwards.
 */
export function followType(db: Database, companyId: string, typeId: string) {
  const ofType =
    'SELECT 1 FROM archive_documents WHERE company_id = :companyId AND type_id = :typeId LIMIT :most';
  const { length } = db.all(ofType, { companyId, typeId, most: pieceSize + 1 });
  if (length > pieceSize) startJob(db, followJob, { companyId }, { typeId });
  else for (const _piece of followInPieces(db, companyId, typeId));
}

defineJob<{ typeId: string }>(
  followJob,
  (job, { typeId }) => doPieces(job, followInPieces(job.service.db, job.companyId!, typeId)),
  { atOnce: 1, canStop: false, retryAfter: growingPauses, title: 'notifications.jobs.archiveType' }
);

function* followInPieces(db: Database, companyId: string, typeId: string): Generator<number, void> {
  const documents = piecesOf(db, 'company_id = :companyId AND type_id = :typeId', { companyId, typeId });
  for (const rows of documents) {
    db.run(`${keepAsTypeSays('NOT INDEXED')} AND ${inPiece}`, { rows });
    yield 0;
  }
  for (const { id } of openBooks(db, companyId, typeId)) yield* syncTypes(db, id, typeId);
}

/** Except where somebody has chosen another period, and what was handed over or disposed of. */
const keepAsTypeSays = (way: string) => `
  UPDATE archive_documents ${way} SET duration = saving_duration, retention = rok_cuvanja_tip
  FROM document_subgroups types
  WHERE types.id = type_id AND NOT has_own_retention
    AND (duration <> saving_duration OR retention <> rok_cuvanja_tip)
    AND NOT EXISTS (SELECT 1 FROM archive_entries entries WHERE entries.id = entry_id AND zapisnik_id IS NOT NULL)
    AND NOT EXISTS (
      SELECT 1 FROM archive_year_locks locks WHERE locks.company_id = archive_documents.company_id
        AND year = CAST(substr(date, 1, 4) AS INTEGER) AND lifted_at IS NULL)`;

/** So many documents are done at a time. */
const pieceSize = 500;

/**
 * The numbers of the rows, a piece at a time. Found by them alone, since an index would lead through all the others, and
 * in their order, so that each page of the disk is written once.
 */
function piecesOf(db: Database, condition: string, values: Record<string, string>) {
  const { rows } = db.one<{ rows: string }>(
    `SELECT json_group_array(rowid ORDER BY rowid) AS rows FROM archive_documents WHERE ${condition}`,
    values
  )!;
  const numbers = JSON.parse(rows) as number[];
  const count = Math.ceil(numbers.length / pieceSize);
  return Array.from({ length: count }, (_, index) =>
    JSON.stringify(numbers.slice(index * pieceSize, (index + 1) * pieceSize))
  );
}
const inPiece = 'archive_documents.rowid IN (SELECT value FROM json_each(:rows))';

/** Piece by piece: others may have their turn, and change anything, after each. Says how much of it is done. */
function* syncTypes(db: Database, bookId: string, typeId?: string): Generator<number, void> {
  const book = findOpen(db, bookId);
  if (!book) return;
  const typeIds = typeId ? [typeId] : (JSON.parse(book.document_types) as string[]);
  const types = JSON.stringify(typeIds);
  const ofTypes = `company_id = :companyId AND date BETWEEN :first AND :last
    AND type_id IN (SELECT value FROM json_each(:types))`;
  const at = {
    companyId: book.company_id,
    types,
    first: `${book.year}-01-01`,
    last: `${book.year}-12-31`
  };
  const inYear = piecesOf(db, ofTypes, at);
  for (const [index, rows] of inYear.entries()) {
    if (!findOpen(db, bookId)) return;
    db.run(`${keepAsTypeSays('NOT INDEXED')} AND ${inPiece}`, { rows });
    const unlisted = group(db, `entry_id IS NULL AND status = 'archived' AND ${ofTypes} AND ${inPiece}`, {
      ...at,
      rows
    });
    // New entries stand in the order of the book's types.
    for (const documents of typeIds.flatMap((id) => unlisted.filter(({ type_id: type }) => type === id))) {
      db.run(`UPDATE archive_documents NOT INDEXED SET entry_id = :entryId WHERE ${inPiece}`, {
        entryId: entryFor(db, book, documents),
        rows: documents.rows
      });
    }
    yield (50 * index) / inYear.length;
  }

  const ofEntries = `entry_id IN (
    SELECT id FROM archive_entries WHERE book_id = :bookId AND zapisnik_id IS NULL
      AND substr(source_key, 1, instr(source_key, '|') - 1) IN (SELECT value FROM json_each(:types)))`;
  const byEntry = new Map<string, Documents>();
  const listed = piecesOf(db, ofEntries, { bookId, types });
  for (const [index, rows] of listed.entries()) {
    for (const documents of group(db, inPiece, { rows })) {
      const id = documents.entry_id;
      if (id) byEntry.set(id, together(byEntry.get(id), documents));
    }
    yield 50 + (50 * index) / listed.length;
  }
  for (const [id, documents] of byEntry) {
    if (!findOpen(db, bookId)) return;
    const entry = db.one<Known>('SELECT * FROM archive_entries WHERE id = :id AND zapisnik_id IS NULL', {
      id
    });
    if (entry) refresh(db, entry, describe(db, documents));
    yield 100;
  }
}

/** Somebody may have deleted it meanwhile, or handed the year over. */
function findOpen(db: Database, bookId: string) {
  const book = db.one<Book>(
    'SELECT id, company_id, year, document_types FROM archive_books WHERE id = :bookId',
    { bookId }
  );
  if (book) requireOpenYear(db, book.company_id, book.year);
  return book;
}

/** The entry that lists such documents, or a new one. */
function entryFor(db: Database, book: Book, documents: Documents) {
  const key = [documents.type_id, documents.izvor, documents.storage_id ?? ''].join('|');
  const entry = db.one<{ id: string }>(
    `SELECT id FROM archive_entries WHERE book_id = :bookId AND source_key = :key AND zapisnik_id IS NULL
     ORDER BY redni_broj DESC LIMIT 1`,
    { bookId: book.id, key }
  );
  if (entry) return entry.id;
  const id = newId();
  const found = describe(db, documents);
  db.insert('archive_entries', {
    id,
    book_id: book.id,
    redni_broj: takeNumber(db, book.id),
    datum_upisa: dayOf(new Date().toISOString()),
    godina_nastanka: book.year,
    ...found,
    napomena: '',
    source_key: key,
    search_text: searchTextOf({ ...found, napomena: '' })
  });
  return id;
}

const group = (db: Database, condition: string, values: Record<string, string>) =>
  db.all<Documents>(
    `SELECT json_group_array(number) AS rows, type_id, entry_id, izvor, storage_id, units.name AS unit, places.name AS place, places.address,
       COUNT(*) AS count, total(nodes.size) AS size, MAX(duration) AS duration, MAX(documents.id) AS latest,
       group_concat(DISTINCT retention) AS retentions,
       group_concat(DISTINCT lower(replace(original_name, rtrim(original_name, replace(original_name, '.', '')), '')))
         AS extensions,
       MIN(CASE WHEN signed THEN CASE verdict
         WHEN 'TOTAL-FAILED' THEN '0'
         WHEN 'TOTAL-PASSED' THEN coalesce(nullif(valid_until, ''), '9999')
         ELSE '1' END || '|' || documents.id END) AS weakest
     FROM (SELECT *, rowid AS number FROM archive_documents NOT INDEXED WHERE ${condition}) documents
     LEFT JOIN drive_nodes nodes ON nodes.id = documents.node_id
     LEFT JOIN signed_files ON signed_files.node_id = documents.node_id
     LEFT JOIN storage_units units ON units.id = storage_id
     LEFT JOIN storage_locations places ON places.id = location_id
     GROUP BY type_id, entry_id, izvor, storage_id ORDER BY MIN(documents.id)`,
    values
  );

function together(one: Documents | undefined, other: Documents): Documents {
  if (!one) return other;
  return {
    ...one,
    count: one.count + other.count,
    size: one.size + other.size,
    duration: Math.max(one.duration, other.duration),
    latest: one.latest > other.latest ? one.latest : other.latest,
    retentions: `${one.retentions},${other.retentions}`,
    extensions: `${one.extensions},${other.extensions}`,
    weakest: [one.weakest, other.weakest].filter((signature) => signature !== null).sort()[0] ?? null
  };
}

/** What has no known end comes first. */
const byLength = ['PERMANENT', 'UNTIL_ARCHIVE_HANDOVER', 'UNTIL_CONDITION', 'YEARS'] as const;
const longestOf = (kinds: RetentionType[]) => byLength.find((kind) => kinds.includes(kind))!;

function describe(db: Database, documents: Documents) {
  const type = db.one<TypeRow>(
    `SELECT types.*, CASE WHEN is_system THEN document_groups.name ELSE '' END AS system
     FROM document_subgroups types JOIN document_groups ON document_groups.id = group_id WHERE types.id = :id`,
    { id: documents.type_id }
  )!;
  const rule = retentionRule({
    // Where single documents are kept longer, all of them are.
    kind: longestOf([type.rok_cuvanja_tip, ...(documents.retentions.split(',') as RetentionType[])]),
    months: Math.max(type.saving_duration, documents.duration),
    condition: type.rok_cuvanja_uslov
  });
  return {
    sadrzaj: type.name,
    sadrzaj_id: type.id,
    klasifikaciona_oznaka: type.klasifikaciona_oznaka,
    broj_saglasnosti: type.broj_saglasnosti,
    rok_cuvanja_tip: rule.kind,
    rok_cuvanja: rule.months,
    rok_cuvanja_uslov: rule.condition,
    kolicina: documents.count,
    kolicina_jedinica: 'dokument',
    elektronski: documents.storage_id ? 0 : 1,
    extension: [...new Set(documents.extensions.split(','))].filter(Boolean).sort().join(', '),
    velicina: documents.size,
    izvor: documents.izvor || (documents.storage_id ? '' : type.system),
    adresa: documents.address ?? '',
    lokacija: documents.place ?? '',
    skladiste: documents.unit ?? '',
    // The worst signature, or else the one that ends first, speaks for all; paper has none.
    document_id: documents.weakest?.split('|').at(-1) ?? (documents.storage_id ? null : documents.latest),
    snapshot_count: documents.count
  };
}

/** What a person has corrected stays. */
function refresh(db: Database, entry: Known, found: ReturnType<typeof describe>) {
  const corrected = JSON.parse(entry.corrected) as string[];
  const changes = Object.fromEntries(
    Object.entries(found).filter(([field, value]) => value !== entry[field] && !corrected.includes(field))
  );
  if (Object.keys(changes).length === 0) return;
  const next = { ...entry, ...changes } as unknown as Parameters<typeof searchTextOf>[0];
  db.update('archive_entries', entry.id, {
    ...changes,
    search_text: searchTextOf(next),
    version: Number(entry.version) + 1
  });
}
