import { setImmediate as othersFirst } from 'node:timers/promises';
import { v7 as newId } from 'uuid';
import type { DocumentType } from '#contract/company.ts';
import { retentionRule, type RetentionType } from '#domain/retention.ts';
import type { Database } from '../../core/database.ts';
import { dayOf } from '../../core/days.ts';
import { defineJob } from '../../core/jobs.ts';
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

type Known = Record<string, string | number | null> & { id: string; source_key: string; corrected: string };

/**
 * Brings a book up to date with the archived documents of its year. Each document knows the entry that lists it, so an
 * entry stays the same one when its texts are corrected, or its type or unit gets another name. What is archived later
 * joins the entry of its type and place, unless that has been disposed of: then it gets a new one.
 */
defineJob<{ bookId: string }>(
  syncJob,
  async (job, { bookId }) => {
    const { db } = job.service;
    const types = readBook(db, bookId)?.document_types;
    const typeIds = types ? (JSON.parse(types) as string[]) : [];
    for (const [index, typeId] of typeIds.entries()) {
      if (job.stopped) return;
      const pieces = syncType(db, bookId, typeId);
      // What a power cut takes is done again with the job.
      while (!db.withoutWaiting(() => db.transaction(() => pieces.next())).done) await othersFirst();
      if (index % 10 === 0) job.progress((100 * index) / typeIds.length);
    }
    await db.saved();
  },
  { atOnce: 1, canStop: false }
);

/** All of it at once, for books of a few documents. */
export function syncBook(db: Database, bookId: string) {
  const typeIds = JSON.parse(readBook(db, bookId)!.document_types) as string[];
  for (const typeId of typeIds) syncAtOnce(db, bookId, typeId);
}

function syncAtOnce(db: Database, bookId: string, typeId: string) {
  const pieces = syncType(db, bookId, typeId);
  while (!pieces.next().done);
}

const readBook = (db: Database, id: string) =>
  db.one<Book>('SELECT id, company_id, year, document_types FROM archive_books WHERE id = :id', { id });

