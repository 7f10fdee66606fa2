import type { DespatchAdviceForm, DespatchItem } from '#contract/despatch-advices.ts';
import { findDespatchFault } from '#domain/despatch.ts';
import { exact, toNumber } from '#domain/money.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import { submitDelivery, type DeliveryCause } from '../exchange/deliveries.ts';
import type { reachExchange } from '../exchange/exchange.ts';
import {
  addAdvice,
  changeAdvice,
  departureOf,
  findAdvice,
  refuseTakenNumber,
  searchTextOf,
  type AdviceContent,
  type AdviceRow,
  type Seen
} from './store.ts';

type Order = {
  companyId: string;
  form: DespatchAdviceForm;
  draft?: Seen;
  cause: DeliveryCause;
  exchange: Awaited<ReturnType<typeof reachExchange>>;
};

/** Sends a dispatch advice: number, exchange and both companies' books, all or nothing. Answers its id. */
export function sendDespatch(db: Database, { companyId, form, draft: seen, cause, exchange }: Order) {
  const { pib } = db.one<{ pib: string }>('SELECT pib FROM companies WHERE id = :companyId', { companyId })!;
  // Nobody sends in another company's name.
  const field = form.posiljalac.pib === pib ? findDespatchFault(form) : 'posiljalac';
  if (field) {
    throw new Refusal(422, 'DESPATCH_INCOMPLETE', `The dispatch advice lacks ${field}`, {
      details: { field }
    });
  }
  const items = itemsOf(form);
  const facts = { ...factsOf(form), status: 'Created' } as const;
  const draft = seen && findDraft(db, companyId, seen.id);
  const id = draft?.id ?? addAdvice(db, { company_id: companyId, ...facts }, { form, items }, cause);
  if (draft) {
    refuseTakenNumber(db, { company_id: companyId, ...facts, id });
    changeAdvice(db, draft, columnsOf(facts, { form, items }), cause, seen);
  }
  const document = {
    number: facts.number,
    issue_date: facts.issue_date,
    issuer: { name: form.posiljalac.naziv_firme, pib: form.posiljalac.pib },
    partner: { name: facts.partner_name, pib: facts.partner_pib },
    items,
    form
  };
  submitDelivery(db, { requestId: id, kind: 'DESPATCH', document }, cause, exchange);
  return id;
}

export function storeDraft(
  db: Database,
  companyId: string,
  form: DespatchAdviceForm,
  cause: DeliveryCause,
  seen?: Seen
) {
  const facts = { ...factsOf(form), status: 'Draft' } as const;
  const content = { form, items: itemsOf(form) };
  if (!seen) return { id: addAdvice(db, { company_id: companyId, ...facts }, content, cause), version: 1 };
  const draft = findDraft(db, companyId, seen.id);
  return changeAdvice(db, draft, columnsOf(facts, content), cause, seen);
}

export function findDraft(db: Database, companyId: string, id: string) {
  const row = findAdvice(db, companyId, id);
  if (row.status !== 'Draft') throw new Refusal(409, 'DESPATCH_SENT', 'This dispatch advice is sent already');
  return row;
}

type Facts = ReturnType<typeof factsOf> & Pick<AdviceRow, 'status'>;

/** What a new record gets by itself, a change has to write by hand. */
const columnsOf = (facts: Facts, content: AdviceContent) =>
  ({
    ...facts,
    search_text: searchTextOf(facts),
    departed_at: departureOf(content),
    content: JSON.stringify(content)
  }) as Partial<AdviceRow>;

const factsOf = (form: DespatchAdviceForm) =>
  ({
    number: form.broj_otpremnice.trim(),
    doc_kind: 'DESPATCH',
    direction: 'OUT',
    issue_date: form.datum_izdavanja,
    partner_name: form.primalac.naziv_firme.trim(),
    partner_pib: form.primalac.pib.replace(/^RS/i, '').trim()
  }) as const;

const itemsOf = (form: DespatchAdviceForm): DespatchItem[] =>
  form.stavke.map((line, index) => ({
    id: String(index + 1),
    name: line.naziv_artikla.trim(),
    unit: line.jedinica,
    quantity: String(toNumber(exact(line.kolicina))),
    ...(line.sifra_artikla && { SellersItemID: line.sifra_artikla }),
    ...(line.kupcev_id && { BuyersItemID: line.kupcev_id }),
    ...(line.standardni_id && { StandardItemID: line.standardni_id }),
    ...(line.serijski_broj && { serial_number: line.serijski_broj }),
    ...(line.lot_broj && { batch: line.lot_broj }),
    ...(line.datum_proizvodnje && { produced_on: line.datum_proizvodnje }),
    ...(line.rok_upotrebe && { use_by: line.rok_upotrebe })
  }));
