/**
 * An exact decimal number: `units` steps of which 10 to the power of `scale` make one whole.
 * Amounts are computed with it and rounded once, at the end; a binary fraction would lose cents on the way.
 */
export type Exact = { readonly units: bigint; readonly scale: number };

/** How an amount may arrive: typed into a field, stored as text, or already computed. */
export type Amount = string | number | null | undefined | Exact;

export const zero: Exact = { units: 0n, scale: 0 };

/**
 * Reads a number as people type it: "1.234,56" and "1,234.56" are the same, "12 kom" is 12.
 * Answers nothing for what doesn't begin with a number.
 */
export function readExact(value: Amount): Exact | undefined {
  if (typeof value === 'object' && value) return value;
  const [, sign, whole = '', fraction = '', exponent = '0'] =
    /^([+-]?)(\d*)(?:\.(\d*))?(?:e([+-]?\d{1,3})(?!\d))?/i.exec(
      withDecimalPoint(String(value ?? '').trim())
    ) ?? [];
  if (!whole && !fraction) return;
  const digits = BigInt(whole + fraction);
  const scale = fraction.length - Number(exponent);
  return {
    units: (sign === '-' ? -digits : digits) * 10n ** BigInt(Math.max(0, -scale)),
    scale: Math.max(0, scale)
  };
}

/** Like readExact, with 0 for what isn't a number. */
export const exact = (value: Amount): Exact => readExact(value) ?? zero;

function withDecimalPoint(text: string) {
  if (!text.includes(',')) return text;
  return text.lastIndexOf(',') > text.lastIndexOf('.')
    ? text.replaceAll('.', '').replace(',', '.')
    : text.replaceAll(',', '');
}

const unitsAt = ({ units, scale }: Exact, wanted: number) => units * 10n ** BigInt(wanted - scale);

export function plus(...amounts: Exact[]): Exact {
  const scale = Math.max(0, ...amounts.map((amount) => amount.scale));
  return { units: amounts.reduce((sum, amount) => sum + unitsAt(amount, scale), 0n), scale };
}

export const minus = (from: Exact, amount: Exact) => plus(from, { ...amount, units: -amount.units });

export const times = (a: Exact, b: Exact): Exact => ({ units: a.units * b.units, scale: a.scale + b.scale });

export const percentOf = (amount: Exact, percent: Exact): Exact => {
  const product = times(amount, percent);
  return { units: product.units, scale: product.scale + 2 };
};

export const isAbove = (a: Exact, b: Exact = zero) => minus(a, b).units > 0n;
export const smaller = (a: Exact, b: Exact) => (isAbove(a, b) ? b : a);
export const larger = (a: Exact, b: Exact) => (isAbove(a, b) ? a : b);

/** The amount in cents, halves away from zero: the one place where money is rounded. */
function roundedCents({ units, scale }: Exact) {
  if (scale <= 2) return units * 10n ** BigInt(2 - scale);
  return divideRounded(units, 10n ** BigInt(scale - 2));
}

function divideRounded(dividend: bigint, divisor: bigint) {
  const half = dividend < 0n ? -divisor / 2n : divisor / 2n;
  return (dividend + half) / divisor;
}

/** For storing: a whole number of cents. */
export const toCents = (amount: Amount) => Number(roundedCents(exact(amount)));
export const fromCents = (cents: number): Exact => ({ units: BigInt(cents), scale: 2 });

/** For records and screens: the amount with two decimals as a number. */
export const rounded = (amount: Amount) => toCents(amount) / 100;
export const sumOf = (amounts: readonly Amount[]) => rounded(plus(...amounts.map(exact)));

/** Whether an invoice can come to this: of higher amounts, the sum over many would no longer be exact. */
export const isPayable = (amount: number) => Math.abs(amount) < 10 ** 12;

/** A rate or quantity as a plain number. */
export const toNumber = ({ units, scale }: Exact) => Number(units) / 10 ** scale;

/** For records that travel: "1248.30". */
export function moneyText(amount: Amount) {
  const cents = roundedCents(exact(amount));
  const digits = String(cents < 0n ? -cents : cents).padStart(3, '0');
  return `${cents < 0n ? '-' : ''}${digits.slice(0, -2)}.${digits.slice(-2)}`;
}

/** What of an amount that includes tax is the part without it, rounded to cents. */
export function withoutTax(gross: Amount, rate: Amount): Exact {
  const { units, scale } = exact(rate);
  const whole = 10n ** BigInt(scale);
  return {
    units: divideRounded(roundedCents(exact(gross)) * 100n * whole, 100n * whole + units),
    scale: 2
  };
}
