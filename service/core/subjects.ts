import type { Endpoint } from '#contract/endpoint.ts';
import { personSql } from './access.ts';
import { isIdName, loggedText, type Subject } from './audit.ts';
import type { Database } from './database.ts';

/** Calls that delete something. */
export const deletion = /^DELETE |[/-](delete|remove|purge|empty)\b/;

/** Calls that give somebody a role name him only in what they send, as deletions do. */
const roleGift = /\/(change\/user|admin\/access)$/;

/** The columns by which people know a record, the number first. */
const numbers = ['invoice_number', 'number', 'broj', 'redni_broj', 'act_number', 'sifra', 'pfr_number'];
const names = [
  ...['name', 'title', 'firm_name', 'client_firm_name', 'partner_name', 'sadrzaj', 'label', 'subject'],
  ...['file_name', 'vendor_name', 'email', 'username', 'url', 'display_name']
];
/** Where a record says which file it tells of. */
const files = ['node_id', 'doc_id'];
const namings = new WeakMap<Database, string>();
const mostNamed = 20;

type Naming = { db: Database; params: Record<string, string>; body: unknown; company?: { id: string } };

/**
 * What the company's records are called that a call names, with their numbers; asked before it changes or deletes them.
 * An id is found in whatever table it lies, since hardly any two records share one.
 */
export function subjectOf(
  { method, path, access, secretParams = [] }: Endpoint,
  { db, params, body, company }: Naming
): Subject {
  const call = `${method} ${path}`;
  const sent: Record<string, unknown> = {
    ...params,
    ...((deletion.test(call) || roleGift.test(call)) && (body as object))
  };
  // An operator says himself for which company he acts, if for any.
  const companyId = access.kind === 'operator' ? (sent.companyId ?? sent.company_id ?? '') : company?.id;
  const ids = Object.entries(sent)
    .filter(([name]) => isIdName(name) && !isOfCompany(name) && !secretParams.includes(name))
    .flatMap(([name, value]) =>
      [value as string | string[]].flat().map((id) => ({ id, place: placeOf(name, id) }))
    );
  if (companyId === undefined || ids.length === 0) return { subject: params.year ?? '', nodeIds: [] };
  let sql = namings.get(db);
  if (!sql) namings.set(db, (sql = writeNaming(db)));
  const values = {
    ids: JSON.stringify(Object.groupBy(ids.slice(0, mostNamed), ({ place }) => place)),
    companyId: companyId as string
  };
  const records = db.all<{ called: string; node_id: number | null }>(sql, values);
  const called = records.map((record) => loggedText(record.called)).filter(Boolean);
  if (ids.length > mostNamed) called.push(`+${ids.length - mostNamed}`);
  return { subject: called.join('; '), nodeIds: records.flatMap(({ node_id: id }) => id ?? []) };
}

/** Contacts, groups and rules that share are counted from 1: such an id means something in its own table alone. */
const placeOf = (name: string, id: string) =>
  /^\d{1,9}$/.test(id)
    ? name.replace(/Id$/, 's').replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
    : 'any';

const isOfCompany = (name: string) => /^company_?id$/i.test(name);

function writeNaming(db: Database) {
  const columns = db.all<{ owner: string; name: string }>(
    `SELECT tables.name AS owner, columns.name
     FROM sqlite_schema tables JOIN pragma_table_info(tables.name) columns WHERE tables.type = 'table'`
  );
  const tables = Map.groupBy(columns, ({ owner }) => owner);
  return [...tables]
    .flatMap(([table, known]) => {
      const has = (name: string) => known.some((column) => column.name === name);
      const told =
        table === 'users'
          ? [personSql()]
          : [numbers.find(has), names.find(has)].filter((name) => name !== undefined);
      // Of a membership or an invitation people know whose it is.
      if (told.length === 0 && has('user_id') && has('company_id'))
        told.push(`(SELECT ${personSql()} FROM users WHERE users.id = ${table}.user_id)`);
      if (!has('id') || told.length === 0) return [];
      // Of several records a call may leave out the ones that aren't the company's, so their names must not be told.
      // The plus keeps the database from reading all that the company has: the id alone leads to the record.
      const isOwn = has('company_id')
        ? 'AND +company_id = :companyId'
        : has('workspace_id')
          ? 'AND +workspace_id IN (SELECT id FROM drive_workspaces WHERE company_id = :companyId)'
          : '';
      const file = files.find(has);
      return `SELECT concat_ws(', ', ${told.map((name) => `nullif(${name}, '')`).join()}) AS called,
          ${file ? `iif(${file} NOT GLOB '*[^0-9]*', CAST(${file} AS INTEGER), NULL)` : 'NULL'} AS node_id
        FROM ${table}
        WHERE id IN (SELECT value ->> 'id' FROM json_each(:ids, '$.any')
          UNION ALL SELECT value ->> 'id' FROM json_each(:ids, '$.${table}')) ${isOwn}`;
    })
    .join(' UNION ALL ');
}
