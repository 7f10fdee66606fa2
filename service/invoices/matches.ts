import type { Database } from '../core/database.ts';
import type { Filter } from './filters.ts';

export type Values = Record<string, string | number>;

export const all = (conditions: string[]) => ['TRUE', ...conditions].join(' AND ');
const known = (filters: Filter[], place: Filter['known']) =>
  filters.filter(({ known: where }) => where === 'everywhere' || where === place);

/** More than this are no longer picked out one by one. */
export const few = 3000;

/** The kept sums stand in this order, in which they are soon added up. */
export const keptBy = ['type', 'status', 'e_invoice_status', 'currency', 'is_foreign', 'expense_category'];
const dayKeys = ['company_id', 'sales_type', ...keptBy, 'invoice_date'];
const party = 'client_sort_name, client_firm_name, client_pib';
const partyKeys = ['company_id', 'sales_type', 'client_firm_name', 'client_pib'];

/** The invoices that a search means, and the shortest way to them. */
export class Matches {
  readonly filters: Filter[];
  readonly values: Values;
  readonly #words: string[];
  /** Whether the words can be looked up among the numbers, in place of reading all of these. */
  readonly #areIndexed: boolean = false;
  /** Whether the words stand in a company's name or tax number; else they are about invoice numbers alone. */
  readonly #areNames: boolean = true;

  constructor(db: Database, filters: Filter[], words: string[]) {
    this.filters = filters;
    this.#words = words.map((_, place) => `:word${place}`);
    this.values = Object.assign(
      {},
      ...filters.map((filter) => filter.values),
      ...words.map((word, place) => ({ [`word${place}`]: word }))
    ) as Values;
    if (words.length === 0) return;
    // The index knows every three letters that follow each other.
    this.#areIndexed = words.every((word) => word.length > 2) && this.#isRare(db, words);
    if (this.#areIndexed) {
      // Whichever company is chosen: the others are still offered.
      const sql = `${this.#names(filters.filter(({ name }) => name !== 'company'))} LIMIT 1`;
      this.#areNames = db.one(sql, this.valuesIn(sql)) !== undefined;
    } else this.#readRows(db);
  }

