/*
 * Keeps a company's records of disposal and ties expired archive entries to them. The link is
 * zapisnik_id on the entry: null means that no record names it, and the lists of expired years and
 * entries show just those. disposeOfEntries checks the entries, creates a record and sets the
 * link, while deleting a record clears it, so its entries can be disposed of again. New and edited
 * forms both pass through readForm, which prepares the number that refuseNamesake compares.
 */
import { v7 as newId } from 'uuid';
import {
  addDisposal,
  deleteDisposal,
  disposeOfEntries,
  editDisposal,
  listDisposalEntries,
  listDisposals,
  listExpiredEntries,
  listExpiredYears,
  type Zapisnik,
  type ZapisnikForm
} from '#contract/archive-books.ts';
import type { Database } from '../../core/database.ts';
import { dayOf } from '../../core/days.ts';
import { handle } from '../../core/handle.ts';
import { Refusal } from '../../core/refusal.ts';
import {
  entriesSql,
  findEntries,
  findRecord,
  isExpired,
  requireExpired,
  show,
  type EntryRow
} from './entries.ts';
import '../tables.ts';

// Counting entries.id gives 0 for a record without entries, where COUNT(*) would count the empty
// row of the LEFT JOIN as 1.
handle(listDisposals, ({ db, company }) =>
  db.all<Zapisnik>(
    `SELECT records.id, broj, datum, osnov, potpisnik, records.napomena, records.version,
       COUNT(entries.id) AS item_count
     FROM disposal_records records LEFT JOIN archive_entries entries ON zapisnik_id = records.id
     WHERE company_id = :companyId GROUP BY records.id ORDER BY datum DESC, records.id DESC`,
    { companyId: company.id }
  )
);

handle(addDisposal, ({ db, company, body }) => addRecord(db, company.id, body));

handle(editDisposal, ({ db, company, params, body }) => {
  const { id, version, broj, datum } = findRecord(db, company.id, params.recordId);
  const form = readForm(body);
  // Older records may share a number, and the archive may know it already.
  if (form.broj !== broj || form.datum !== datum) refuseNamesake(db, company.id, form, id);
  return db.updateVersion('disposal_records', id, body.version ?? version, form);
});

handle(deleteDisposal, ({ db, company, params }) => {
  // The statements below go by the record's id alone, so the company is checked here.
  const { id } = findRecord(db, company.id, params.recordId);
  // Whoever has one of them open must not put the record back.
  db.run('UPDATE archive_entries SET zapisnik_id = NULL, version = version + 1 WHERE zapisnik_id = :id', {
    id
  });
  // Comes after the update, so that no entry names a record that is gone.
  db.run('DELETE FROM disposal_records WHERE id = :id', { id });
});

// Uses the same conditions as listExpiredEntries. Change them together, or a year could be offered
// that has no entries to show.
handle(listExpiredYears, ({ db, company, now }) =>
  db
    .all<{ year: number }>(
      `SELECT DISTINCT books.year FROM archive_entries entries JOIN archive_books books ON books.id = book_id
       WHERE company_id = :companyId AND zapisnik_id IS NULL AND ${isExpired} ORDER BY books.year`,
      { companyId: company.id, today: dayOf(now) }
    )
    .map(({ year }) => year)
);

handle(listExpiredEntries, ({ db, company, query, now }) =>
  db
    .all<EntryRow>(
      `${entriesSql} WHERE books.company_id = :companyId AND books.year = :year AND zapisnik_id IS NULL
         AND ${isExpired} ORDER BY redni_broj`,
      { companyId: company.id, year: query.year, today: dayOf(now) }
    )
    .map((row) => show(row, now))
);

handle(disposeOfEntries, ({ db, company, body, now }) => {
  const { item_ids: sent } = body;
  const entries = findEntries(db, company.id, sent);
  if (entries.some(({ zapisnik_id }) => zapisnik_id)) {
    throw new Refusal(409, 'HAS_RECORD', 'Another record of disposal names one of these entries');
  }
  requireExpired(db, sent, now);
  // Created after the checks, so a refusal leaves no empty record, and before the update, which
  // needs its id.
  const record = addRecord(db, company.id, body);
  db.run(
    `UPDATE archive_entries SET zapisnik_id = :recordId, version = version + 1
     WHERE id IN (SELECT value FROM json_each(:ids))`,
    { recordId: record.id, ids: JSON.stringify(sent) }
  );
  return record;
});

// One record can hold entries of several years, hence the order by year before redni_broj.
handle(listDisposalEntries, ({ db, company, params, now }) => {
  const { id } = findRecord(db, company.id, params.recordId);
  return db
    .all<EntryRow>(`${entriesSql} WHERE zapisnik_id = :id ORDER BY books.year, redni_broj`, { id })
    .map((row) => show(row, now));
});

function addRecord(db: Database, companyId: string, sent: ZapisnikForm) {
  const id = newId();
  const form = readForm(sent);
  refuseNamesake(db, companyId, form, id);
  db.insert('disposal_records', { id, company_id: companyId, ...form });
  // The row isn't read back, so the table must start new records at version 1.
  return { id, version: 1 };
}

/** The archive asks for a record by its number. Many companies begin with 1 each year. */
function refuseNamesake(db: Database, companyId: string, { broj, datum }: ZapisnikForm, id: string) {
  // With "12/a" on 2024-03-05, "12/A" on 2024-11-20 is refused, but on 2025-01-10 it is free.
  // NOCASE folds ASCII letters only. An edited record passes its own id so that it doesn't collide
  // with itself; a new id matches no row.
  const namesake = db.one(
    `SELECT 1 FROM disposal_records WHERE company_id = :companyId AND id <> :id
       AND broj = :broj COLLATE NOCASE AND datum BETWEEN :year || '-01-01' AND :year || '-12-31'`,
    { companyId, id, broj, year: datum.slice(0, 4) }
  );
  if (namesake) {
    throw new Refusal(409, 'NUMBER_TAKEN', `Another record of disposal of this year has the number ${broj}`, {
      details: { field: 'broj' }
    });
  }
}

/**
 * Picks the columns by name, since the body of disposeOfEntries also carries item_ids, which must
 * not reach the insert. Trimming makes " 7" and "7" the same number.
 */
const readForm = ({ broj, datum, osnov, potpisnik, napomena }: ZapisnikForm) => ({
  broj: broj.trim(),
  datum,
  osnov,
  potpisnik,
  napomena
});
