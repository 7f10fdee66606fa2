/*
 * Fills the sample companies with payables at different stages, using the same functions that
 * handle real ones. addTroubles first sends two of the companies some invoices with something to
 * look at; then each purchase invoice gets a case, which is walked forward step by step until its
 * age or its state stops it. Approved cases don't go through the posting job: settle or refuse is
 * called directly, so the outcome is there at once. All times are counted from the arrival of the
 * invoice or back from now.
 */
import { v7 as newId } from 'uuid';
import { toCents } from '#domain/money.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { takeIn as sendInvoice } from '../exchange/exchange.ts';
import { receive } from '../invoices/arrivals.ts';
import { prepareInvoice } from '../invoices/prepare.ts';
import type { InvoiceRow } from '../invoices/store.ts';
import { mlekara, tehnopromet } from '../registers/outside-firms.ts';
import { takeIn } from './accounting.ts';
import { keepNamedOf } from './deliveries.ts';
import { draftPosting } from './draft.ts';
import { matchCase, openExceptions, resolve } from './matching.ts';
import { approve, refuse, settle } from './posting.ts';
import { changeCase, findCase, openCase, recordEvent, type Cause } from './store.ts';
import { findPeople } from './turns.ts';
import { closeCase } from './withdrawal.ts';

/** Older invoices are posted; how far those of the last weeks have come depends on their age. */
const days = { posted: 24, submitted: 12 };

type Line = [name: string, price: number, quantity: number];

/** What people have to look at: a price that went up, goods that nobody has received, a refused document. */
const troubles: {
  seller: typeof tehnopromet;
  number: string;
  /**
   * Days before now. With limits of 12 and 24, an age of 41 is old enough to be posted, 15 to be
   * submitted, and 5 or 4 only to be matched.
   */
  ago: number;
  lines: Line[];
  /**
   * The despatch advice that the invoice names; without it the invoice is sent with an empty list.
   */
  delivery?: string;
}[] = [
  {
    seller: tehnopromet,
    number: 'T-1180',
    ago: 41,
    lines: [
      ['Ležaj 6204', 312.5, 40],
      ['Zaptivka, komplet', 1940, 6]
    ]
  },
  { seller: tehnopromet, number: 'T-1214', ago: 15, lines: [['Mast za ležajeve, 1 kg', 860, 12]] },
  {
    seller: tehnopromet,
    number: 'T-1251',
    ago: 5,
    lines: [
      ['Ležaj 6204', 328, 60],
      ['Zaptivka, komplet', 1940, 6]
    ]
  },
  { seller: mlekara, number: '204/977', ago: 4, lines: [['Mleko, 1 l', 121.4, 48]], delivery: 'OTP-3318' }
];

function addTroubles(db: Database, company: { id: string; pib: string; name: string }, now: string) {
  for (const { seller, number, ago, lines, delivery } of troubles) {
    const at = new Date(Date.parse(now) - ago * dayLength).toISOString();
    // The day in UTC. Parsed again it is midnight UTC, so adding whole days gives a plain date:
    // 2025-03-10 is due on 2025-03-25.
    const day = at.slice(0, 10);
    const { totals, invoice, items } = prepareInvoice(
      { region: 'rs' },
      {
        type: '380',
        invoice_number: number,
        invoice_date: day,
        promet_date: day,
        invoice_due_date: new Date(Date.parse(day) + 15 * dayLength).toISOString().slice(0, 10),
        currency: 'RSD',
        client_firm_name: company.name,
        client_pib: company.pib,
        despatch_advices: delivery ? [{ id: delivery, number: delivery, doc_kind: 'DESPATCH' }] : []
      },
      lines.map(([name, price, quantity]) => ({
        name,
        quantity,
        jm_price: price,
        jm: 'H87',
        tax_category: 'S20',
        tax: '20'
      }))
    );
    const document = {
      invoice,
      items,
      seller: { ...seller, country: 'RS', email: '', account_number: '' },
      totalAmount: toCents(totals.total),
      totalToPay: toCents(totals.total_to_pay),
      advances: [],
      corrects: []
    };
    // The invoices from 41 and 15 days ago arrive as Approved, those from 5 and 4 days ago as
    // Seen.
    const status = ago > 10 ? 'Approved' : 'Seen';
    receive(db, company.id, { id: sendInvoice(db, newId(), document, status, at), status, changed_at: at });
  }
}

