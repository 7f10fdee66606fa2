/*
 * Answers requests about companies: listing them, creating, disabling and ending them, changing
 * region and modules, and tying them to the accountant firms that keep their books. A company id
 * goes through findAdminCompany first and a firm id through findFirm, so an unknown or ended one
 * is refused before anything is written. Handlers that change an existing company then call
 * actedFor and write after it, while creation can call it only once the new id exists. A tie to a
 * firm is a row in accountant_clients, and it is open as long as its ended_at is null.
 */
import {
  addAccountantFirm,
  assignAccountant,
  changeCompanyRegion,
  createAdminCompany,
  deleteAdminCompany,
  getAdminCompany,
  listAccountantClients,
  listAccountants,
  listAdminCompanies,
  listCompanyModules,
  listRegions,
  removeCompanyAccountant,
  switchCompanyModule,
  toggleCompanyDisabled,
  type AdminAccountant,
  type AdminCompany,
  type AdminCompanyRow
} from '#contract/admin-companies.ts';
import { moduleNames, type Modules } from '#contract/company.ts';
import type { OperatorDeed } from '#domain/audit-deed.ts';
import { accountantOf, endAccountant, setAccountant } from '../../accountant/clients.ts';
import { addCompany, readNewCompany } from '../../company/creation.ts';
import { Conditions, folded } from '../../core/conditions.ts';
import type { Database } from '../../core/database.ts';
import { endCompany } from '../../core/ending.ts';
import { handle } from '../../core/handle.ts';
import { notFound, Refusal } from '../../core/refusal.ts';
import { rowsWithWords } from '../../core/word-index.ts';
import { isExchangeInOrder } from '../operations/overview.ts';
import { bytesIn } from '../../workspace/storage.ts';
import { companyText } from './tables.ts';

// ---- The list

handle(listAdminCompanies, ({ db, query }) => {
  const {
    page = 1,
    per_page: limit = 25,
    order_by: order = 'last_active_at',
    is_descending: isDescending = true
  } = query;
  // The same conditions serve the page and the total below, so both speak of the same companies.
  // The state filter counts only when a state was asked for: 'disabled' picks the disabled
  // companies, another value the enabled ones.
  const wanted = new Conditions()
    .add('c.ended_at IS NULL')
    .add(
      query.state === 'disabled' ? 'c.disabled_at IS NOT NULL' : 'c.disabled_at IS NULL',
      Boolean(query.state)
    )
    .add('c.rowid IN (SELECT value FROM json_each(?))', rowsWithWords(db, 'companies', query.search))
    .addWords(query.search, `instr(${companyText.textOf('c')}, ?) > 0`);
  // Text is sorted by its folded form, dates and counts as they are. The company id comes last in
  // the order, so equal values keep a fixed place and no company shows on two pages.
  const isText = ['name', 'pib', 'city', 'accountant_name'].includes(order);
  // Page 3 with 25 a page skips 50 rows. SQLite gives a comparison as 0 or 1, hence disabled is a
  // number here and becomes a boolean in the answer. Without an open tie the accountant's name is
  // an empty string.
  const rows = db.all<Omit<AdminCompanyRow, 'disabled'> & { disabled: number }>(
    `SELECT c.id, c.name, c.pib, c.city, c.region, c.type, c.disabled_at IS NOT NULL AS disabled,
       c.last_active_at, c.created_at,
       (SELECT count(*) FROM members WHERE company_id = c.id) AS user_count,
       coalesce((SELECT firms.name FROM accountant_clients a JOIN companies firms ON firms.id = accountant_id
                 WHERE client_id = c.id AND a.ended_at IS NULL), '') AS accountant_name
     FROM companies c WHERE ${wanted.sql} ORDER BY ${isText ? folded(order) : order} ${isDescending ? 'DESC' : ''}, c.id
     LIMIT :limit OFFSET :skipped`,
    { ...wanted.values, limit, skipped: (page - 1) * limit }
  );
  return {
    items: rows.map((row) => ({ ...row, disabled: Boolean(row.disabled) })),
    total: db.one<{ total: number }>(
      `SELECT count(*) AS total FROM companies c WHERE ${wanted.sql}`,
      wanted.values
    )!.total
  };
});