/** A type's new rule holds for its documents too, and for the entries that list them, in all years that are open. */
export function followType(db: Database, companyId: string, typeId: string) {
  const years = db.all<{ id: string; year: number }>(
    `SELECT id, year FROM archive_books WHERE company_id = :companyId
       AND :typeId IN (SELECT value FROM json_each(document_types))`,
    { companyId, typeId }
  );
  db.run(`${keepAsTypeSays('')} AND company_id = :companyId AND type_id = :typeId`, { companyId, typeId });
  for (const { id, year } of years) if (!lockInForce(db, companyId, year)) syncAtOnce(db, id, typeId);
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

/** The numbers of the rows, a piece at a time. Found by them alone, since an index would lead through all the others. */
function* piecesOf(db: Database, condition: string, values: Record<string, string>) {
  const rows = db
    .all<{ rowid: number }>(`SELECT rowid FROM archive_documents WHERE ${condition} ORDER BY rowid`, values)
    .map(({ rowid }) => rowid);
  for (let start = 0; start < rows.length; start += pieceSize)
    yield JSON.stringify(rows.slice(start, start + pieceSize));
}
const inPiece = 'archive_documents.rowid IN (SELECT value FROM json_each(:rows))';

/** Piece by piece: others may have their turn, and change anything, after each. */
function* syncType(db: Database, bookId: string, typeId: string): Generator<undefined> {
  const book = findOpen(db, bookId, typeId)?.book;
  if (!book) return;
  const ofType = 'company_id = :companyId AND type_id = :typeId AND date BETWEEN :first AND :last';
  const at = {
    companyId: book.company_id,
    typeId,
    first: `${book.year}-01-01`,
    last: `${book.year}-12-31`
  };
  for (const rows of piecesOf(db, ofType, at)) {
    const found = findOpen(db, bookId, typeId);
    if (!found) return;
    db.run(`${keepAsTypeSays('NOT INDEXED')} AND ${inPiece}`, { rows });
    const unlisted = `entry_id IS NULL AND status = 'archived' AND ${ofType} AND ${inPiece}`;
    for (const documents of group(db, unlisted, { ...at, rows })) {
      const { izvor, storage_id: storageId } = documents;
      db.run(
        `UPDATE archive_documents NOT INDEXED SET entry_id = :entryId
         WHERE ${unlisted} AND izvor = :izvor AND storage_id IS :storageId`,
        { ...at, rows, entryId: entryFor(db, found, documents), izvor, storageId }
      );
    }
    yield;
  }
  for (const { id } of openEntries(db, bookId, typeId)) {
    let all: Documents | undefined;
    for (const rows of piecesOf(db, 'entry_id = :id', { id })) {
      const [documents] = group(db, `entry_id = :id AND ${inPiece}`, { id, rows });
      if (documents) all = all ? together(all, documents) : documents;
      yield;
    }
    const found = findOpen(db, bookId, typeId);
    const entry = openEntries(db, bookId, typeId).find((open) => open.id === id);
    if (found && entry && all) refresh(db, entry, describe(found.type, all));
  }
}

/** Both may have been deleted meanwhile, and the year handed over. */
function findOpen(db: Database, bookId: string, typeId: string) {
  const book = readBook(db, bookId);
  const type = db.one<TypeRow>(
    `SELECT types.*, CASE WHEN is_system THEN document_groups.name ELSE '' END AS system
     FROM document_subgroups types JOIN document_groups ON document_groups.id = group_id WHERE types.id = :typeId`,
    { typeId }
  );
  if (!book || !type) return;
  requireOpenYear(db, book.company_id, book.year);
  return { book, type };
}

const openEntries = (db: Database, bookId: string, typeId: string) =>
  db.all<Known>(
    `SELECT * FROM archive_entries
     WHERE book_id = :bookId AND zapisnik_id IS NULL AND source_key LIKE :typeId || '|%' ORDER BY redni_broj DESC`,
    { bookId, typeId }
  );

/** The entry that lists such documents, or a new one. */
function entryFor(db: Database, { book, type }: { book: Book; type: TypeRow }, documents: Documents) {
  const key = [type.id, documents.izvor, documents.storage_id ?? ''].join('|');
  const entry = openEntries(db, book.id, type.id).find(({ source_key: known }) => known === key);
  if (entry) return entry.id;
  const id = newId();
  const found = describe(type, documents);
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
    `SELECT izvor, storage_id, units.name AS unit, places.name AS place, places.address,
       COUNT(*) AS count, total(nodes.size) AS size, MAX(duration) AS duration, MAX(documents.id) AS latest,
       group_concat(DISTINCT retention) AS retentions,
       group_concat(DISTINCT lower(replace(original_name, rtrim(original_name, replace(original_name, '.', '')), '')))
         AS extensions,
       MIN(CASE WHEN signed THEN coalesce(nullif(valid_until, ''), '9999') || '|' || documents.id END) AS weakest
     FROM (SELECT * FROM archive_documents NOT INDEXED WHERE ${condition}) documents
     LEFT JOIN drive_nodes nodes ON nodes.id = node_id
     LEFT JOIN storage_units units ON units.id = storage_id
     LEFT JOIN storage_locations places ON places.id = location_id
     GROUP BY izvor, storage_id ORDER BY MIN(documents.id)`,
    values
  );

const together = (one: Documents, other: Documents): Documents => ({
  ...one,
  count: one.count + other.count,
  size: one.size + other.size,
  duration: Math.max(one.duration, other.duration),
  latest: one.latest > other.latest ? one.latest : other.latest,
  retentions: `${one.retentions},${other.retentions}`,
  extensions: `${one.extensions},${other.extensions}`,
  weakest: [one.weakest, other.weakest].filter((signature) => signature !== null).sort()[0] ?? null
});

/** What has no known end comes first. */
const byLength = ['PERMANENT', 'UNTIL_ARCHIVE_HANDOVER', 'UNTIL_CONDITION', 'YEARS'] as const;
const longestOf = (kinds: RetentionType[]) => byLength.find((kind) => kinds.includes(kind))!;

function describe(type: TypeRow, documents: Documents) {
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
    // The signature that ends first speaks for all; paper has none.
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
