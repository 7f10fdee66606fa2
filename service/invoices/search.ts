import type { InvoiceSearch, InvoiceSearchResult } from '#contract/invoices.ts';
import type { Database } from '../core/database.ts';
import { readFilters, wordsOf, type Filter } from './filters.ts';
import { all, few, Matches } from './matches.ts';
import { money, toInvoices } from './records.ts';
import type { InvoiceRow } from './store.ts';

const shownStatus = `iif(e_invoice_status = '', status, e_invoice_status)`;
type Column = NonNullable<InvoiceSearch['sort_by']>;
/** Each order has an index that lists walk along; the newest come first among equals. */
const orders: Record<Column, { by: string; index: string }> = {
  invoice_number: { by: 'invoice_number', index: 'invoices_by_number' },
  invoice_date: { by: 'invoice_date', index: 'invoices_by_date' },
  invoice_due_date: { by: 'invoice_due_date', index: 'invoices_by_due_date' },
  client_firm_name: { by: 'client_sort_name', index: 'invoices_by_sort_name' },
  client_pib: { by: 'client_pib', index: 'invoices_by_pib' },
  expense_category: { by: 'expense_category', index: 'invoices_by_category' },
  total_to_pay: { by: 'total_to_pay', index: 'invoices_by_amount' },
  currency: { by: 'currency', index: 'invoices_by_currency' },
  status: { by: shownStatus, index: 'invoices_by_status' },
  type: { by: 'type', index: 'invoices_by_type' },
  created_at: { by: 'created_at', index: 'invoices_by_creation' }
};
const { compare } = new Intl.Collator('sr-Latn');
/** Filters offer the first of the other companies; the rest is searched for. */
const offeredCompanies = 50;

/** What a search finds, as far as somebody wants to know it: the rest isn't looked for. */
export function findInvoices(db: Database, companyId: string, search: InvoiceSearch) {
  const matches = new Matches(db, readFilters(db, companyId, search), wordsOf(search.search));
  const groups = findGroups(db, matches);
  // Each choice is offered with what the other one lets through.
  const ofTypes = groups.filter(({ has_type }) => has_type);
  const ofStatuses = groups.filter(({ has_status }) => has_status);
  const ofBoth = ofTypes.filter(({ has_status }) => has_status);
  const isOneKind = matches.filters.some(({ name }) => name === 'type');
  const total = countOf(ofBoth);
  return {
    type_counts: by(ofStatuses, ({ type }) => type).map(([type, of]) => ({ type, count: countOf(of) })),
    status_counts: by(ofTypes, shownStatusOf).map(([status, of]) => ({ status, count: countOf(of) })),
    sums: by(ofBoth, ({ currency }) => currency).map(([currency, of]) => ({
      currency,
      total_amount: money(sum(of, (group) => group.net * signOf(group, isOneKind))),
      total_to_pay: money(sum(of, (group) => group.payable * signOf(group, isOneKind)))
    })),
    total_items: total,
    parties: () => listParties(db, matches, total),
    page: () => (total > 0 ? findPage(db, matches, total, search) : [])
  };
}

export function searchCompanyInvoices(
  db: Database,
  companyId: string,
  search: InvoiceSearch
): InvoiceSearchResult {
  const { page = 1, per_page: perPage = 25 } = search;
  const { parties, page: findRows, ...counts } = findInvoices(db, companyId, search);
  const pages = Math.ceil(counts.total_items / perPage);
  return {
    ...counts,
    data: readInvoices(
      db,
      findRows().map(({ id }) => id)
    ),
    companies: parties(),
    page,
    total_pages: pages,
    has_next: page < pages
  };
}

/** The other companies of a company's invoices whose name or tax number holds the words. */
export function searchParties(db: Database, companyId: string, search: InvoiceSearch) {
  const { search: text, ...others } = search;
  const found = wordsOf(text).map((word, place) => ({
    known: 'by party' as const,
    condition: `instr(client_sort_name || ' ' || lower(client_pib), :name${place}) > 0`,
    values: { [`name${place}`]: word }
  }));
  return listParties(db, new Matches(db, [...readFilters(db, companyId, others), ...found], []), few);
}

