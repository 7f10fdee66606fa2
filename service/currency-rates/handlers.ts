import { getCurrencyRate } from '#contract/currency-rates.ts';
import { dayOf } from '../core/days.ts';
import { handle } from '../core/handle.ts';
import { rateOn } from './rates.ts';

handle(getCurrencyRate, ({ params, query, now }) =>
  rateOn(params.currency.toUpperCase(), query.date ?? dayOf(now))
);
