import categories from '../../interface/messages/aiCategories.json' with { type: 'json' };
import invoiceTexts from '../../interface/messages/invoices.json' with { type: 'json' };
import type { InvoiceSearch, InvoiceSearchResult, orderedByWords } from '#contract/invoices.ts';
import type { Language } from '#contract/shapes.ts';
import type { Database } from '../core/database.ts';
import { readFilters, wordsOf, type Filter } from './filters.ts';
import { all, few, keptBy, Matches } from './matches.ts';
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
type Words = Partial<Record<string, Record<Language, string>>>;
const shownWords: Partial<Record<Column, Words>> = {
  status: invoiceTexts.statuses,
  expense_category: categories
} satisfies Record<(typeof orderedByWords)[number], Words>;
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
    page: () => (total > 0 ? findPage(db, matches, ofBoth, search) : [])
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

function findPage(db: Database, matches: Matches, groups: Group[], search: InvoiceSearch): PlacedInvoice[] {
  const { page = 1, per_page: limit = 25, sort_by: column = 'invoice_date' } = search;
  const read = reader(db, matches, countOf(groups), search);
  const offset = (page - 1) * limit;
  const words = shownWords[column];
  if (!words) return read({ limit, offset });
  const codeOf = (group: Group) => (column === 'status' ? shownStatusOf(group) : group.expense_category);
  return pageOfWords(inOrderOf(words, groups, codeOf, search), { limit, offset }, (part, codes) =>
    read({ ...part, codes })
  );
}

type Part = { limit: number; offset: number };
/** Matches that show the same word: equal words can stand for several codes. */
type OfWord = { place: number; count: number; codes: string[] };

function inOrderOf(
  words: Words,
  groups: Group[],
  codeOf: (group: Group) => string,
  { language = 'sr', sort_dir: direction }: InvoiceSearch
): OfWord[] {
  const sorted = Object.values(words)
    .map((word) => word![language])
    .sort(new Intl.Collator(language === 'sr' ? 'sr-Latn' : language).compare);
  const ofWords = Map.groupBy(groups, (group) => sorted.indexOf(words[codeOf(group)]?.[language] ?? ''));
  return [...ofWords]
    .sort(([one], [other]) => (direction === 'asc' ? one - other : other - one))
    .map(([place, alike]) => ({ place, count: countOf(alike), codes: [...new Set(alike.map(codeOf))] }));
}

/** Of words there are few, and how many matches each has is known: only those on the page are read. */
function pageOfWords(
  words: OfWord[],
  { limit, offset }: Part,
  read: (part: Part, codes: string[]) => PlacedInvoice[]
) {
  const rows: PlacedInvoice[] = [];
  let before = 0;
  for (const { place, count, codes } of words) {
    const part = { limit: limit - rows.length, offset: Math.max(0, offset - before) };
    if (part.limit > 0 && part.offset < count)
      rows.push(...read(part, codes).map((row) => ({ ...row, place })));
    before += count;
  }
  return rows;
}

/** Reads matches in the order of a column, or by their day those that have one of the codes there. */
function reader(
  db: Database,
  matches: Matches,
  total: number,
  { sort_by: column = 'invoice_date', sort_dir: direction }: InvoiceSearch
) {
  const { by, index } = orders[column];
  const columns = `id, ${by} AS place, invoice_date AS day`;
  const areFew = total < few && !matches.areAll;
  const select = (condition = 'TRUE') =>
    areFew
      ? `SELECT * FROM (${matches.rows(columns)}) WHERE ${condition}`
      : `SELECT ${columns} FROM invoices INDEXED BY ${index} WHERE ${all([matches.conditions, condition])}`;
  return ({ limit, offset, codes }: Part & { codes?: string[] }) => {
    // Each code is read along the index, and the database merges them.
    const found = codes?.map((_, number) => select(`${areFew ? 'place' : by} = :code${number}`)) ?? [
      select()
    ];
    const order = [...(codes || column === 'invoice_date' ? [] : ['place']), 'day', 'id'].map(
      (name) => `${name} ${direction === 'asc' ? 'ASC' : 'DESC'}`
    );
    const sql = `${found.join(' UNION ALL ')} ORDER BY ${order.join(', ')} LIMIT :limit OFFSET :offset`;
    return db.all<PlacedInvoice>(sql, {
      ...matches.valuesIn(sql),
      ...Object.fromEntries((codes ?? []).map((code, number) => [`code${number}`, code])),
      limit,
      offset
    });
  };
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
type Group = Pick<InvoiceRow, 'type' | 'status' | 'e_invoice_status' | 'currency' | 'expense_category'> & {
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
  const columns = keptBy.join(', ');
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