function listParties(db: Database, matches: Matches, total: number) {
  const sql = `${matches.parties(total)} LIMIT ${offeredCompanies}`;
  return db
    .all<{ client_firm_name: string; client_pib: string }>(sql, matches.valuesIn(sql))
    .map(({ client_firm_name: name, client_pib: pib }) => ({ name, pib }))
    .sort((a, b) => compare(a.name, b.name));
}

/** An invoice of a page, with what the page is ordered by. */
export type PlacedInvoice = { id: string; place: string | number; day: string };

function findPage(db: Database, matches: Matches, total: number, search: InvoiceSearch) {
  const { page = 1, per_page: perPage = 25, sort_by: column = 'invoice_date' } = search;
  const { by, index } = orders[column];
  const direction = search.sort_dir === 'asc' ? 'ASC' : 'DESC';
  const sorted = (...columns: string[]) =>
    `ORDER BY ${columns.map((name) => `${name} ${direction}`).join(', ')} LIMIT :limit OFFSET :offset`;
  const sql =
    total < few && !matches.areAll
      ? `SELECT * FROM (${matches.rows(`id, ${by} AS place, invoice_date AS day`)}) ${sorted('place', 'day', 'id')}`
      : `SELECT id, ${by} AS place, invoice_date AS day FROM invoices INDEXED BY ${index} WHERE ${matches.conditions}
         ${sorted(...new Set([by, 'invoice_date', 'id']))}`;
  return db.all<PlacedInvoice>(sql, {
    ...matches.valuesIn(sql),
    limit: perPage,
    offset: (page - 1) * perPage
  });
}

export function readInvoices(db: Database, ids: string[]) {
  const rows = db.all<InvoiceRow>('SELECT * FROM invoices WHERE id IN (SELECT value FROM json_each(:ids))', {
    ids: JSON.stringify(ids)
  });
  const byId = new Map(rows.map((row) => [row.id, row]));
  return toInvoices(
    db,
    ids.map((id) => byId.get(id)!)
  );
}

/** Matches that are counted alike. */
type Group = Pick<InvoiceRow, 'type' | 'status' | 'e_invoice_status' | 'currency'> & {
  count: number;
  net: number;
  payable: number;
  /** Whether they are of the chosen type, and of the chosen status. */
  has_type: number;
  has_status: number;
};

/** All counts and sums beside the rows come from groups, of which there are few, whatever type and status is chosen. */
function findGroups(db: Database, matches: Matches) {
  const isChosen = (choice: Filter['name']) =>
    all(matches.filters.filter(({ name }) => name === choice).map(({ condition }) => condition));
  const others = matches.filters.filter(({ name }) => name !== 'type' && name !== 'status');
  const columns = 'type, status, e_invoice_status, currency';
  const sql = `SELECT ${columns}, SUM(count) AS count, SUM(net) AS net, SUM(payable) AS payable,
      ${isChosen('type')} AS has_type, ${isChosen('status')} AS has_status
    FROM (${matches.sums(others)}) GROUP BY ${columns}`;
  return db.all<Group>(sql, matches.valuesIn(sql));
}

const shownStatusOf = ({ status, e_invoice_status: exchange }: Group) => exchange || status;

/** Among others a credit note takes off, and a proforma asks for what an invoice will ask for again. */
function signOf({ type, status, e_invoice_status: exchange }: Group, isOneKind: boolean) {
  if (['draft', 'void', 'storno'].includes(status) || ['Rejected', 'Storno'].includes(exchange)) return 0;
  if (isOneKind) return 1;
  return type === 'p380' ? 0 : type === '381' ? -1 : 1;
}

const sum = (groups: Group[], amount: (group: Group) => number) =>
  groups.reduce((total, group) => total + amount(group), 0);

const countOf = (groups: Group[]) => sum(groups, ({ count }) => count);

const by = <Name extends string>(groups: Group[], nameOf: (group: Group) => Name) =>
  [...Map.groupBy(groups, nameOf)].sort(([one], [other]) => (one < other ? -1 : 1));
