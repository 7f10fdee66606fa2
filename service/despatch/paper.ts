import type { PaperDespatchForm } from '#contract/despatch-advices.ts';
import { deliveredQuantity, findPaperFault } from '#domain/despatch.ts';
import { exact, toNumber } from '#domain/money.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import {
  addAdvice,
  changeAdvice,
  findAdvice,
  refuseTakenNumber,
  searchTextOf,
  type Cause,
  type Seen
} from './store.ts';

/** Stores a note that never goes to the exchange. Answers what is wrong with it in words, as its page shows them. */
export function storePaperNote(db: Database, companyId: string, note: PaperDespatchForm, cause: Cause) {
  const error = findPaperFault(note);
  if (error) return { error };
  return {
    id: addAdvice(db, { company_id: companyId, ...factsOf(note) }, contentOf(note), cause),
    version: 1
  };
}

export function changePaperNote(
  db: Database,
  companyId: string,
  seen: Seen,
  note: PaperDespatchForm,
  cause: Cause
) {
  const error = findPaperFault(note);
  if (error) return { error };
  const row = findAdvice(db, companyId, seen.id);
  if (row.status !== 'Paper') throw new Refusal(409, 'NOT_ON_PAPER', 'Only a note on paper can be changed');
  const facts = factsOf(note);
  refuseTakenNumber(db, { company_id: companyId, ...facts, id: row.id });
  const changes = { ...facts, content: JSON.stringify(contentOf(note)), search_text: searchTextOf(facts) };
  return changeAdvice(db, row, changes, cause, seen);
}

const factsOf = (note: PaperDespatchForm) =>
  ({
    number: note.broj.trim(),
    doc_kind: 'DESPATCH',
    direction: 'OUT',
    status: 'Paper',
    issue_date: note.datum,
    partner_name: note.kupac.naziv.trim(),
    partner_pib: note.kupac.pib ?? ''
  }) as const;

const contentOf = (paper: PaperDespatchForm) => ({
  paper,
  items: paper.items.map((line, index) => ({
    id: String(index + 1),
    name: line.naziv,
    unit: line.jm,
    quantity: String(toNumber(exact(deliveredQuantity(line)))),
    ...(line.sifra && { SellersItemID: line.sifra })
  }))
});
