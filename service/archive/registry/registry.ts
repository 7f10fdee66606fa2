/*
 * Answers requests about the registry book: its years, lists and summary, the setting that hides
 * some entries, and work on single entries. The list and the summary both take their conditions
 * from choose, so they agree on what a search means and what is hidden. Adding and correcting
 * first pass the form through readForm, which refuses a wrong year or file before anything is
 * written. Whatever concerns one entry goes through findEntry, which looks only within the
 * caller's company, and show turns the row into the answer.
 */
import {
  addRegistryEntry,
  deleteRegistryEntry,
  editRegistryEntry,
  getRegistryEntry,
  getRegistrySettings,
  getRegistrySummary,
  listRegistryEntries,
  listRegistryYears,
  mostRegistryEntries,
  saveRegistrySettings,
  DelovodnikEntry,
  type DelovodnikForm,
  type registryColumns
} from '#contract/registry-book.ts';
import { foldText } from '#domain/search-text.ts';
import { Conditions } from '../../core/conditions.ts';
import type { Database } from '../../core/database.ts';
import { dayOf } from '../../core/days.ts';
import { handle } from '../../core/handle.ts';
import { notFound, Refusal } from '../../core/refusal.ts';
import { findNode, visitOf, type Visit } from '../../drive/nodes.ts';
import { extensionOf, register, searchTextOf } from './sources.ts';
import './tables.ts';

declare module '../../core/events.ts' {
  interface EventMap {
    /** A person has entered or corrected something in the registry book. */
    'registry.entry-saved': { entryId: string };
  }
}

type EntryRow = Omit<DelovodnikEntry, 'drive_node_id'> & { drive_node_id: number | null };
/**
 * The columns follow the contract, so each property of DelovodnikEntry needs a column of the same
 * name in registry_entries.
 */
const columns = Object.keys(DelovodnikEntry.properties).join(', ');

const show = (row: EntryRow): DelovodnikEntry => ({
  ...row,
  drive_node_id: row.drive_node_id === null ? null : String(row.drive_node_id)
});

// An entry is open while it has a deadline and no day on which it was resolved. A year whose
// entries are all deleted isn't listed.
handle(listRegistryYears, ({ db, company }) =>
  db.all(
    `SELECT year, COUNT(*) AS entry_count,
       (SELECT COUNT(*) FROM registry_entries open WHERE open.company_id = :companyId AND open.year = entries.year
          AND rok_izvrsenja <> '' AND datum_razresenja = '') AS open_count
     FROM registry_entries entries WHERE company_id = :companyId GROUP BY year ORDER BY year DESC`,
    { companyId: company.id }
  )
);

/**
 * A company that has never saved its settings has no row, which means that nothing is hidden.
 */
const hides = (db: Database, companyId: string) =>
  Boolean(
    db.one<{ hide_sef_fiscal: number }>(
      'SELECT hide_sef_fiscal FROM registry_settings WHERE company_id = :companyId',
      { companyId }
    )?.hide_sef_fiscal
  );

/** The entries of a year that a search means, and the index that has what it asks for. */
function choose(
  db: Database,
  companyId: string,
  year: string,
  query: { show_hidden?: number; search?: string }
) {
  // Folded like the stored search_text, because instr compares characters exactly. Signs such as %
  // have no special meaning in it.
  const search = foldText(query.search ?? '');
  const leavesOut = hides(db, companyId) && query.show_hidden !== 1;
  const { sql: found, values } = new Conditions({ companyId, year: Number(year) })
    .add(ofYear)
    .add('is_sef_fiscal = 0', leavesOut)
    .add('instr(search_text, ?) > 0', search);
  // The named index holds all columns that the conditions use, so a search needn't read the rows.
  // SQLite refuses a query whose INDEXED BY it can't follow, so a change to that index must keep
  // these conditions in mind.
  return {
    search,
    leavesOut,
    index: search ? 'INDEXED BY registry_entries_by_number' : '',
    found,
    values
  };
}

