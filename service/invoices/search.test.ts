/*
 * Checks the invoice search against a plain reading of the same data. All sales of one company are
 * fetched once before the tests, and each search must return exactly what a simple filter over
 * that list keeps, in the same order and with the same count. Further tests cover sorting by
 * translated words across pages, the sums kept beside the invoices, and the companies offered as
 * filters. The test of the sums changes and deletes invoices while the fetched list stays as it
 * was, so comparisons with the list belong before it.
 */
import { beforeAll, expect, test } from 'vitest';
import categories from '../../interface/messages/aiCategories.json' with { type: 'json' };
import texts from '../../interface/messages/invoices.json' with { type: 'json' };
import {
  searchInvoiceCompanies,
  searchInvoices,
  type Invoice,
  type InvoiceSearch
} from '#contract/invoices.ts';
import { shownStatus } from '#domain/invoice-status.ts';
import { foldText } from '#domain/search-text.ts';
import { dayLength, dayOf } from '../core/days.ts';
import { useService } from '../core/service.double.ts';

const { person, db } = useService();
let call: Awaited<ReturnType<typeof person>>['call'];
let all: Invoice[];

beforeAll(async () => {
  ({ call } = await person('milica.saric', 'Sava'));
  // One page has to hold all sales. With more than 500 the list would be cut short, and
  // total_items would no longer agree with it.
  ({ data: all } = await call(searchInvoices, { query: { sales_type: 'sales', per_page: 500 } }));
});

/**
 * Only the invoice is folded, so the text must be given in small letters without accents.
 */
const has = (invoice: Invoice, text: string) =>
  foldText(`${invoice.invoice_number} ${invoice.client_firm_name} ${invoice.client_pib}`).includes(text);

/** The samples have traded for more than a year until now. */
const daysAgo = (days: number) => dayOf(new Date(Date.now() - days * dayLength).toISOString());
/**
 * The days compare as strings, and both ends belong to the period.
 */
const [first, last] = [daysAgo(200), daysAgo(100)];

/** Each is found on another way: by kept sums, by company, by number, or by reading all. */
test.each<[string, Omit<InvoiceSearch, 'sales_type'>, (invoice: Invoice) => boolean]>([
  ['everything', {}, () => true],
  ['a period', { date_from: first, date_to: last }, ({ invoice_date: day }) => day >= first && day <= last],
  ['a status', { status: 'Approved' }, (invoice) => shownStatus(invoice) === 'Approved'],
  [
    'a company in a period',
    { company: '100948572', date_from: first },
    (invoice) => invoice.client_pib === '100948572' && invoice.invoice_date >= first
  ],
  ['a name', { search: 'metal' }, (invoice) => has(invoice, 'metal')],
  ['a part of a number', { search: '-001' }, (invoice) => has(invoice, '-001')],
  [
    'name and number together',
    { search: 'metal 202' },
    (invoice) => has(invoice, 'metal') && has(invoice, '202')
  ],
  ['a single letter', { search: 'm' }, (invoice) => has(invoice, 'm')],
  [
    'an amount',
    { amount_min: 50_000, search: 'metal' },
    (invoice) => Number(invoice.total_to_pay) >= 50_000 && has(invoice, 'metal')
  ]
])('finds and counts what belongs to %s', async (_case, query, isMeant) => {
  const expected = all.filter(isMeant);
  // Without a match the comparison below would pass and prove nothing.
  expect(expected.length).toBeGreaterThan(0);
  const found = await call(searchInvoices, { query: { sales_type: 'sales', per_page: 500, ...query } });
  // The list keeps its order when filtered, so this checks the default order as well as the
  // choice.
  expect(found.data.map(({ id }) => id)).toEqual(expected.map(({ id }) => id));
  expect(found.total_items).toBe(expected.length);
  const names = new Set(expected.map((invoice) => invoice.client_firm_name));
  // With a company chosen the others are still offered, so the names would differ. The search
  // offers at most 50 companies, so the samples must stay below that.
  if (!query.company) expect(new Set(found.companies.map(({ name }) => name))).toEqual(names);
});