handle(createAdminCompany, ({ db, user, body, now, actedFor }) => {
  // Whoever sets a company up knows little of it; its people complete that.
  const facts = readNewCompany(
    db,
    { ...body, mb: '', phone: '', address: '', zip: '' },
    { isComplete: false }
  );
  // An unknown firm has to be refused here, before addCompany has written anything.
  const firm = body.knjigovodja_id ? findFirm(db, body.knjigovodja_id) : undefined;
  const id = addCompany(db, facts, now);
  if (firm) setAccountant(db, { clientId: id, firmId: firm.id }, now);
  actedFor(user.id, id);
  return { id };
});

// ---- One company

type Row = Omit<AdminCompany, 'disabled' | 'knjigovodja_id'> & {
  /**
   * Null while the company is enabled, otherwise the time it was disabled.
   */
  disabled_at: string | null;
  /**
   * Null when no firm has an open tie to the company.
   */
  accountant_id: string | null;
  /**
   * JSON text of an object from module name to on or off; modulesOf reads it.
   */
  modules: string;
};

/**
 * Refuses unknown and ended companies alike, but finds disabled ones, or nobody could enable them
 * again.
 */
export function findAdminCompany(db: Database, id: string) {
  // The check for an open tie belongs in the join: in WHERE it would lose a company whose only tie
  // has ended.
  const row = db.one<Row>(
    `SELECT c.id, c.name, c.pib, c.mb, c.address, c.city, c.zip, c.country, c.phone, c.email, c.type, c.region,
       c.created_at, c.last_active_at, c.disabled_at, c.modules, accountant_id FROM companies c
     LEFT JOIN accountant_clients a ON client_id = c.id AND a.ended_at IS NULL
     WHERE c.id = :id AND c.ended_at IS NULL`,
    { id }
  );
  if (!row) throw notFound('This company');
  return row;
}

const firms = (db: Database) =>
  db.all<AdminAccountant>(
    `SELECT id, name, pib FROM companies WHERE type = 'accountant' AND ended_at IS NULL ORDER BY ${folded('name')}`
  );

handle(getAdminCompany, ({ db, params }) => {
  // The raw module text is taken out here so that the rest can go into the answer as it is.
  const {
    disabled_at: disabledAt,
    accountant_id: accountantId,
    modules: _modules,
    ...company
  } = findAdminCompany(db, params.companyId);
  // The table name becomes part of the SQL, so pass only fixed names, as the two calls below do.
  const count = (sql: string) =>
    db.one<{ count: number }>(`SELECT count(*) AS count FROM ${sql} WHERE company_id = :id`, {
      id: company.id
    })!.count;
  // Without an accountant knjigovodja_id is left out altogether, as spreading null adds nothing. A
  // company that never finished an export gets null for last_export_at, because max over no rows
  // is null.
  return {
    company: {
      ...company,
      disabled: disabledAt !== null,
      ...(accountantId && { knjigovodja_id: accountantId })
    },
    knjigovodje: firms(db),
    last_export_at: db.one<{ at: string | null }>(
      'SELECT max(created_at) AS at FROM data_exports WHERE company_id = :id AND total_files IS NOT NULL',
      { id: company.id }
    )!.at,
    usage: {
      users: count('members'),
      invoices: count('invoices'),
      files: db.one<{ files: number }>(
        'SELECT coalesce(sum(files), 0) AS files FROM drive_workspaces WHERE company_id = :id',
        { id: company.id }
      )!.files,
      drive_bytes: bytesIn('drive', db, company.id),
      email_bytes: bytesIn('mail', db, company.id),
      sef_in_order: isExchangeInOrder(db, company.id)
    }
  };
});

handle(toggleCompanyDisabled, ({ db, user, params, now, actedFor }) => {
  const { id, disabled_at: disabledAt } = findAdminCompany(db, params.companyId);
  // The deed names the state to come: a company with a disabled_at is about to be enabled.
  actedFor(user.id, id, (disabledAt ? 'companyEnabled' : 'companyDisabled') satisfies OperatorDeed);
  db.update('companies', id, { disabled_at: disabledAt ? null : now });
  // The state after the change, worked out from the row read before it: null before means true
  // now.
  return { disabled: !disabledAt };
});