const ofYear = 'company_id = :companyId AND year = :year';
/**
 * The direction is appended after the whole expression and so applies to its last term only. With
 * "izvrsilac = '', izvrsilac" entries without a name therefore stay last both ways, as do resolved
 * ones and those without a deadline under rok_izvrsenja. The party is whichever side isn't the
 * company itself.
 */
const orders: Record<(typeof registryColumns)[number], string> = {
  redni_broj: 'redni_broj',
  sadrzaj: 'search_text',
  party:
    'iif(posiljalac_pib = (SELECT pib FROM companies WHERE id = :companyId), primalac_naziv, posiljalac_naziv)',
  datum_prijema: 'datum_prijema',
  izvrsilac: "izvrsilac = '', izvrsilac",
  rok_izvrsenja: "datum_razresenja <> '' OR rok_izvrsenja = '', rok_izvrsenja"
};

// The inner query picks the rowids of one page, and the outer one reads only those rows. IN keeps
// no order, so the outer query sorts again.
handle(listRegistryEntries, ({ db, company, params, query }) => {
  const { page = 1, per_page: perPage = mostRegistryEntries, sort = 'redni_broj', direction = 'asc' } = query;
  const { found, values, index } = choose(db, company.id, params.year, query);
  // The number is unique within a year, so as a second key it settles ties and keeps an entry from
  // moving between pages. Page 3 with 50 entries each starts after 100.
  const order = [`${orders[sort]} ${direction}`, ...(sort === 'redni_broj' ? [] : ['redni_broj'])].join(', ');
  return db
    .all<EntryRow>(
      `SELECT ${columns} FROM registry_entries WHERE rowid IN (
         SELECT rowid FROM registry_entries ${sort === 'redni_broj' ? index : ''} WHERE ${found}
         ORDER BY ${order} LIMIT :perPage OFFSET :start
       ) ORDER BY ${order}`,
      { ...values, perPage, start: (page - 1) * perPage }
    )
    .map(show);
});

handle(getRegistrySummary, ({ db, company, params, query, now }) => {
  const { found, values, index, search, leavesOut } = choose(db, company.id, params.year, query);
  const of = { companyId: company.id, year: Number(params.year) };
  const counts = db.all<{ is_sef_fiscal: number; count: number }>(
    `SELECT is_sef_fiscal, COUNT(*) AS count FROM registry_entries WHERE ${ofYear} GROUP BY is_sef_fiscal`,
    of
  );
  const total = counts.reduce((sum, { count }) => sum + count, 0);
  const hideable = counts.find(({ is_sef_fiscal: isOne }) => isOne)?.count ?? 0;
  // Neither the search nor hiding affects these two counts. Days are compared as text in
  // year-month-day order, and a deadline of today isn't overdue yet.
  const open = db.one<{ open: number; overdue: number }>(
    `SELECT COUNT(*) AS open, COUNT(*) FILTER (WHERE rok_izvrsenja < :today) AS overdue
     FROM registry_entries WHERE ${ofYear} AND rok_izvrsenja <> '' AND datum_razresenja = ''`,
    { ...of, today: dayOf(now) }
  )!;
  // A function, so that the texts are scanned only when there is a search. Otherwise the counts
  // above are enough: of 10 entries with 4 hideable ones, 6 are found when those are left out.
  const matches = () =>
    db.one<{ count: number }>(
      `SELECT COUNT(*) AS count FROM registry_entries ${index} WHERE ${found}`,
      values
    )!.count;
  return {
    found: search ? matches() : leavesOut ? total - hideable : total,
    total,
    hideable,
    ...open,
    hide_sef_fiscal: hides(db, company.id)
  };
});

handle(getRegistrySettings, ({ db, company }) => ({ hide_sef_fiscal: hides(db, company.id) }));

