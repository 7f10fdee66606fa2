import type { InvoiceSearch, InvoiceSearchResult } from '#contract/invoices.ts';
import type { Database } from '../core/database.ts';
import { readFilters, type Filter, type FilterName } from './filters.ts';
import { money, toInvoices } from './records.ts';
import type { InvoiceRow } from './store.ts';

const shownStatus = `iif(e_invoice_status = '', status, e_invoice_status)`;
const sortColumns: Record<string, string | undefined> = {
  status: shownStatus,
  client_firm_name: 'client_sort_name'
};
const { compare } = new Intl.Collator('sr-Latn');

export function searchCompanyInvoices(
  db: Database,
  companyId: string,
  search: InvoiceSearch
): InvoiceSearchResult {
  const { page = 1, per_page: perPage = 25, sort_by: column = 'invoice_date' } = search;
  const filters = readFilters(db, companyId, search);
  const values = Object.assign({}, ...filters.map((filter) => filter.values)) as Record<string, string>;

  const direction = search.sort_dir === 'asc' ? 'ASC' : 'DESC';
  const order = `ORDER BY ${sortColumns[column] ?? column} ${direction}, id ${direction}`;
  const rows = db.all<InvoiceRow>(
    `SELECT * FROM invoices WHERE id IN
       (SELECT id FROM invoices WHERE ${conditionOf(filters)} ${order} LIMIT :limit OFFSET :offset)
     ${order}`,
    { ...values, limit: perPage, offset: (page - 1) * perPage }
  );
  const counts = countGroups(db, filters, values);
  const of = (facet: Count['facet']) => counts.filter((count) => count.facet === facet);
  const total = of('currency').reduce((sum, { count }) => sum + count, 0);
  const pages = Math.ceil(total / perPage);
  return {
    data: toInvoices(db, rows),
    type_counts: of('type').map(({ name, count }) => ({ type: name as InvoiceRow['type'], count })),
    status_counts: of('status').map(({ name, count }) => ({ status: name, count })),
    companies: of('company')
      .map(({ name, pib }) => ({ name, pib }))
      .sort((a, b) => compare(a.name, b.name)),
    sums: of('currency').map(({ name, net, payable }) => ({
      currency: name,
      total_amount: money(net),
      total_to_pay: money(payable)
    })),
    total_items: total,
    page,
    total_pages: pages,
    has_next: page < pages
  };
}

const conditionOf = (filters: Filter[], without?: FilterName) =>
  ['TRUE', ...filters.filter(({ name }) => name !== without).map(({ condition }) => condition)].join(' AND ');

type Count = {
  facet: 'currency' | 'type' | 'status' | 'company';
  name: string;
  pib: string;
  count: number;
  net: number;
  payable: number;
};

/**
 * All counts and sums beside the rows. The invoices are gone through once, into groups of which there are few; each
 * list then counts the groups that the other filters let through.
 */
function countGroups(db: Database, filters: Filter[], values: Record<string, string>) {
  const choices = filters.filter(({ name }) => name !== 'others');
  const columns = 'type, status, e_invoice_status, client_firm_name, client_pib, currency';
  // Among others a credit note takes off, and a proforma asks for what an invoice will ask for again.
  const isOneKind = filters.some(({ name }) => name === 'type');
  const sign = `CASE WHEN status IN ('draft', 'void', 'storno') OR e_invoice_status IN ('Rejected', 'Storno') THEN 0
                     WHEN ${isOneKind} THEN 1 WHEN type = 'p380' THEN 0 WHEN type = '381' THEN -1 ELSE 1 END`;
  return db.all<Count>(
    `WITH groups AS MATERIALIZED (
       SELECT ${columns}, COUNT(*) AS count, SUM(total_amount) AS net, SUM(total_to_pay) AS payable
       FROM invoices WHERE ${conditionOf(filters.filter(({ name }) => name === 'others'))} GROUP BY ${columns}
     )
     SELECT 'currency' AS facet, currency AS name, '' AS pib, SUM(count) AS count,
       SUM(net * ${sign}) AS net, SUM(payable * ${sign}) AS payable
     FROM groups WHERE ${conditionOf(choices)} GROUP BY currency
     UNION ALL SELECT 'type', type, '', SUM(count), 0, 0
     FROM groups WHERE ${conditionOf(choices, 'type')} GROUP BY type
     UNION ALL SELECT 'status', ${shownStatus}, '', SUM(count), 0, 0
     FROM groups WHERE ${conditionOf(choices, 'status')} GROUP BY ${shownStatus}
     UNION ALL SELECT 'company', client_firm_name, client_pib, SUM(count), 0, 0
     FROM groups WHERE ${conditionOf(choices, 'company')} GROUP BY client_firm_name, client_pib
     ORDER BY facet, name`,
    values
  );
}