handle(deleteAdminCompany, ({ db, user, params, now, actedFor }) => {
  const { id } = findAdminCompany(db, params.companyId);
  actedFor(user.id, id);
  endCompany(db, id, now);
});

const regions = [
  { code: 'rs', name: 'Srbija' },
  { code: 'eu', name: 'Evropska unija' }
] as const;

handle(listRegions, () => ({ items: [...regions] }));

handle(changeCompanyRegion, ({ db, user, params, body, actedFor }) => {
  const { id } = findAdminCompany(db, params.companyId);
  // Whatever is not 'eu' goes down as regionRs, so a third region needs a deed of its own here.
  actedFor(user.id, id, (body.region === 'eu' ? 'regionEu' : 'regionRs') satisfies OperatorDeed);
  db.update('companies', id, { region: body.region });
});

const modulesOf = ({ modules }: Row) => JSON.parse(modules) as Modules;

handle(listCompanyModules, ({ db, params }) => {
  const modules = modulesOf(findAdminCompany(db, params.companyId));
  // Goes by the known names, not by the stored keys: a module missing from the JSON shows as off.
  return { items: moduleNames.map((key) => ({ key, enabled: modules[key] === true })) };
});

handle(switchCompanyModule, ({ db, user, params, body, actedFor }) => {
  const row = findAdminCompany(db, params.companyId);
  actedFor(user.id, row.id, `${body.module}${body.enabled ? 'On' : 'Off'}` satisfies OperatorDeed);
  // The whole object is written back, so the other modules must be spread in first to keep their
  // values.
  db.update('companies', row.id, {
    modules: JSON.stringify({ ...modulesOf(row), [body.module]: body.enabled })
  });
});

// ---- Accountants

function findFirm(db: Database, id: string) {
  // Looks in the same list that operators choose from, so a company of another type is refused
  // too.
  const firm = firms(db).find((one) => one.id === id);
  if (!firm) throw notFound('This accountant');
  return firm;
}

handle(listAccountants, ({ db }) => ({
  items: firms(db).map((firm) => ({
    ...firm,
    client_count: db.one<{ count: number }>(
      'SELECT count(*) AS count FROM accountant_clients WHERE accountant_id = :id AND ended_at IS NULL',
      { id: firm.id }
    )!.count
  }))
}));

handle(addAccountantFirm, ({ db, user, body, actedFor }) => {
  const company = findAdminCompany(db, body.company_id);
  // A firm must not be a client itself; assignAccountant refuses the same thing from the other
  // side.
  if (company.accountant_id)
    throw new Refusal(409, 'HAS_ACCOUNTANT', 'A company whose books others keep is no accountant');
  actedFor(user.id, company.id);
  db.update('companies', company.id, { type: 'accountant' });
});

// An unknown firm is refused by findFirm instead of getting an empty list.
handle(listAccountantClients, ({ db, params }) => ({
  items: db.all<AdminAccountant & { since: string }>(
    `SELECT c.id, c.name, c.pib, since FROM accountant_clients a JOIN companies c ON c.id = client_id
     WHERE accountant_id = :id AND a.ended_at IS NULL ORDER BY ${folded('c.name')}`,
    { id: findFirm(db, params.accountantId).id }
  )
}));

handle(assignAccountant, ({ db, user, params, body, now, actedFor }) => {
  const firm = findFirm(db, params.accountantId);
  const client = findAdminCompany(db, body.company_id);
  if (client.id === firm.id || client.type === 'accountant')
    throw new Refusal(409, 'IS_ACCOUNTANT', 'An accountant firm keeps its own books');
  actedFor(user.id, client.id);
  setAccountant(db, { clientId: client.id, firmId: firm.id }, now);
});

handle(removeCompanyAccountant, ({ db, user, params, now, actedFor }) => {
  const { id } = findAdminCompany(db, params.companyId);
  // The firm's name has to be read before endAccountant closes the tie. Without a firm it is
  // undefined.
  actedFor(user.id, id, accountantOf(db, id)?.name);
  endAccountant(db, id, now);
});
