import { dayLength } from '../core/days.ts';

/** Middle rates in dinars around which this service's sample rates move. A real source takes their place. */
const middle: Record<string, number> = {
  RSD: 1,
  EUR: 117.1854,
  USD: 107.4312,
  CHF: 123.8067,
  GBP: 139.5128,
  AUD: 70.2245,
  CAD: 78.1509,
  RUB: 1.2216,
  BAM: 59.9159,
  MKD: 1.9047,
  BGN: 59.9159,
  RON: 23.5417,
  HUF: 0.2934
};

/** The rate that holds on a day: banks publish none on Saturdays and Sundays. */
export function rateOn(currency: string, wanted: string) {
  // While somebody is still typing the year.
  if (wanted < '1900') return { currency, date: wanted, rate: null };
  const day = new Date(wanted);
  const restDays = [2, 0, 0, 0, 0, 0, 1][day.getUTCDay()] ?? 0;
  const date = new Date(day.getTime() - restDays * dayLength);
  const base = middle[currency];
  // The dinar hardly moves against the euro; the others swing by a few percent over the year.
  const swing = currency === 'RSD' ? 0 : currency === 'EUR' ? 0.0004 : 0.03;
  const rate = base && base * (1 + swing * Math.sin(date.getTime() / dayLength / 58));
  return { currency, date: date.toISOString().slice(0, 10), rate: rate ? rate.toFixed(4) : null };
}
