import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Day, Id, nullable, OperationId, PageNumber, seen } from './shapes.ts';

const mayArchive = company.archive('archive-document');
const Year = Type.Integer({ minimum: 1900, maximum: 2200 });
const Text = Type.String({ maxLength: 2000 });
const DayOrNone = Type.Union([Day, Type.Literal('')]);

const entryFields = {
  /** In the year of its book. */
  datum_prijema: DayOrNone,
  klasifikaciona_oznaka: Text,
  sadrzaj: Type.String({ pattern: '\\S', maxLength: 2000 }),
  posiljalac_naziv: Text,
  posiljalac_pib: Text,
  primalac_naziv: Text,
  primalac_pib: Text,
  /** A deadline comes of it, until the day on which the matter is resolved. */
  rok_izvrsenja: DayOrNone,
  izvrsilac: Text,
  datum_razresenja: DayOrNone,
  napomena: Text,
  /** A file of the drive that it is about. */
  drive_node_id: nullable(Id)
};

/** A document that the company has received or sent. */
export const DelovodnikEntry = Type.Object({
  id: Id,
  /** Never given to another entry of the year, not even when this one is deleted. */
  redni_broj: Type.Integer(),
  year: Year,
  ...entryFields,
  document_id: nullable(Id),
  invoice_id: nullable(Id),
  receipt_id: nullable(Id),
  document_file_type: Type.String(),
  version: Type.Integer()
});
export type DelovodnikEntry = Static<typeof DelovodnikEntry>;

export const listRegistryYears = endpoint('GET', '/company/:companyId/delovodnik/years', {
  access: mayArchive,
  /** The newest first. */
  answer: Type.Array(Type.Object({ year: Year, entry_count: Type.Integer(), open_count: Type.Integer() }))
});

/** Whoever wants a whole year asks piece by piece, so that others are served in between. */
export const mostRegistryEntries = 2500;
export const registryColumns = [
  'redni_broj',
  'sadrzaj',
  'party',
  'datum_prijema',
  'izvrsilac',
  'rok_izvrsenja'
] as const;

const choice = {
  /** 1 also shows invoices of the exchange and fiscal receipts where the company hides them. */
  show_hidden: Type.Optional(Type.Integer({ minimum: 0, maximum: 1 })),
  search: Type.Optional(Type.String({ maxLength: 200 }))
};

/** By their numbers, the lowest first, unless another order is asked for. */
export const listRegistryEntries = endpoint('GET', '/company/:companyId/delovodnik/year/:year', {
  access: mayArchive,
  query: Type.Object({
    ...choice,
    page: Type.Optional(PageNumber),
    per_page: Type.Optional(Type.Integer({ minimum: 1, maximum: mostRegistryEntries })),
    sort: Type.Optional(Type.Enum([...registryColumns])),
    direction: Type.Optional(Type.Enum(['asc', 'desc']))
  }),
  answer: Type.Array(DelovodnikEntry)
});

export const getRegistrySummary = endpoint('GET', '/company/:companyId/delovodnik/year/:year/summary', {
  access: mayArchive,
  query: Type.Object(choice),
  answer: Type.Object({
    /** Entries that the same search lists. */
    found: Type.Integer(),
    /** The others are of the whole year. */
    total: Type.Integer(),
    hideable: Type.Integer(),
    /** With a day by which they must be handled, and not resolved. */
    open: Type.Integer(),
    overdue: Type.Integer(),
    hide_sef_fiscal: Type.Boolean()
  })
});
export type RegistrySummary = Static<typeof getRegistrySummary.answer>;

const Settings = Type.Object({ hide_sef_fiscal: Type.Boolean() });
export const getRegistrySettings = endpoint('GET', '/company/:companyId/delovodnik/settings', {
  access: mayArchive,
  answer: Settings
});
export const saveRegistrySettings = endpoint('POST', '/company/:companyId/delovodnik/settings', {
  access: mayArchive,
  body: Settings,
  answer: Settings
});

/** Refused with ALREADY_REGISTERED where its file has an entry. */
export const addRegistryEntry = endpoint('POST', '/company/:companyId/delovodnik', {
  access: mayArchive,
  body: Type.Object({ ...entryFields, year: Year, operation_id: Type.Optional(OperationId) }),
  answer: DelovodnikEntry
});
export type DelovodnikForm = Omit<Static<typeof addRegistryEntry.body>, 'year' | 'operation_id'>;

export const getRegistryEntry = endpoint('GET', '/company/:companyId/delovodnik/:registryEntryId', {
  access: mayArchive,
  answer: DelovodnikEntry
});
export const editRegistryEntry = endpoint('PUT', '/company/:companyId/delovodnik/:registryEntryId', {
  access: mayArchive,
  body: Type.Object({ ...entryFields, ...seen }),
  answer: DelovodnikEntry
});
export const deleteRegistryEntry = endpoint('DELETE', '/company/:companyId/delovodnik/:registryEntryId', {
  access: mayArchive,
  answer: Nothing
});
