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
import { entriesSql, findEntries, requireRecord, show, type EntryRow } from './entries.ts';
import '../tables.ts';

/**
 * Material whose time is over, and that with a condition, which only a person can check. A period runs from the end of
 * the year in which the material arose.
 */
const isExpired = `(entries.rok_cuvanja_tip = 'UNTIL_CONDITION' AND entries.godina_nastanka < substr(:today, 1, 4) + 0
  OR entries.rok_cuvanja_tip = 'YEARS' AND entries.rok_cuvanja > 0
    AND date((entries.godina_nastanka + 1) || '-01-01', '+' || entries.rok_cuvanja || ' months') <= :today)`;

handle(listDisposals, ({ db, company }) =>
  db.all<Zapisnik>(
    `SELECT records.id, broj, datum, osnov, potpisnik, records.napomena, COUNT(entries.id) AS item_count
     FROM disposal_records records LEFT JOIN archive_entries entries ON zapisnik_id = records.id
     WHERE company_id = :companyId GROUP BY records.id ORDER BY datum DESC, records.id DESC`,
    { companyId: company.id }
  )
);

handle(addDisposal, ({ db, company, body }) => addRecord(db, company.id, body));

handle(editDisposal, ({ db, company, params, body }) => {
  requireRecord(db, company.id, params.recordId);
  db.update('disposal_records', params.recordId, readForm(body));
});

handle(deleteDisposal, ({ db, company, params }) => {
  const { recordId: id } = params;
  requireRecord(db, company.id, id);
  // Whoever has one of them open must not put the record back.
  db.run('UPDATE archive_entries SET zapisnik_id = NULL, version = version + 1 WHERE zapisnik_id = :id', {
    id
  });
  db.run('DELETE FROM disposal_records WHERE id = :id', { id });
});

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
  const { item_ids: sent, ...form } = body;
  const entries = findEntries(db, company.id, sent);
  if (entries.some(({ zapisnik_id }) => zapisnik_id)) {
    throw new Refusal(409, 'HAS_RECORD', 'Another record of disposal names one of these entries');
  }
  const ids = JSON.stringify(sent);
  const early = db.one(
    `SELECT 1 FROM archive_entries entries WHERE id IN (SELECT value FROM json_each(:ids)) AND NOT ${isExpired}`,
    { ids, today: dayOf(now) }
  );
  if (early) throw new Refusal(409, 'NOT_EXPIRED', 'One of these entries must still be kept');
  const record = addRecord(db, company.id, form);
  db.run(
    `UPDATE archive_entries SET zapisnik_id = :recordId, version = version + 1
     WHERE id IN (SELECT value FROM json_each(:ids))`,
    { recordId: record.id, ids }
  );
  return record;
});

handle(listDisposalEntries, ({ db, company, params, now }) => {
  requireRecord(db, company.id, params.recordId);
  return db
    .all<EntryRow>(`${entriesSql} WHERE zapisnik_id = :id ORDER BY books.year, redni_broj`, {
      id: params.recordId
    })
    .map((row) => show(row, now));
});

function addRecord(db: Database, companyId: string, form: ZapisnikForm) {
  const id = newId();
  db.insert('disposal_records', { id, company_id: companyId, ...readForm(form) });
  return { id };
}

const readForm = ({ broj, ...form }: ZapisnikForm) => ({ ...form, broj: broj.trim() });