/** Every invoice that the sample companies have received, on its way into the accounts. */
export function addSamplePayables(db: Database, now: string) {
  const companies = db.all<{ id: string; pib: string; name: string }>(
    "SELECT id, pib, name FROM companies WHERE region = 'rs'"
  );
  for (const company of companies) {
    const { id: companyId, pib } = company;
    // Sent before the invoices are read below, so that these can take the same walk as the others.
    if (['108734526', '100948572'].includes(pib)) addTroubles(db, company, now);
    const { readers, deciders } = findPeople(db, companyId, undefined, false);
    const invoices = db.all<InvoiceRow>(
      "SELECT * FROM invoices WHERE company_id = :companyId AND sales_type = 'purchase' ORDER BY created_at",
      { companyId }
    );
    for (const invoice of invoices) {
      const arrived = Date.parse(invoice.created_at);
      // A cause some hours after arrival, but never later than now: 30 hours after an invoice from
      // yesterday would lie in the future. Without a person it counts as happening by itself.
      const by = (person: { id: string; name: string } | undefined, hours: number): Cause => ({
        at: new Date(Math.min(arrived + hours * 3_600_000, Date.parse(now))).toISOString(),
        userId: person?.id,
        userName: person?.name
      });
      keepNamedOf(db, invoice.id);
      const id = openCase(db, invoice, invoice.created_at);
      // Each step changes the version of the case, so the next one has to start from a fresh row.
      const find = () => findCase(db, companyId, id);
      if (['Rejected', 'Storno'].includes(invoice.e_invoice_status)) {
        closeCase(db, find(), by(undefined, 30).at, '');
        continue;
      }
      // 0.01 hours is 36 seconds, which puts the matching just after the opening.
      matchCase(db, find(), by(undefined, 0.01));
      const age = (Date.parse(now) - arrived) / dayLength;
      if (age < days.submitted) continue;
      // Only old cases have their exceptions resolved here. A younger one that matching didn't
      // make ready stops at the state check below.
      if (age > days.posted) {
        for (const exception of openExceptions(db, id)) resolve(db, exception, by(readers[0], 20), true);
        // Resolving may leave the case in exception; it is then moved to ready by hand, with the
        // event that belongs to it.
        if (find().state === 'exception') {
          recordEvent(db, id, 'matched', by(undefined, 20));
          changeCase(db, find(), { state: 'ready' });
        }
      }
      if (find().state !== 'ready') continue;
      recordEvent(db, id, 'submitted', by(readers.at(-1), 26));
      changeCase(db, find(), { state: 'awaiting_approval' });
      const draft = draftPosting(db, find());
      // At 15 days an invoice from this seller is approved and then refused, while one from
      // another seller stays in awaiting_approval.
      const isRefused = invoice.client_pib === tehnopromet.pib && age < days.posted;
      if ((age < days.posted && !isRefused) || !draft.has_confirmable_allocation) continue;
      // takeIn below gets the same operation id, so the accounting document belongs to this
      // approval.
      const posted = approve(db, find(), draft, `ap:${id}`, by(deciders[0], 50));
      const { supplier_pib, invoice_number } = posted;
      const document = { ...draft, company_pib: pib, supplier_pib, invoice_number };
      const { at } = by(undefined, 50.01);
      if (isRefused) {
        refuse(db, id, 'PERIOD_CLOSED', 1, at);
        continue;
      }
      settle(db, id, takeIn(db, `ap:${id}`, document, at).number, 1, at);
    }
  }
}
