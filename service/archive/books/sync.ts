import { setImmediate as othersFirst } from 'node:timers/promises';
import { v7 as newId } from 'uuid';
import type { DocumentType } from '#contract/company.ts';
import { retentionRule } from '#domain/retention.ts';
import type { Database } from '../../core/database.ts';
import { dayOf } from '../../core/days.ts';
import { defineJob } from '../../core/jobs.ts';
import { searchTextOf, takeNumber } from './entries.ts';
import { requireOpenYear } from './locks.ts';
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
  /** How single ones are kept, where that isn't the type's way. */
  own_retentions: string | null;
  extensions: string;
  weakest: string | null;
  latest: string;
};

type Known = Record<string, string | number | null> & {
  id: string;
  source_key: string;
  corrected: string;
  zapisnik_id: string | null;
};

/**
 * Brings a book up to date with the archived documents of its year. An entry is known by the documents that it was
 * made from, so it stays the same one when its texts are corrected, or its type or unit gets another name.
 */
defineJob<{ bookId: string }>(
  syncJob,
  async (job, { bookId }) => {
    const { db } = job.service;
    const types = readBook(db, bookId)?.document_types;
    const typeIds = types ? (JSON.parse(types) as string[]) : [];
    for (const [index, typeId] of typeIds.entries()) {
      if (job.stopped) return;
      db.transaction(() => syncType(db, bookId, typeId));
      if (index % 10 === 0) job.progress((100 * index) / typeIds.length);
      await othersFirst();
    }
  },
  { atOnce: 1, canStop: false }
);

/** All of it at once, for books of a few documents. */
export function syncBook(db: Database, bookId: string) {
  const typeIds = JSON.parse(readBook(db, bookId)!.document_types) as string[];
  for (const typeId of typeIds) syncType(db, bookId, typeId);
}

const readBook = (db: Database, id: string) =>
  db.one<Book>('SELECT id, company_id, year, document_types FROM archive_books WHERE id = :id', { id });

const sourceKey = (typeId: string, { izvor, storage_id }: Pick<Documents, 'izvor' | 'storage_id'>) =>
  [typeId, izvor, storage_id ?? ''].join('|');

export function readSourceKey(key: string) {
  const [typeId = '', izvor = '', storageId = ''] = key.split('|');
  return { typeId, izvor, storageId };
}

function syncType(db: Database, bookId: string, typeId: string) {
  const book = readBook(db, bookId);
  const type = db.one<TypeRow>(
    `SELECT types.*, CASE WHEN is_system THEN document_groups.name ELSE '' END AS system
     FROM document_subgroups types JOIN document_groups ON document_groups.id = group_id WHERE types.id = :typeId`,
    { typeId }
  );
  // Both may have been deleted since the job began, and the year handed over.
  if (!book || !type) return;
  requireOpenYear(db, book.company_id, book.year);

  const known = new Map(
    db
      .all<Known>(
        `SELECT * FROM archive_entries WHERE book_id = :bookId AND source_key LIKE :typeId || '|%'`,
        {
          bookId,
          typeId
        }
      )
      .map((entry) => [entry.source_key, entry])
  );
  for (const documents of groupDocuments(db, book, typeId)) {
    const key = sourceKey(typeId, documents);
    const found = describe(type, documents);
    const entry = known.get(key);
    known.delete(key);
    if (entry) refresh(db, entry, found);
    else {
      db.insert('archive_entries', {
        id: newId(),
        book_id: bookId,
        redni_broj: takeNumber(db, bookId),
        datum_upisa: dayOf(new Date().toISOString()),
        godina_nastanka: book.year,
        ...found,
        napomena: '',
        source_key: key,
        search_text: searchTextOf({ ...found, napomena: '' })
      });
    }
  }
  // Its documents were given another type or place. Whether the entry goes too, a person decides.
  for (const entry of known.values()) refresh(db, entry, { kolicina: 0, velicina: 0, snapshot_count: 0 });
}

const groupDocuments = (db: Database, { company_id: companyId, year }: Book, typeId: string) =>
  db.all<Documents>(
    `SELECT izvor, storage_id, units.name AS unit, places.name AS place, places.address,
       COUNT(*) AS count, total(nodes.size) AS size, MAX(duration) AS duration, MAX(documents.id) AS latest,
       group_concat(DISTINCT own_retention) AS own_retentions,
       group_concat(DISTINCT lower(replace(original_name, rtrim(original_name, replace(original_name, '.', '')), '')))
         AS extensions,
       MIN(CASE WHEN signed THEN coalesce(nullif(valid_until, ''), '9999') || '|' || documents.id END) AS weakest
     FROM archive_documents documents LEFT JOIN drive_nodes nodes ON nodes.id = node_id
     LEFT JOIN storage_units units ON units.id = storage_id
     LEFT JOIN storage_locations places ON places.id = location_id
     WHERE documents.company_id = :companyId AND type_id = :typeId AND status = 'archived'
       AND date BETWEEN :year || '-01-01' AND :year || '-12-31'
     GROUP BY izvor, storage_id ORDER BY MIN(documents.id)`,
    { companyId, typeId, year: String(year) }
  );

/** What has no known end comes first. */
const byLength = ['PERMANENT', 'UNTIL_ARCHIVE_HANDOVER', 'UNTIL_CONDITION', 'YEARS'] as const;
const longestOf = (kinds: string[]) => byLength.find((kind) => kinds.includes(kind))!;

function describe(type: TypeRow, documents: Documents) {
  const rule = retentionRule({
    // Where single documents are kept longer, all of them are.
    kind: longestOf([type.rok_cuvanja_tip, ...(documents.own_retentions?.split(',') ?? [])]),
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
    extension: documents.extensions.split(',').filter(Boolean).sort().join(', '),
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

/** What a person has corrected stays, and so does what a record of disposal lists. */
function refresh(db: Database, entry: Known, found: Partial<ReturnType<typeof describe>>) {
  if (entry.zapisnik_id) return;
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
