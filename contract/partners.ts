import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Name, OperationId, seen } from './shapes.ts';

const Text = Name({ maxLength: 300 });
const OptionalText = Type.Optional(Text);

export const Partner = Type.Object({
  id: Id,
  company_id: Id,
  firm_name: Text,
  client_type: Type.Enum(['legal', 'individual']),
  /** The Serbian PIB, or a VAT id in region "eu". */
  pib: Text,
  mb: Text,
  /** A private person's number; of free form in region "eu". */
  jmbg: Text,
  jbkjs: Text,
  address: Text,
  city: Text,
  zip: Text,
  country: Text,
  phone: Text,
  email: Text,
  contact_person: Text,
  activity_id: Text,
  version: Type.Integer()
});
export type Partner = Static<typeof Partner>;

const PartnerForm = {
  company_id: Id,
  firm_name: Text,
  client_type: Type.Optional(Type.Enum(['legal', 'individual'])),
  pib: OptionalText,
  mb: OptionalText,
  jmbg: OptionalText,
  jbkjs: OptionalText,
  address: OptionalText,
  city: OptionalText,
  zip: OptionalText,
  country: OptionalText,
  phone: OptionalText,
  email: OptionalText,
  contact_person: OptionalText,
  activity_id: OptionalText
};

export const listPartners = endpoint('GET', '/company/:companyId/partners', {
  access: company.partners(),
  answer: Type.Array(Partner)
});

/** The partners that a picker offers: those with every word of the search, whose name begins with it first. */
export const searchPartners = endpoint('GET', '/company/:companyId/partners/search', {
  access: company.partners(),
  query: Type.Object({
    search: Type.Optional(Type.String({ maxLength: 200 })),
    /** In place of a search: the partners with these ids, divided by commas. */
    ids: Type.Optional(Type.String({ maxLength: 4000 })),
    /** Only partners abroad, or only those at home; all of them where it is left out. */
    is_abroad: Type.Optional(Type.Boolean()),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
  }),
  answer: Type.Array(Partner)
});

/** Refuses what `findPartnerFault` of the domain finds, with its word as `fault`. */
export const addPartner = endpoint('POST', '/company/partner', {
  access: company.partners(),
  body: Type.Object({ ...PartnerForm, operation_id: Type.Optional(OperationId) }),
  answer: Partner
});

export const changePartner = endpoint('PUT', '/company/partner', {
  access: company.partners(),
  body: Type.Object({ ...PartnerForm, ...seen, id: Id }),
  answer: Partner
});

/** Invoices keep the data of their buyer. */
export const deletePartner = endpoint('POST', '/company/partner/delete', {
  access: company.partners(),
  body: Type.Object({ company_id: Id, partner_id: Id }),
  answer: Nothing
});
