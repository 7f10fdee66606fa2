import Type, { type Static } from 'typebox';
import { retentionKinds } from '#domain/retention.ts';
import { company, endpoint, signedIn } from './endpoint.ts';
import { Id, Instant, Name, nullable, OperationId, RegionName } from './shapes.ts';

export const CompanyData = Type.Object({
  id: Id,
  name: Type.String(),
  pib: Type.String(),
  mb: Type.String(),
  jbkjs: Type.String(),
  address: Type.String(),
  city: Type.String(),
  zip: Type.String(),
  country: Type.String(),
  phone: Type.String(),
  email: Type.String(),
  owner_name: Type.String(),
  owner_last_name: Type.String(),
  region: RegionName,
  default_currency: Type.String(),
  invoice_style: nullable(Type.Record(Type.String(), Type.Unknown())),
  version: Type.Integer()
});
export type CompanyData = Static<typeof CompanyData>;

export const getCompanyData = endpoint('GET', '/company/:companyId/data', {
  access: company.frame(),
  answer: CompanyData
});

/** The same record under its shorter address. */
export const getCompany = endpoint('GET', '/company/:companyId', {
  access: company.frame(),
  answer: CompanyData
});

const ShortText = Name({ maxLength: 200 });

/** A bank account as a public register lists it. */
export const RegistryBankAccount = Type.Object({
  account: ShortText,
  iban: ShortText,
  swift: ShortText,
  bank: ShortText,
  currency: Type.String({ pattern: '^[A-Z]{3}$' }),
  source_provider: ShortText
});
export type RegistryBankAccount = Static<typeof RegistryBankAccount>;

/** Empty texts pass here: the service refuses each missing field with a code of its own. */
export const NewCompany = Type.Object({
  name: ShortText,
  pib: ShortText,
  mb: ShortText,
  address: ShortText,
  city: ShortText,
  zip: ShortText,
  phone: ShortText,
  country: ShortText,
  /** The register that gave these facts, if one did. */
  source_provider: Type.Optional(ShortText),
  bank_accounts: Type.Optional(Type.Array(RegistryBankAccount, { maxItems: 200 })),
  /** True for a company that its creator adds during the account's first steps. */
  initial_onboarding: Type.Optional(Type.Boolean()),
  operation_id: Type.Optional(OperationId)
});
export type NewCompany = Static<typeof NewCompany>;

export const createCompany = endpoint('POST', '/company/mine', {
  access: signedIn,
  body: NewCompany,
  answer: Type.Object({ company: CompanyData })
});

/** A kind of document with the rule that says how long such documents are kept. */
export const DocumentType = Type.Object({
  id: Id,
  name: Type.String(),
  /** The name of its group. */
  label: Type.String(),
  /** In months. 0 for every kind of retention without a period, not only for the permanent one. */
  save_duration: Type.Integer({ minimum: 0 }),
  klasifikaciona_oznaka: Type.String(),
  broj_saglasnosti: Type.String(),
  rok_cuvanja_tip: Type.Enum([...retentionKinds]),
  rok_cuvanja_uslov: Type.String()
});
export type DocumentType = Static<typeof DocumentType>;

export const listDocumentTypes = endpoint('GET', '/document/types/all/:companyId', {
  access: company.archive(),
  answer: Type.Array(DocumentType)
});

/** The parts of the system that a company uses or doesn't. */
export const moduleNames = ['invoicing', 'despatch', 'inventory', 'asset_assurance'] as const;
export type ModuleName = (typeof moduleNames)[number];
/** A module counts as on only where its value is true. */
export type Modules = Partial<Record<ModuleName, boolean>>;

/** The outside systems that a company can be connected to; "sef" is the state's e-invoice exchange. */
export const integrationProviders = ['sef', 'biznisoft', 'peppol', 'sap', 'microsoft_365'] as const;
export type IntegrationProvider = (typeof integrationProviders)[number];

export const IntegrationStatus = Type.Object({
  provider: Type.Enum([...integrationProviders]),
  /**
   * "paused" rests because somebody wants it to. "incomplete" waits for a person to finish its settings, "signed_out"
   * for one who signs in again; "failing" doesn't answer, or refuses, and may work again by itself.
   */
  state: Type.Enum(['working', 'paused', 'incomplete', 'signed_out', 'failing']),
  /** When it last did its work; null where it hasn't yet. */
  last_success_at: nullable(Instant)
});
export type IntegrationStatus = Static<typeof IntegrationStatus>;

export const ModulesSnapshot = Type.Object({
  region: RegionName,
  modules: Type.Partial(Type.Record(Type.Enum([...moduleNames]), Type.Boolean())),
  /** Those that the company is connected to. */
  integrations: Type.Array(IntegrationStatus)
});
export type ModulesSnapshot = Static<typeof ModulesSnapshot>;

export const getModules = endpoint('GET', '/company/:companyId/modules', {
  access: company.frame(),
  answer: ModulesSnapshot
});