  /** Whether few invoices of all companies have one of the words in their number. */
  #isRare(db: Database, words: string[]) {
    this.values.anyWord = words.map((word) => `"${word.replaceAll('"', '""')}"`).join(' OR ');
    const { count } = db.one<{ count: number }>(
      `SELECT COUNT(*) AS count FROM (SELECT 1 FROM invoice_numbers WHERE invoice_numbers MATCH :anyWord LIMIT :few)`,
      { anyWord: this.values.anyWord, few }
    )!;
    return count < few;
  }

  /** Other words are compared with every invoice; once is enough, whatever is then chosen among those that have them. */
  #readRows(db: Database) {
    const conditions = this.filters.filter(({ name }) => !name).map(({ condition }) => condition);
    const sql = `SELECT rowid FROM invoices INDEXED BY invoices_by_date
      WHERE ${all([...conditions, ...this.#inRow])} LIMIT ${few}`;
    const found = db.all<{ rowid: number }>(sql, this.valuesIn(sql));
    if (found.length < few) this.values.found = JSON.stringify(found.map(({ rowid }) => rowid));
  }

  /** Whether nothing narrows the search: any order then begins with matches. */
  get areAll() {
    return this.filters.length === 1 && this.#words.length === 0;
  }

  /** Counts and sums of all matches, read where they are kept as far as that goes. */
  sums(filters: Filter[]) {
    const kept = `${keptBy.join(', ')}, count, net, payable`;
    const single = `${keptBy.join(', ')}, 1 AS count, total_amount AS net, total_to_pay AS payable`;
    const isKnown = (place: Filter['known']) => known(filters, place).length === filters.length;
    const conditions = filters.map(({ condition }) => condition);
    if (this.#words.length === 0 && isKnown('by day')) {
      return `SELECT ${kept} FROM invoice_days WHERE ${all(conditions)}`;
    }
    if (!isKnown('by party') || (this.#words.length > 0 && !this.#areIndexed)) {
      return this.rows(single, filters);
    }
    return this.#withNumbers(this.#ofNames(kept, filters), single, filters);
  }

  /** The matches themselves. */
  rows(columns: string, filters = this.filters) {
    const conditions = filters.map(({ condition }) => condition);
    if (this.values.found !== undefined) {
      const isFound = 'rowid IN (SELECT value FROM json_each(:found))';
      return `SELECT ${columns} FROM invoices NOT INDEXED WHERE ${all([isFound, ...conditions])}`;
    }
    const isNamed = this.#words.length === 0 && filters.some(({ known: where }) => where === 'by party');
    if (isNamed || this.#areIndexed) {
      const ofParties = join(columns, 'invoices_by_party', partyKeys, this.#names(filters), conditions);
      return this.#withNumbers(ofParties, columns, filters);
    }
    if (this.#words.length === 0 && filters.every(({ known: where }) => where !== 'nowhere')) {
      return join(
        columns,
        'invoices_by_group',
        dayKeys,
        `SELECT * FROM invoice_days WHERE ${all(conditions)}`
      );
    }
    return `SELECT ${columns} FROM invoices INDEXED BY invoices_by_date WHERE ${all([...conditions, ...this.#inRow])}`;
  }

  /** The conditions on one invoice, for reading in a given order until there are enough. */
  get conditions() {
    return all([...this.filters.map(({ condition }) => condition), ...this.#inRow]);
  }

  /** The other companies of the matches, in alphabetical order. `total` says how many matches there are. */
  parties(total: number) {
    const filters = this.filters.filter(({ name }) => name !== 'company');
    const columns = party;
    const isKnown = known(filters, 'by party').length === filters.length;
    const conditions = filters.map(({ condition }) => condition);
    if (isKnown && this.#words.length === 0) {
      return `SELECT ${columns} FROM invoice_parties WHERE ${all(conditions)} GROUP BY ${columns} ORDER BY ${columns}`;
    }
    if (isKnown && this.#areIndexed) {
      const found = this.#withNumbers(this.#ofNames(columns, filters), columns, filters);
      return `SELECT DISTINCT * FROM (${found}) ORDER BY ${columns}`;
    }
    // Words that the index doesn't know are read from every invoice, and once is enough for all companies.
    if (this.#words.length > 0 && !this.#areIndexed)
      return `SELECT DISTINCT * FROM (${this.rows(columns, filters)}) ORDER BY ${columns}`;
    // Without the choice of a company there may be any number.
    if (total < few && filters.length === this.filters.length)
      return `SELECT DISTINCT * FROM (${this.rows(columns, filters)}) ORDER BY ${columns}`;
    // Nearly every company has one of so many: the first of them are soon found.
    const ofCompany = known(filters, 'by party').map(({ condition }) => condition);
    return `SELECT ${columns} FROM invoice_parties AS kept
      WHERE ${all(ofCompany)} AND EXISTS (SELECT 1 FROM invoices INDEXED BY invoices_by_party
        WHERE client_firm_name = kept.client_firm_name AND client_pib = kept.client_pib
          AND ${all([...conditions, ...this.#inRow])})
      GROUP BY ${columns} ORDER BY ${columns}`;
  }

  /** The values that a statement names; the database refuses others. */
  valuesIn(sql: string) {
    const named = new Set(sql.match(/:\w+/g));
    return Object.fromEntries(Object.entries(this.values).filter(([name]) => named.has(`:${name}`)));
  }

  /** The other companies whose name or tax number has the words, and that are chosen, if any is. */
  #names(filters: Filter[]) {
    const conditions = filters
      .filter(({ known: where, values }) => where === 'by party' || 'companyId' in values)
      .map(({ condition }) => condition);
    const words = this.#words.map((word) => `instr(text, ${word}) > 0`);
    return `SELECT * FROM invoice_names WHERE ${all([...conditions, ...words])}`;
  }

  #ofNames(columns: string, filters: Filter[]) {
    const conditions = filters.map(({ condition }) => condition);
    return `SELECT ${columns} FROM (${this.#names(filters)}) CROSS JOIN invoice_parties
      USING (company_id, sales_type, ${party}) WHERE ${all(conditions)}`;
  }

  /** Adds the invoices that have the words in their numbers to those whose company's name has them. */
  #withNumbers(ofParties: string, columns: string, filters: Filter[]) {
    if (!this.#areIndexed) return ofParties;
    const conditions = [...filters.map(({ condition }) => condition), ...this.#inRow];
    const isNamed = this.#words.map(
      (word) => `instr(client_sort_name || ' ' || lower(client_pib), ${word}) > 0`
    );
    const byNumber = `SELECT ${columns} FROM invoice_numbers CROSS JOIN invoices ON invoices.rowid = invoice_numbers.rowid
      WHERE invoice_numbers MATCH :anyWord AND ${all(conditions)} AND NOT (${all(isNamed)})`;
    return this.#areNames ? `${ofParties} UNION ALL ${byNumber}` : byNumber;
  }

  get #inRow() {
    return this.#words.map((word) => `instr(search_text, ${word}) > 0`);
  }
}

/** Invoices by the keys of what was found among the kept sums. */
function join(columns: string, index: string, keys: string[], found: string, conditions: string[] = []) {
  const wanted = keys.map((key) => `${key} AS kept_${key}`).join(', ');
  const same = keys.map((key) => `${key} = kept_${key}`);
  return `SELECT ${columns} FROM (SELECT DISTINCT ${wanted} FROM (${found}))
    CROSS JOIN invoices INDEXED BY ${index} WHERE ${all([...same, ...conditions])}`;
}
