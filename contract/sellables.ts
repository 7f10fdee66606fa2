import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, nullable, OperationId, seen } from './shapes.ts';

const sellableTypes = ['usluga', 'proizvod', 'materijal'] as const;

const fields = {
  name: Type.String({ maxLength: 500, pattern: '\\S' }),
  /** The company's own code. */
  sifra: Type.String({ maxLength: 100 }),
  type: Type.Enum([...sellableTypes]),
  /** A unit code, or free text where the company sells abroad. */
  jm: Type.String({ maxLength: 40 }),
  /** Without VAT. */
  jm_price: Type.Number(),
  currency: Type.String({ pattern: '^[A-Z]{3}$' }),
  tax_category: Type.String({ maxLength: 10 }),
  tax: Type.String({ maxLength: 10 })
};

/** What a company sells: a product, a service or a material. */
export const Sellable = Type.Object({
  id: Id,
  company_id: Id,
  ...fields,
  /** Only for what is kept in stock. */
  stock_quantity: nullable(Type.Number()),
  version: Type.Integer()
});
export type Sellable = Static<typeof Sellable>;

const SellableForm = {
  company_id: Id,
  ...fields,
  jm_price: Type.Number({ minimum: 0, exclusiveMaximum: 10 ** 12 }),
  sifra: Type.Optional(fields.sifra),
  type: Type.Optional(fields.type),
  currency: Type.Optional(Type.Union([fields.currency, Type.Literal('')])),
  tax_category: Type.Optional(fields.tax_category),
  tax: Type.Optional(Type.Union([Type.Number(), fields.tax]))
};

export const listSellables = endpoint('GET', '/company/:companyId/items', {
  access: company.articles(),
  answer: Type.Array(Sellable)
});

export const addSellable = endpoint('POST', '/company/item', {
  access: company.articles(),
  body: Type.Object({ ...SellableForm, operation_id: Type.Optional(OperationId) }),
  answer: Sellable
});

export const changeSellable = endpoint('PUT', '/company/item', {
  access: company.articles(),
  body: Type.Object({ ...SellableForm, ...seen, id: Id }),
  answer: Sellable
});

export const deleteSellable = endpoint('POST', '/company/item/delete', {
  access: company.articles(),
  body: Type.Object({ company_id: Id, item_id: Id }),
  answer: Nothing
});
