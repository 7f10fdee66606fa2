import Type, { type Static } from 'typebox';
import { company, endpoint } from './endpoint.ts';
import { Id, nullable } from './shapes.ts';

/** A unit of measure as the e-invoice exchange lists it. */
export const ExchangeUnit = Type.Object({
  Code: Type.String(),
  Symbol: Type.String(),
  NameEng: Type.String(),
  NameSrbLtn: Type.String(),
  IsOnShortList: Type.Boolean()
});
export type ExchangeUnit = Static<typeof ExchangeUnit>;

/** Why a line carries no tax: an article of the tax law, for one tax category. */
export const ExemptionReason = Type.Object({
  Key: Type.String(),
  Category: Type.String(),
  Text: Type.String(),
  ActiveFrom: nullable(Type.String()),
  ActiveTo: nullable(Type.String())
});
export type ExemptionReason = Static<typeof ExemptionReason>;

const ExchangeLists = Type.Object({
  unit_measures: Type.Array(ExchangeUnit),
  /** False where the exchange didn't answer and the service gives the list that it keeps itself. */
  unit_measures_live: Type.Boolean(),
  exemption_reasons: Type.Array(ExemptionReason)
});

export const getExchangeLists = endpoint('GET', '/company/:companyId/sef/lists', {
  access: company.invoices(),
  answer: ExchangeLists
});

/** What the exchange knows of a buyer. `jbkjs` is the number of a public body, `crf_eligible` says that it takes invoices through the central register. */
export const BuyerLookup = Type.Object({
  found: Type.Boolean(),
  lookup_failed: Type.Boolean(),
  error: nullable(Type.String()),
  name: Type.String(),
  mb: Type.String(),
  jbkjs: Type.String(),
  crf_eligible: Type.Boolean()
});
export type BuyerLookup = Static<typeof BuyerLookup>;

export const checkBuyer = endpoint('POST', '/company/sef/check', {
  access: company.invoices(),
  body: Type.Object({
    company_id: Id,
    pib: Type.String({ pattern: '^(\\d{9}|\\d{13})$' }),
    jbkjs: Type.String({ maxLength: 10 })
  }),
  answer: BuyerLookup,
  reads: true,
  audit: false
});

/** The certificates that the company registered by an internal act, to sign with. */
export const listVerifiedCertificates = endpoint('GET', '/company/:companyId/verified-certificates', {
  access: company.archive(),
  answer: Type.Array(Type.Object({ serial_number: Type.String() }))
});
