import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Day, Id, Instant, Money, nullable, PageNumber } from './shapes.ts';

const manages = company('integrations-manage');

// ---- The connection

const [hostLength, nameLength] = [253, 128];
const Host = Type.String({ maxLength: hostLength });
const Name = Type.String({ maxLength: nameLength });
const Port = Type.Integer({ minimum: 1, maximum: 65_535 });

/** Who keeps the company's stock, and how that system's database is reached. */
export const InventorySettings = Type.Object({
  /** With "external" the stock follows the other system: nothing here moves it but the synchronisation. */
  mode: Type.Enum(['own', 'external']),
  provider: Type.Enum(['', 'biznisoft_sql']),
  connection_host: Host,
  connection_port: Port,
  connection_user: Name,
  connection_tls: Type.Boolean(),
  external_database: Name,
  catalog_url: Type.String(),
  /** Whether a password is stored. It never comes back. */
  has_credential: Type.Boolean(),
  version: Type.Integer()
});
export type InventorySettings = Static<typeof InventorySettings>;

/** Those of a company that keeps its stock here. */
export const ownInventory: InventorySettings = {
  mode: 'own',
  provider: '',
  connection_host: '',
  connection_port: 1433,
  connection_user: '',
  connection_tls: true,
  external_database: '',
  catalog_url: '',
  has_credential: false,
  version: 0
};

export const getInventorySettings = endpoint('GET', '/company/:companyId/inventory/settings', {
  access: company('settings-access', 'integrations-manage'),
  answer: InventorySettings
});

const Filled = (maxLength: number) => Type.String({ maxLength, pattern: '\\S' });

/**
 * Without a password the stored one stays, but for the same server alone, and while it travels as safely: 400
 * PASSWORD_REQUIRED. Nobody else may get to see it by typing the address of a server of his own.
 */
export const saveInventorySettings = endpoint('PUT', '/company/:companyId/inventory/settings', {
  access: manages,
  body: Type.Object({
    mode: Type.Literal('external'),
    provider: Type.Literal('biznisoft_sql'),
    connection_host: Filled(hostLength),
    connection_port: Port,
    connection_user: Filled(nameLength),
    connection_tls: Type.Boolean(),
    external_database: Filled(nameLength),
    biznisoft_password: Type.Optional(Type.String({ minLength: 1, maxLength: 200 })),
    catalog_url: Type.Literal(''),
    /** The one that the user has seen. 409 VERSION_CONFLICT where somebody has saved other settings since. */
    version: Type.Optional(Type.Integer())
  }),
  answer: InventorySettings
});

/** The company keeps its stock here again. Articles, warehouses and stock stay as they are; the password goes. */
export const disconnectBizniSoft = endpoint('DELETE', '/company/:companyId/inventory/settings', {
  access: manages,
  answer: Nothing
});

/** Why nothing came from BizniSoft. */
export const bizniSoftFaults = [
  'CONNECTION_NOT_CONFIGURED',
  'LOCATION_MAPPING_REQUIRED',
  'AUTHENTICATION_FAILED',
  'DATABASE_NOT_FOUND',
  'SCHEMA_NOT_SUPPORTED',
  'CONNECTION_TIMEOUT',
  'CONNECTION_UNAVAILABLE',
  'CATALOG_IMPORT_FAILED',
  'SYNC_FAILED'
] as const;
export type BizniSoftFault = (typeof bizniSoftFaults)[number];

/** Signs in to the database. It is refused, like all that reads there, with 502 and a `BizniSoftFault`. */
export const checkBizniSoft = endpoint('POST', '/company/:companyId/inventory/biznisoft/check', {
  access: manages,
  audit: false,
  answer: Nothing
});

// ---- Places

/** A shop, store or warehouse in BizniSoft, and the warehouse here that takes its stock. */
export const BizniSoftLocation = Type.Object({
  external_id: Type.String(),
  name: Type.String(),
  warehouse_id: nullable(Id)
});
export type BizniSoftLocation = Static<typeof BizniSoftLocation>;

export const getBizniSoftStatus = endpoint('GET', '/company/:companyId/inventory/biznisoft/status', {
  access: manages,
  answer: Type.Object({
    locations: Type.Array(BizniSoftLocation),
    /** When articles and stock last came; null where they never have. */
    catalog_imported_at: nullable(Instant),
    stock_synced_at: nullable(Instant)
  })
});
export type BizniSoftStatus = Static<typeof getBizniSoftStatus.answer>;

/** With `create_warehouses` each place whose code is new here gets a warehouse. One whose code is taken waits for a person. */
export const importBizniSoftLocations = endpoint(
  'POST',
  '/company/:companyId/inventory/biznisoft/locations/import',
  {
    access: manages,
    isRepeatable: true,
    body: Type.Object({ create_warehouses: Type.Boolean() }),
    answer: Type.Object({ items: Type.Array(BizniSoftLocation) })
  }
);

