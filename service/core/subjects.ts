import type { Endpoint } from '#contract/endpoint.ts';
import { loggedText } from './audit.ts';
import type { Database } from './database.ts';

/** Calls that delete something. */
export const deletion = /^DELETE |[/-](delete|remove|purge|empty)\b/;

/** Calls that give somebody a role name him only in what they send, as deletions do. */
const roleGift = /\/(change\/user|admin\/access)$/;

/** The columns by which people know a record, the number first. */
const numbers = ['invoice_number', 'number', 'broj', 'redni_broj', 'act_number', 'sifra', 'pfr_number'];
const names = [
  ...['name', 'title', 'firm_name', 'client_firm_name', 'partner_name', 'sadrzaj', 'label', 'subject'],
  ...['file_name', 'vendor_name', 'email', 'username', 'url']
];
const namings = new WeakMap<Database, string>();
const mostNamed = 20;

type Naming = { db: Database; params: Record<string, string>; body: unknown; company?: { id: string } };

/**
 * What the company's records are called that a call names, with their numbers; asked before it changes or deletes them.
 * An id is found in whatever table it lies, since no two records share one.
 */
export function subjectOf(
  { method, path, access, secretParams = [] }: Endpoint,
  { db, params, body, company }: Naming
) {
  const call = `${method} ${path}`;
  const sent: Record<string, unknown> = {
    ...params,
    ...((deletion.test(call) || roleGift.test(call)) && (body as object))
  };
  // An operator says himself for which company he acts, if for any.
  const companyId = access.kind === 'operator' ? (sent.companyId ?? sent.company_id ?? '') : company?.id;
  const ids = Object.entries(sent)
    .filter(([name]) => /(^|_)ids?$|Id$/.test(name) && !isOfCompany(name) && !secretParams.includes(name))
    .flatMap(([, value]) => value as string | string[]);
  if (companyId === undefined || ids.length === 0) return params.year ?? '';
  let sql = namings.get(db);
  if (!sql) namings.set(db, (sql = writeNaming(db)));
  const values = { ids: JSON.stringify(ids.slice(0, mostNamed)), companyId: companyId as string };
  const called = db.all<{ called: string }>(sql, values).map((record) => loggedText(record.called));
  return [...called.filter(Boolean), ...(ids.length > mostNamed ? [`+${ids.length - mostNamed}`] : [])].join(
    '; '
  );
}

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
      const told = [numbers.find(has), names.find(has)].filter((name) => name !== undefined);
      if (!has('id') || told.length === 0) return [];
      // Of several records a call may leave out the ones that aren't the company's, so their names must not be told.
      // The plus keeps the database from reading all that the company has: the id alone leads to the record.
      const isOwn = has('company_id')
        ? 'AND +company_id = :companyId'
        : has('workspace_id')
          ? 'AND +workspace_id IN (SELECT id FROM drive_workspaces WHERE company_id = :companyId)'
          : '';
      return `SELECT concat_ws(', ', ${told.map((name) => `nullif(${name}, '')`).join()}) AS called FROM ${table}
        WHERE id IN (SELECT value FROM json_each(:ids)) ${isOwn}`;
    })
    .join(' UNION ALL ');
}