handle(saveRegistrySettings, ({ db, company, body }) => {
  // The values go in by position, so they must keep the order of the table's columns. A company
  // has one row, which is replaced.
  db.run('INSERT OR REPLACE INTO registry_settings VALUES (:companyId, :hides)', {
    companyId: company.id,
    hides: body.hide_sef_fiscal
  });
  return body;
});

handle(addRegistryEntry, (call) => {
  const { db, company, emit } = call;
  const { year, operation_id: _operation, ...form } = call.body;
  // readForm runs before register, so a form that is refused uses up no number. operation_id is
  // taken out above because it is no column of the entry.
  const entryId = register(db, company.id, year, readForm(visitOf(call), company.id, year, form));
  emit('registry.entry-saved', { entryId });
  return show(findEntry(db, company.id, entryId));
});

handle(getRegistryEntry, ({ db, company, params }) =>
  show(findEntry(db, company.id, params.registryEntryId))
);

handle(editRegistryEntry, (call) => {
  const { db, company, emit } = call;
  const row = findEntry(db, company.id, call.params.registryEntryId);
  // Without a version the one just read is used; with one, a correction made in the meantime leads
  // to a conflict.
  const { version = row.version, operation_id: _operation, ...form } = call.body;
  const next = readForm(visitOf(call), company.id, row.year, form, row);
  // The year and the number stay as they are, but search_text must be built anew from the
  // corrected fields, or searches would still find the old ones.
  db.updateVersion('registry_entries', row.id, version, {
    ...next,
    search_text: searchTextOf({ ...next, year: row.year, redni_broj: row.redni_broj })
  });
  emit('registry.entry-saved', { entryId: row.id });
  return show(findEntry(db, company.id, row.id));
});

handle(deleteRegistryEntry, ({ db, company, params }) => {
  const { id } = findEntry(db, company.id, params.registryEntryId);
  // The row in registry_years isn't touched, so the number isn't given again.
  db.run('DELETE FROM registry_entries WHERE id = :id', { id });
});

function findEntry(db: Database, companyId: string, id: string) {
  const row = db.one<EntryRow>(
    `SELECT ${columns} FROM registry_entries WHERE id = :id AND company_id = :companyId`,
    { id, companyId }
  );
  if (!row) throw notFound('This entry');
  return row;
}

function readForm(
  visit: Visit,
  companyId: string,
  year: number,
  { drive_node_id: fileId, ...form }: DelovodnikForm,
  known?: EntryRow
) {
  // An empty day passes; one from another year would stand in the wrong book.
  if (form.datum_prijema && Number(form.datum_prijema.slice(0, 4)) !== year) {
    throw new Refusal(400, 'OTHER_YEAR', `This day isn't in ${year}`, {
      details: { field: 'datum_prijema' }
    });
  }
  const entry = { ...form, sadrzaj: form.sadrzaj.trim() };
  // Whoever corrects an entry needn't see the file that a colleague has named.
  if (fileId === (known ? show(known).drive_node_id : null)) return entry;
  // Taking the file away clears its type too.
  if (!fileId) return { ...entry, drive_node_id: null, document_file_type: '' };
  const { row } = findNode(visit, fileId);
  if (!row.is_file) throw notFound('This file');
  // The unique index on file and company would stop a second entry as well, but this tells which
  // number already has the file. The entry being corrected can't be the holder, since an unchanged
  // file has returned above.
  const holder = visit.db.one<{ id: string; redni_broj: number; year: number }>(
    'SELECT id, redni_broj, year FROM registry_entries WHERE drive_node_id = :id AND company_id = :companyId',
    { id: row.id, companyId }
  );
  if (holder) {
    throw new Refusal(
      409,
      'ALREADY_REGISTERED',
      `This file has the number ${holder.redni_broj}/${holder.year}`
    );
  }
  return { ...entry, drive_node_id: row.id, document_file_type: extensionOf(row.name) };
}
