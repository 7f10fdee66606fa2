import Type, { type Static } from 'typebox';
import { company, endpoint } from './endpoint.ts';
import { Day, Money } from './shapes.ts';

/** What received invoices and fiscal receipts of one currency come to; amounts of different ones have no sum. */
export const CurrencySpending = Type.Object({
  currency: Type.String(),
  total: Money,
  /** How many documents that is. */
  count: Type.Integer(),
  /** How many sellers there are; the list names those with the most. */
  vendor_count: Type.Integer(),
  vendor_breakdown: Type.Array(Type.Object({ vendor_name: Type.String(), amount: Money })),
  /** Without a category where nothing tells it. */
  category_breakdown: Type.Array(Type.Object({ category: Type.String(), amount: Money })),
  /** Only months in which something was bought, as "2026-05". */
  months: Type.Array(Type.Object({ month: Type.String(), amount: Money }))
});
export type CurrencySpending = Static<typeof CurrencySpending>;

export const getSpending = endpoint('GET', '/company/:companyId/spending', {
  access: company.invoices(),
  query: Type.Object({
    date_from: Day,
    /** The first day after the period. */
    date_to: Day
  }),
  /** The currency of most documents comes first. */
  answer: Type.Array(CurrencySpending)
});
