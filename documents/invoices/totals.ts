import { currencyIn } from '../reading/amounts.ts';
import { percentagesIn, roleOf, type Amount, type Role } from './amounts.ts';
import { readingAt, type Reading, type Sheet } from './sheet.ts';

export type Totals = { net?: Reading<number>; tax?: Reading<number>; gross?: Reading<number> };

const usualRates = [0, 5, 7, 8, 8.1, 9, 9.5, 10, 13, 14, 17, 18, 19, 20, 21, 22, 23, 24, 25, 27];
/** Long documents repeat amounts; the sums stand at the end. */
const mostCompared = 150;
const mostDiscounts = 20;

const isSame = (one: number, other: number) => Math.abs(one - other) < 0.015;
const toCents = (value: number) => Math.round(value * 100) / 100;

/** Net and tax that add up to a total are believed before any label. */
export function findTotals(sheet: Sheet, amounts: Amount[]): Totals {
  const reduced = findReduced(sheet, amounts);
  const money = amounts.filter(
    (amount) => (amount.isMoney || names(amount, 'gross', 'payable')) && !reduced.includes(amount)
  );
  const sums = findSums(money, sheet.lines.length);
  if (sums) {
    const confidence = Math.min(0.98, 0.7 + sums.score / 40);
    const reading = (amount: Amount) => readingAt(amount, amount.value, confidence);
    const whole = findWhole(money, sums.gross);
    if (whole) return withNet({ tax: reading(sums.tax), gross: reading(whole) });
    return { net: reading(sums.net), tax: reading(sums.tax), gross: reading(sums.gross) };
  }

  const largest = (list: Amount[]) =>
    list.reduce<Amount | undefined>(
      (most, amount) => (amount.value >= (most?.value ?? 0) ? amount : most),
      undefined
    );
  const labelled = (...wanted: Role[]) => {
    const named = money.filter((amount) => names(amount, ...wanted) && amount.value > 0);
    const amount = largest(
      named.some(({ isMoney }) => isMoney) ? named.filter(({ isMoney }) => isMoney) : named
    );
    return amount && readingAt(amount, amount.value, 0.6);
  };
  const last = largest(money);
  const gross = labelled('payable') ?? labelled('gross') ?? (last && readingAt(last, last.value, 0.4));
  const [net, tax] = [labelled('net'), labelled('tax')];
  return withNet({
    gross,
    ...(net && gross && net.value <= gross.value && { net }),
    ...(tax && gross && tax.value < gross.value && { tax })
  });
}

/** With several rates, the sums may be those of one rate: what they lack stands beside them, and a total names both. */
const findWhole = (money: Amount[], part: Amount) =>
  money.find(
    (amount) =>
      names(amount, 'gross', 'payable') &&
      amount.value > part.value &&
      money.some((rest) => rest.line > part.line && isSame(rest.value + part.value, amount.value))
  );

/** Sums from which a discount is taken are no totals, whatever they are called: what remains of them stands behind it. */
function findReduced({ lines }: Sheet, amounts: Amount[]): Amount[] {
  const sums = amounts.filter((amount) => names(amount, 'net', 'gross', 'payable')).slice(-mostCompared);
  const discounts = lines.flatMap(({ cells }, line) => {
    if (!cells.some(({ key }) => roleOf(key) === 'discount')) return [];
    const taken = amounts.filter((amount) => amount.line === line && names(amount, 'discount'));
    const rates = percentagesIn(cells.map(({ text }) => text).join(' '));
    return taken.length + rates.length > 0 ? [{ line, taken, rates }] : [];
  });
  return sums.filter((before) =>
    discounts.slice(-mostDiscounts).some(({ line, taken, rates }) => {
      const remaining = [
        ...taken.map(({ value }) => before.value - Math.abs(value)),
        ...rates.map((rate) => (before.value * (100 - rate)) / 100)
      ].filter((value) => value > 0 && !isSame(value, before.value));
      return (
        before.line <= line &&
        sums.some((after) => after.line >= line && remaining.some((value) => isSame(value, after.value)))
      );
    })
  );
}

const names = ({ role, isNamed }: Amount, ...wanted: Role[]) =>
  isNamed && role !== undefined && wanted.includes(role);

function withNet({ net, tax, gross }: Totals): Totals {
  if (net || !tax || !gross) return { net, tax, gross };
  const confidence = Math.min(tax.confidence, gross.confidence);
  return { net: { value: toCents(gross.value - tax.value), confidence }, tax, gross };
}

/** The three amounts of which two make the third, and which the words and the largest amounts speak for most. */
function findSums(money: Amount[], lineCount: number) {
  const largest = Math.max(...money.map(({ value }) => value));
  const pool = money.filter(({ value }) => value >= 0).slice(-mostCompared);
  const taxes = [...pool.map((amount) => ({ amount, isAdded: false })), ...addedTaxes(pool)];
  let best: { score: number; gross: Amount; tax: Amount; net: Amount } | undefined;
  for (const gross of pool) {
    if (!gross.value) continue;
    for (const { amount: tax, isAdded } of taxes) {
      if (tax === gross || tax.value > gross.value * 0.25 || names(tax, 'discount', 'early')) continue;
      // A zero makes any amount the sum of itself.
      if (tax.value === 0 && !(tax.role === 'tax' && tax.isNamed && gross.isNamed)) continue;
      // Two lines of an invoice may look like a sum and its tax, but hardly to the cent.
      const base = gross.value - tax.value;
      const isUsual = usualRates.some((rate) => Math.abs((base * rate) / 100 - tax.value) < 0.02);
      if (!isUsual && tax.role !== 'tax') continue;
      for (const net of pool) {
        if (net === gross || net === tax || !isSame(net.value + tax.value, gross.value)) continue;
        const score =
          points(gross, 'gross', 'payable') +
          points(tax, 'tax') +
          points(net, 'net') +
          (isUsual ? 1 : 0) +
          (gross.value / largest) * 4 +
          gross.line / lineCount -
          (isAdded ? 0.5 : 0);
        if (!best || score > best.score) best = { score, gross, tax, net };
      }
    }
  }
  return best && best.score >= 5 ? best : undefined;
}

function points({ role, isNamed }: Amount, ...wanted: Role[]) {
  if (!role) return 0;
  if (!wanted.includes(role)) return -1;
  return isNamed ? 3 : 2;
}

/** With several rates, the sum of the taxes may stand nowhere. */
function addedTaxes(pool: Amount[]) {
  const taxes = pool.filter(({ role, value }) => role === 'tax' && value > 0);
  return taxes.flatMap((first, index) =>
    taxes.slice(index + 1).flatMap((second, offset) => {
      if (second.line - first.line > 3) return [];
      const third = taxes[index + offset + 2];
      const groups = third && third.line - second.line <= 2 ? [[second], [second, third]] : [[second]];
      return groups.map((others) => ({
        amount: { ...first, value: toCents(others.reduce((sum, { value }) => sum + value, first.value)) },
        isAdded: true
      }));
    })
  );
}

/** The one beside the total, else the first that is named. */
export function findCurrency({ cells, lines }: Sheet, gross?: Reading<number>): Reading<string> | undefined {
  const place = gross?.place;
  const line =
    place && lines.find((one) => one.page === place.page && Math.abs(one.cells[0]!.y - place.y) < 5);
  const beside = line && currencyIn(line.cells.map(({ text }) => text).join(' '));
  if (beside) return readingAt(place!, beside, 0.95);
  const cell = cells.find(({ text }) => currencyIn(text));
  return cell && readingAt(cell, currencyIn(cell.text)!, 0.8);
}
