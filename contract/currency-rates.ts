import Type from 'typebox';
import { endpoint, signedIn } from './endpoint.ts';
import { Day, Money, nullable } from './shapes.ts';

/** What one unit of a currency was worth in dinars. */
export const getCurrencyRate = endpoint('GET', '/currency-rates/:currency', {
  access: signedIn,
  /** Without a day, today's. */
  query: Type.Object({ date: Type.Optional(Day) }),
  answer: Type.Object({
    currency: Type.String(),
    /** The working day whose rate it is. */
    date: Day,
    /** None for a currency that isn't quoted. */
    rate: nullable(Money)
  })
});