test.each([
  ['sales', 'status', 'sr'],
  ['sales', 'status', 'de'],
  ['purchase', 'expense_category', 'sr']
] as const)('a list of %s is sorted by the words of its %s in %s', async (sales_type, sort_by, language) => {
  // An invoice without a known category counts as an empty word, as it does in the search.
  const wordOf = (invoice: Invoice) =>
    sort_by === 'status'
      ? texts.statuses[shownStatus(invoice)][language]
      : (categories[invoice.expense_category as keyof typeof categories]?.[language] ?? '');
  const pages: Invoice[] = [];
  const read = (page: number) =>
    call(searchInvoices, {
      query: { sales_type, sort_by, language, sort_dir: 'asc', page, per_page: 40 }
    });
  // Small pages make words run over the end of a page, where rows could get lost or come twice.
  for (let page = 1, hasNext = true; hasNext; page += 1) {
    const found = await read(page);
    pages.push(...found.data);
    hasNext = found.has_next;
  }
  // A row that came twice in place of another would make this set smaller than the total.
  expect(new Set(pages.map(({ id }) => id)).size).toBe((await read(1)).total_items);
  const { compare } = new Intl.Collator(language);
  // Invoices with the same word follow by day and then by id, so there is just one right order.
  const inOrder = pages.toSorted(
    (one, other) =>
      compare(wordOf(one), wordOf(other)) ||
      one.invoice_date.localeCompare(other.invoice_date) ||
      (one.id < other.id ? -1 : 1)
  );
  // With only one or two words a wrong order could easily go unnoticed.
  expect(new Set(pages.map(wordOf)).size).toBeGreaterThan(2);
  expect(pages.map(({ id }) => id)).toEqual(inOrder.map(({ id }) => id));
});

test('the kept sums stay those of the invoices', () => {
  // Moves every purchase to one day and one amount, then removes twenty invoices, so the kept sums
  // have to follow both changes and deletions.
  db().run(`UPDATE invoices SET invoice_date = '2026-01-01', total_to_pay = 5 WHERE sales_type = 'purchase'`);
  db().run(`DELETE FROM invoices WHERE id IN (SELECT id FROM invoices ORDER BY id LIMIT 20)`);
  const sum = 'COUNT(*) AS count, SUM(total_to_pay) AS payable FROM invoices GROUP BY company_id';
  const kept = 'SUM(count) AS count, SUM(payable) AS payable';
  const expected = db().all(`SELECT company_id, ${sum} ORDER BY company_id`);
  // One table splits the sums by day, the other by party; added up for a company, both must give
  // what counting the invoices gives.
  for (const table of ['invoice_days', 'invoice_parties']) {
    expect(
      db().all(`SELECT company_id, ${kept} FROM ${table} GROUP BY company_id ORDER BY company_id`)
    ).toEqual(expected);
  }
});

test('whoever has chosen a company is still offered the others', async () => {
  // This buyer has an invoice without the word, so buyer and word together are expected to find
  // nothing, and the offer can't come from the rows found.
  const chosen = all.find((invoice) => !has(invoice, 'metal'))!.client_pib;
  const query = { sales_type: 'sales', type: 'all', search: 'metal', company: chosen } as const;
  const { companies, total_items: total } = await call(searchInvoices, { query });
  expect(total).toBe(0);
  expect(companies.map(({ name }) => name)).toContain('Vršac Metal d.o.o.');
});

test('the filter searches the companies that it doesn’t offer', async () => {
  // The word is written without its accent and must still find the name, and no other company.
  const found = await call(searchInvoiceCompanies, { query: { sales_type: 'sales', search: 'vrsac' } });
  expect(found).toEqual([{ name: 'Vršac Metal d.o.o.', pib: '100948572' }]);
});
