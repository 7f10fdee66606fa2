/*
 * Gives a company nine sales in euros to foreign buyers, spread over about a year before now, and
 * then a few templates. Each entry of the sales table becomes a form with items, is prepared, and
 * is stored as an issued invoice, except the last, which stays a draft. The ids come back in the
 * order of the table, because one template is made from a sale picked by its place. Up to two more
 * come from domestic invoices, so those must be in the database first.
 */
import { v7 as newId } from 'uuid';
import type { NewInvoiceItem } from '#contract/invoices.ts';
import type { Partner } from '#contract/partners.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { foreignBuyers } from '../partners/samples.ts';
import { issueInvoice, storeDraft } from './issue.ts';
import { prepareInvoice } from './prepare.ts';
import { keepTemplate } from './templates.ts';

const author = 'Milica Šarić';

const articles: [name: string, price: number][] = [
  ['Hidraulična presa HP 60', 8_400],
  ['Zupčasta pumpa PZ 16', 415],
  ['Crevo visokog pritiska 1/2", 10 m', 184.5],
  ['Montaža i puštanje u rad', 1_020]
];

/** Days ago, buyer, articles by their place above with quantities; the last one still waits for approval. */
const sales: [age: number, buyer: number, lines: [article: number, quantity: number][]][] = [
  [371, 0, [[0, 1]]],
  [318, 1, [[1, 12]]],
  [
    254,
    1,
    [
      [1, 8],
      [2, 20]
    ]
  ],
  [201, 2, [[2, 35]]],
  [
    149,
    0,
    [
      [1, 6],
      [3, 1]
    ]
  ],
  [
    96,
    1,
    [
      [0, 1],
      [3, 1]
    ]
  ],
  [
    43,
    2,
    [
      [2, 24],
      [1, 2]
    ]
  ],
  [
    17,
    0,
    [
      [1, 10],
      [2, 12]
    ]
  ],
  [
    2,
    1,
    [
      [1, 4],
      [2, 16],
      [3, 1]
    ]
  ]
];

/** A company at home that also exports, and keeps what it sells often as templates. */
export function addSampleExports(db: Database, companyId: string, now: string) {
  const day = (time: number) => new Date(time).toISOString().slice(0, 10);
  const account = db.one<{ id: string }>(
    `SELECT id FROM bank_accounts WHERE company_id = :companyId AND currency = 'EUR'`,
    { companyId }
  );
  const company = { id: companyId, region: 'rs' as const };
  const ids = sales.map(([age, buyer, lines], index) => {
    const time = Date.parse(now) - age * dayLength;
    // The id carries the time of the sale, not that of the run, so ids sort by age even though all
    // are made at once.
    const id = newId({ msecs: time });
    const { firm_name, pib = '', address, city, zip, country }: Partial<Partner> = foreignBuyers[buyer]!;
    // The fifth sale, 149 days ago, is the one fp380; the others are f380. Without an account in
    // euros the invoice simply names none.
    const prepared = prepareInvoice(
      company,
      {
        type: index === 4 ? 'fp380' : 'f380',
        is_foreign: true,
        invoice_date: day(time),
        promet_date: day(time),
        invoice_due_date: day(time + 30 * dayLength),
        currency: 'EUR',
        bank_account_id: account?.id,
        invoice_lang: country === 'AT' ? 'de' : 'en',
        payment_means_code: '30',
        nastanak_pdv: '35',
        tax_exemption_reason: 'PDV-RS-24-1-2',
        client_type: 'legal',
        client_firm_name: firm_name ?? '',
        client_pib: pib,
        client_address: address,
        client_city: city,
        client_zip: zip,
        client_country: country
      },
      lines.map(([article, quantity]) => toItem(articles[article]!, quantity))
    );
    const at = new Date(time).toISOString();
    const entry = { id, company, prepared, by: { userName: author, at } };
    if (index === sales.length - 1) storeDraft(db, entry);
    else issueInvoice(db, entry);
    return id;
  });

  // Place 2 is the sale of 254 days ago, 8 pumps and 20 hoses, which fits the title. A sale put
  // before it in the table would shift this.
  keepTemplate(db, companyId, 'Pumpe i creva za Austriju', ids[2]!);
  // The two domestic buyers with the most invoices, equal ones by name. With ids that begin with
  // their time, max(id) is the newest invoice of each.
  const regular = db.all<{ id: string; client_firm_name: string }>(
    `SELECT max(id) AS id, client_firm_name FROM invoices
     WHERE company_id = :companyId AND sales_type = 'sales' AND type = '380' AND NOT is_foreign
     GROUP BY client_firm_name ORDER BY count(*) DESC, client_firm_name LIMIT 2`,
    { companyId }
  );
  for (const { id, client_firm_name: buyer } of regular)
    keepTemplate(db, companyId, `Redovna isporuka – ${buyer}`, id);
}

const toItem = ([name, jm_price]: [string, number], quantity: number): NewInvoiceItem => ({
  sellable_id: '',
  name,
  jm_price,
  quantity,
  jm: 'kom',
  tax_category: 'Z',
  tax: '0'
});
