import Type, { type Static } from 'typebox';
import { AuditEntry } from './audit.ts';
import { CompanyData } from './company.ts';
import { anyone, Bytes, company, endpoint, Nothing } from './endpoint.ts';
import { SyncState } from './home.ts';
import { Name, nullable } from './shapes.ts';
import { WorkspaceSummary } from './workspace.ts';

const Text = Name({ maxLength: 200 });

/** What a company can change of its own record. Its tax number, country and region are what it is known by. */
export const CompanyProfile = Type.Object({
  name: Text,
  mb: Text,
  jbkjs: Text,
  address: Text,
  city: Text,
  zip: Text,
  phone: Text,
  email: Text,
  owner_name: Text,
  owner_last_name: Text,
  default_currency: Text
});
export type CompanyProfile = Static<typeof CompanyProfile>;

/**
 * Refused with COMPANY_NAME_REQUIRED, REGISTRATION_NUMBER_REQUIRED, PHONE_REQUIRED, EMAIL_INVALID or CURRENCY_INVALID
 * and the `field`; with VERSION_CONFLICT where a colleague was quicker.
 */
export const saveCompanySettings = endpoint('POST', '/company/:companyId/settings', {
  access: company.settings('settings-access'),
  body: Type.Object({ ...CompanyProfile.properties, version: Type.Integer() }),
  answer: CompanyData
});

export const logoLimits = {
  types: ['image/png', 'image/jpeg'],
  bytes: 5 * 1024 * 1024,
  /** The longest side of what is uploaded, in pixels. */
  side: 4096
} as const;

/** 404 where the company has none. With `size` no side is longer than that many pixels. */
export const getCompanyLogo = endpoint('GET', '/company/:companyId/logo', {
  access: company.frame(),
  query: Type.Object({
    size: Type.Optional(Type.Integer({ minimum: 16, maximum: 1024 })),
    /** Only makes the address a new one, past any cache. */
    v: Type.Optional(Type.String({ maxLength: 40 }))
  }),
  answer: Bytes
});

/** Small, for other companies: pictures in a page bring no rights along, but only they are told the address. */
export const getSharedLogo = endpoint('GET', '/logos/:logoHash', { access: anyone, answer: Bytes });

/** One picture in the field "file". Refused with LOGO_REQUIRED, _EMPTY, _FORMAT, _SIZE, _DIMENSIONS or _INVALID. */
export const uploadCompanyLogo = endpoint('POST', '/company/logo', {
  access: company.settings('settings-access'),
  files: 1,
  answer: Nothing
});

/** The figures behind the cards of the settings' first page. */
export const SettingsOverview = Type.Object({
  /** Texts of the company's record that are still empty, such as "address". */
  missing_facts: Type.Array(Type.String()),
  has_logo: Type.Boolean(),
  bank_accounts: Type.Object({ count: Type.Integer(), foreign_currency_count: Type.Integer() }),
  people: Type.Object({
    count: Type.Integer(),
    administrator_count: Type.Integer(),
    without_second_factor_count: Type.Integer(),
    invited_count: Type.Integer()
  }),
  storage: WorkspaceSummary.properties.storage,
  /** Its newest synchronisations first; null in regions without an e-invoice exchange. */
  exchange: nullable(Type.Object({ syncs: Type.Array(SyncState) })),
  invoices: Type.Object({ issued_count: Type.Integer(), draft_count: Type.Integer() }),
  /** The newest entries of the audit log; empty for who may not read it. */
  last_changes: Type.Array(AuditEntry)
});
export type SettingsOverview = Static<typeof SettingsOverview>;

export const getSettingsOverview = endpoint('GET', '/company/:companyId/settings/overview', {
  access: company.settings('settings-access'),
  answer: SettingsOverview
});