/** Several places may lie in one warehouse, which then holds the stock of all of them. */
export const mapBizniSoftLocation = endpoint(
  'PUT',
  '/company/:companyId/inventory/biznisoft/locations/:locationCode/map',
  { access: manages, body: Type.Object({ warehouse_id: Id }), answer: Nothing }
);

// ---- Runs

export const BizniSoftRun = Type.Object({
  id: Id,
  operation: Type.Enum(['catalog_import', 'inventory_sync']),
  status: Type.Enum(['queued', 'running', 'completed', 'failed']),
  /** How many records are written of how many; 0 of 0 while it reads. */
  done: Type.Integer(),
  total: Type.Integer(),
  created_at: Instant,
  started_at: nullable(Instant),
  finished_at: nullable(Instant),
  error_code: nullable(Type.Enum([...bizniSoftFaults]))
});
export type BizniSoftRun = Static<typeof BizniSoftRun>;

/** The newest first; those that ended long ago are left out. */
export const listBizniSoftRuns = endpoint('GET', '/company/:companyId/inventory/biznisoft/runs', {
  access: manages,
  answer: Type.Object({ runs: Type.Array(BizniSoftRun) })
});

/** One of the same kind that hasn't ended is answered in place of another. */
const started = {
  access: manages,
  answer: Type.Object({ run: BizniSoftRun, already_running: Type.Boolean() })
} as const;
export const syncInventory = endpoint('POST', '/company/:companyId/inventory/sync', {
  ...started,
  isRepeatable: true
});
export const importBizniSoftCatalog = endpoint(
  'POST',
  '/company/:companyId/inventory/biznisoft/catalog/import',
  { ...started, isRepeatable: true }
);

// ---- Bank statements and turnover

const period = { from: Type.Optional(Day), to: Type.Optional(Day) };

const statement = {
  id: Id,
  date: Day,
  number: Type.String(),
  account: Type.String(),
  credit: Money,
  debit: Money,
  closing_balance: Money,
  status: Type.Enum(['posted', 'open'])
};
export const BankStatement = Type.Object(statement);
export type BankStatement = Static<typeof BankStatement>;

/** The newest first. */
export const listBankStatements = endpoint('GET', '/company/:companyId/inventory/biznisoft/bank-statements', {
  access: manages,
  query: Type.Object({ ...period, account: Type.Optional(Name), page: Type.Optional(PageNumber) }),
  answer: Type.Object({
    items: Type.Array(BankStatement),
    total: Type.Integer(),
    per_page: Type.Integer(),
    /** All that the company has in BizniSoft, whatever the filter says. */
    accounts: Type.Array(Type.String())
  })
});
export type StatementsPage = Static<typeof listBankStatements.answer>;

export const getBankStatement = endpoint(
  'GET',
  '/company/:companyId/inventory/biznisoft/bank-statements/:statementId',
  {
    access: manages,
    answer: Type.Object({
      ...statement,
      opening_balance: Money,
      lines: Type.Array(
        Type.Object({
          partner: Type.String(),
          purpose: Type.String(),
          /** Of the payment system, such as 221 for goods. */
          payment_code: Type.String(),
          reference: Type.String(),
          credit: Money,
          debit: Money
        })
      )
    })
  }
);
export type BankStatementDetail = Static<typeof getBankStatement.answer>;

/** What each place has sold in the period. */
export const getBizniSoftTurnover = endpoint('GET', '/company/:companyId/inventory/biznisoft/turnover', {
  access: manages,
  query: Type.Object(period),
  answer: Type.Object({
    /** Of years that were closed long ago only the totals are left: then all rows lack their tax. */
    has_tax: Type.Boolean(),
    items: Type.Array(
      Type.Object({
        location: Type.String(),
        name: Type.String(),
        bill_count: Type.Integer(),
        net_amount: nullable(Money),
        tax_amount: nullable(Money),
        total_amount: Money,
        returned_amount: Money
      })
    )
  })
});
export type BizniSoftTurnover = Static<typeof getBizniSoftTurnover.answer>;

// ---- Documents

/**
 * A document of an export, with its PDF in the part "file". It waits in the archive until somebody has confirmed its
 * type; one that is there already isn't archived again.
 */
export const archiveBizniSoftDocument = endpoint('POST', '/archive/documents/biznisoft', {
  access: company.archive('archive-document'),
  files: 'large',
  body: Type.Object({ name: Type.String({ pattern: '\\S', maxLength: 255 }), date: Day }),
  answer: Type.Object({ is_new: Type.Boolean() })
});
