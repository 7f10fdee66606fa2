import Type, { type Static } from 'typebox';
import { anyone, Bytes, endpoint } from './endpoint.ts';

/*
 * Two registers of the state, which the page asks itself. These addresses are the local service's look-alikes;
 * a deployment names the real ones when its page is built.
 */

const Text = Type.Optional(Type.String({ maxLength: 200 }));

/** The search form of the company register; answers a page of results. */
export const searchCompanyRegister = endpoint('GET', '/public-registers/companies', {
  access: anyone,
  query: Type.Object({
    CompanyNationalCode: Text,
    CompanyTaxCode: Text,
    CompanyName: Text,
    City: Text,
    'Pagging.CurrentPage': Type.Optional(Type.Integer({ minimum: 1 })),
    'Pagging.PageSize': Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
  }),
  answer: Bytes
});

/** A company's own page, by its registration number. */
export const openRegisteredCompany = endpoint('GET', '/public-registers/companies/:mb', {
  access: anyone,
  answer: Bytes
});

/** A user of public funds, as the register writes it: "aktivnost" begins with 0 for those at work. */
export const PublicFundsRow = Type.Object({
  jbbk: Type.String(),
  naziv: Type.String(),
  mb: Type.String(),
  pib: Type.String(),
  mesto: Type.String(),
  adresa: Type.String(),
  aktivnost: Type.String(),
  tip: Type.String(),
  email: Type.String()
});
export type PublicFundsRow = Static<typeof PublicFundsRow>;

export const searchPublicFunds = endpoint('GET', '/public-registers/public-funds', {
  access: anyone,
  query: Type.Object({ pib: Type.String({ maxLength: 20 }) }),
  answer: Type.Object({ rows: Type.Array(PublicFundsRow), total: Type.Integer() })
});
