import { v7 as newId } from 'uuid';
import type { Seller } from '#contract/invoices.ts';
import { toCents } from '#domain/money.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { move, takeIn, type ExchangeInvoice } from '../exchange/exchange.ts';
import { mlekara, tehnopromet } from '../registers/outside-firms.ts';
import { prepareInvoice } from './prepare.ts';
import { findSeller } from './seller.ts';

/** Suppliers who don't work here: what they send waits at the exchange until somebody fetches it. */
const suppliers: { seller: Seller; lines: [name: string, price: number, tax: '20' | '10'][] }[] = [
  {
    seller: { ...tehnopromet, country: 'RS', email: '', account_number: '914-0000002740183-06' },
    lines: [
      ['Ležaj 6204', 312.5, '20'],
      ['Zaptivka, komplet', 1_940, '20'],
      ['Mast za ležajeve, 1 kg', 860, '20']
    ]
  },
  {
    seller: { ...mlekara, country: 'RS', email: '', account_number: '901-0000000881204-28' },
    lines: [
      ['Jogurt, 1 kg', 138, '10'],
      ['Mleko, 1 l', 121.4, '10']
    ]
  }
];

/**
 * What the companies find at the exchange when they fetch: invoices of suppliers, some to come in the next weeks,
 * invoices that they wrote with another program, and decisions that nobody has told them of yet.
 */
export function addWaitingInvoices(db: Database, now: string) {
  const companies = db.all<{ id: string; pib: string; name: string }>(
    `SELECT id, pib, name FROM companies WHERE pib IN ('108734526', '100948572') ORDER BY pib DESC`
  );
  for (const company of companies) {
    for (let number = 1; number <= 24; number += 1) {
      const { seller, lines } = suppliers[number % suppliers.length]!;
      const at = new Date(Date.parse(now) + (number * 2 - 16) * dayLength).toISOString();
      send(db, seller, company, `${seller.pib.slice(-3)}/${number + 210}`, lines, at);
    }
    const buyer = suppliers[0]!.seller;
    for (const [index, article] of ['Najam opreme', 'Dežurstvo servisera'].entries()) {
      const at = new Date(Date.parse(now) - (index * 3 + 1) * dayLength).toISOString();
      send(db, findSeller(db, company.id), buyer, `M-${118 + index}`, [[article, 18_500, '20']], at);
    }
  }

  const undecided = db.all<ExchangeInvoice>(
    `SELECT id, request_id, seller_pib, buyer_pib, status, reason, changed_at FROM exchange_invoices
     WHERE status = 'Seen' AND buyer_pib NOT IN (SELECT pib FROM companies)`
  );
  for (const invoice of undecided)
    move(db, invoice, 'Approved', new Date(Date.parse(now) - 60_000).toISOString());
  // What has happened so far is settled; only invoices sent from now on go their way by themselves.
  db.run('UPDATE exchange_invoices SET next_status = NULL, next_at = NULL');
}

function send(
  db: Database,
  seller: Seller,
  buyer: { name: string; pib: string },
  number: string,
  lines: [name: string, price: number, tax: '20' | '10'][],
  at: string
) {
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
      client_firm_name: buyer.name,
      client_pib: buyer.pib
    },
    lines.map(([name, price, tax], index) => ({
      name,
      jm_price: price,
      quantity: 4 + ((number.length + index) % 5) * 3,
      jm: 'H87',
      tax_category: `S${tax}`,
      tax
    }))
  );
  const document = {
    invoice,
    items,
    seller,
    totalAmount: toCents(totals.total),
    totalToPay: toCents(totals.total_to_pay),
    advances: [],
    corrects: []
  };
  takeIn(db, newId(), document, 'Sent', at);
}
