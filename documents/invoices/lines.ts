import { exact, fromCents, minus, percentOf, toCents, toNumber } from '#domain/money.ts';
import { spreadDiscount } from '#domain/spread-discount.ts';
import { currencyCode } from '../reading/amounts.ts';
import { discountWords, percentagesIn, type Amount } from './amounts.ts';
import { columnWords, findHead, isUnder, type TableHead } from './columns.ts';
import type { Word } from '../reading/lines.ts';
import { linesBelow, plain, type Cell, type Place, type Sheet } from './sheet.ts';
import type { Totals } from './totals.ts';

export type LineReading = {
  name: string;
  quantity: number;
  unit: string;
  price: number;
  /** In percent. */
  discount: number;
  /** The rate, where the line names one. */
  tax?: number;
  total: number;
  confidence: number;
  place?: Place;
};

/**
 * `isChecked`: quantity, price and discount come to the total. `isTaxSure`: the rate stands in its own column, where
 * no other percentage does.
 */
type Row = Omit<LineReading, 'confidence'> & {
  isChecked: boolean;
  isTaxSure: boolean;
  amountCount: number;
};

const sumWords =
  /^(ukup\w*|sum|vsota|sestevek|total\w*|totaal|sub-? ?total\w*|sous-total|\w*summen?|ubertrag|net(?:to?)?|osnov\w*|zbir|skupaj|exclusief|celkem|grand|umsatzsteuer\w*|rekapitulacija|pdv|ddv|vat|ust|mwst|zzgl|tax|porez|amount due|balance due|gesamtbetrag|rechnungsbetrag|imponibile|iva|tva|btw|osszesen|razem)\b/;

/**
 * The rows under the table's head, or those that come to the document's sum where no head is found. `areProof` tells
 * that they make its total certain: each multiplies, they add up to it, and nothing on the paper is higher.
 */
export function findLines(
  sheet: Sheet,
  amounts: Amount[],
  totals: Totals
): { lines: LineReading[]; areProof: boolean } {
  const head = findHead(sheet);
  const rows = readRows(sheet, amounts, totals, head);
  const checked = rows.filter(({ isChecked }) => isChecked);
  const full = rows.filter(({ amountCount }) => amountCount > 1);
  // Remarks between the lines carry numbers, too: what adds up to the document's sum is the lines.
  const whole = findWhole(checked, totals) ?? findWhole(full, totals) ?? findWhole(rows, totals);
  // What is taken off or added below them parts the lines from the document's sum, but they often have one of their own.
  const summed = [full, checked].find((list) => isSummed(list, amounts));
  const likely = whole ?? (head ? (summed ?? (checked.length * 2 >= full.length ? checked : full)) : []);
  const gross = totals.gross?.value ?? 0;
  const sum = sumOf(likely);
  const goods = likely.filter(({ total }) => total >= 0);
  const discounted = whole?.length === goods.length ? undefined : takeDiscountOfAll(sheet, goods, totals);
  const isReduced = sheet.lines.some(
    ({ cells }) => isDeduction(cells) && cells.some(({ text }) => /\d/.test(text))
  );
  const found = discounted ?? likely;
  const areTaxes = areRates(found, totals);
  return {
    lines: found.map(({ isChecked, isTaxSure, amountCount: _count, tax, ...row }) => ({
      ...row,
      tax: isTaxSure || areTaxes ? tax : undefined,
      confidence: whole || discounted ? 0.95 : isChecked ? 0.8 : 0.5
    })),
    areProof:
      gross > 0 &&
      likely.every(({ isChecked }) => isChecked) &&
      Math.abs(sum - gross) < 0.005 &&
      (!isReduced || likely.length > goods.length) &&
      amounts.every(({ isMoney, value }) => !isMoney || value <= gross)
  };
}

const sumOf = (rows: Row[]) => rows.reduce((all, { total }) => all + total, 0);

const isSummed = (rows: Row[], amounts: Amount[]) => {
  const sum = sumOf(rows);
  return rows.length > 1 && amounts.some(({ isMoney, value }) => isMoney && isSame(value, sum));
};

/** Percentages also tell how far a work has come: those are tax rates that come to the tax of the document. */
function areRates(rows: Row[], { tax, gross }: Totals) {
  const sum = sumOf(rows);
  const wanted = tax?.value ?? (gross?.value ?? sum) - sum;
  const taxes = [
    rows.reduce((all, { total, tax: rate = 0 }) => all + (total * rate) / 100, 0),
    rows.reduce((all, { total, tax: rate = 0 }) => all + total - total / (1 + rate / 100), 0)
  ];
  return taxes.some((found) => Math.abs(found - wanted) < 0.02 + rows.length * 0.005);
}

/** A discount on everything may stand below the lines in percent alone: it is the one by which they come to the sum. */
function takeDiscountOfAll({ cells }: Sheet, rows: Row[], { net, gross }: Totals): Row[] | undefined {
  if (!isDeduction(cells)) return;
  const totals = rows.map(({ total }) => toCents(total));
  const sum = fromCents(totals.reduce((all, total) => all + total, 0));
  const rates = cells.flatMap(({ text }) => percentagesIn(text));
  for (const rate of rates.filter((percent) => percent > 0 && percent < 100)) {
    const charged = minus(exact(100), exact(rate));
    const reduced = percentOf(sum, charged);
    const whole = [net, gross].find((total) => total && Math.abs(total.value - toNumber(reduced)) < 0.05);
    if (!whole) continue;
    const remaining = spreadDiscount(totals, toCents(minus(sum, exact(whole.value))), rate);
    return rows.map((row, index) => ({
      ...row,
      // It is taken from what the line's own discount has left.
      discount: toNumber(minus(exact(100), percentOf(minus(exact(100), exact(row.discount)), charged))),
      total: remaining[index]! / 100
    }));
  }
}

/** The most rows, one below the other, that come to the sum without tax or with it. */
function findWhole(rows: Row[], { net, gross }: Totals): Row[] | undefined {
  const sums = rows.reduce((list, { total }) => [...list, list.at(-1)! + total], [0]);
  for (let count = rows.length; count > 0; count--) {
    for (let start = 0; start + count <= rows.length; start++) {
      const sum = sums[start + count]! - sums[start]!;
      const isWhole = [net, gross].some((total) => total && Math.abs(total.value - sum) < 0.05);
      if (isWhole && sum) return rows.slice(start, start + count);
    }
  }
}

function readRows(sheet: Sheet, amounts: Amount[], totals: Totals, head: TableHead | undefined) {
  const { lines } = sheet;
  const byLine = Map.groupBy(amounts, ({ line }) => line);
  const start = (head?.line ?? -1) + 1;
  const end = lineOfTotals(amounts, totals, start);
  const rows: Row[] = [];
  for (let index = start; index < Math.min(end ?? Infinity, lines.length, start + longestTable); index++) {
    const { cells } = lines[index]!;
    const own = [...(byLine.get(index) ?? [])];
    const isSum = own.length > 0 && cells.some(({ key }) => sumWords.test(key.replace(/^[\d.,% ]+/, '')));
    // Sections have sums of their own; where the document's stands above the table, the first one ends it.
    if (isSum && rows.length > 0 && !end) break;
    if (isSum || /^(seite|strana|stran|page|pagina)\b/.test(cells[0]!.key)) continue;
    // A total too wide for its column slips below.
    const next = lines[index + 1]?.cells ?? [];
    if (own.length > 0 && !next.some(({ text }) => /\p{L}/u.test(text))) {
      own.push(...(byLine.get(index + 1) ?? []).filter(({ isMoney }) => isMoney));
    }
    const hasTotal = own.some(({ isMoney }) => isMoney) || (head && own.length > 2);
    const row = hasTotal && readRow(sheet, index, own, head);
    if (row) rows.push(row);
  }
  return rows;
}

const longestTable = 2000;

function lineOfTotals(amounts: Amount[], { net, gross }: Totals, start: number) {
  const isTotal = ({ page, x, y, value, isNamed }: Amount) =>
    [net, gross].some(
      (total) =>
        (isNamed && total?.value === value) ||
        (total?.place?.page === page && total.place.x === x && total.place.y === y)
    );
  const lines = amounts.filter((amount) => amount.line > start && isTotal(amount)).map(({ line }) => line);
  if (lines.length === 0) return;
  // Without a head, sums above the rows can't be told from those below.
  return start > 0 ? Math.min(...lines) : Math.max(...lines);
}

const units =
  /^(kom|kos|kpl|pcs?|ks|ea|stk|stuck|st|kg|g|t|m|m2|m3|m²|m³|km|l|lit|h|cas|sat|ura|ur|std|hours?|usl|pak|sets?|dana?|mes|mj|tage?|nr|pausch|db|szt)\.?$/;

function readRow(sheet: Sheet, index: number, own: Amount[], head: TableHead | undefined): Row | undefined {
  const { lines } = sheet;
  const { page, cells } = lines[index]!;
  const words = cells.flatMap((cell) => cell.words);
  const text = words.map((word) => word.text).join(' ');
  const percentages = percentagesIn(text);
  const taxInColumn = rateInColumn(words, sheet, head);
  const others = taxInColumn?.hasSign
    ? percentages.toSpliced(percentages.lastIndexOf(taxInColumn.rate), 1)
    : percentages;
  // Nor does the number of the row, which the others might multiply with by chance, belong to its amounts.
  const isAside = (amount: Amount) =>
    amount.x === taxInColumn?.x ||
    (amount.x === words[0]!.x && head?.cells.quantity && !isUnder(amount, head.cells.quantity));
  const numbers = readNumbers(
    own.filter((amount) => !isAside(amount)),
    others,
    head
  );
  if (!numbers) return;
  const name = nameIn(cells, own, numbers, head) ?? nameAbove(lines, index) ?? nameBelow(sheet, index, head);
  // "Bruttopreis: 4,00" explains the line above.
  if (!name || (!numbers.isChecked && name.endsWith(':'))) return;

  const { discount, isChecked } = numbers;
  const provenRate = rateByTax(own, numbers);
  const total = isDeduction(cells) ? -Math.abs(numbers.total.value) : numbers.total.value;
  const quantity = numbers.quantity?.value || 1;
  const at = words.findIndex(({ x }) => x === numbers.quantity?.x);
  const unit = at < 0 ? undefined : [words[at + 1], words[at - 1]].find((word) => word && isUnit(word));
  const [first, last] = [words[0]!, words.at(-1)!];
  return {
    name,
    quantity,
    unit: unit?.text ?? '',
    price: numbers.price?.value ?? Math.round((total / quantity) * 10_000) / 10_000,
    discount,
    tax:
      taxInColumn?.rate ?? provenRate ?? others.filter((rate) => rate !== discount || discount === 0).at(-1),
    isTaxSure: taxInColumn?.hasSign ?? provenRate !== undefined,
    total,
    isChecked,
    amountCount: own.length,
    place: { page, x: first.x, y: first.y, w: last.x + last.w - first.x, h: first.h }
  };
}

/** The tax rate where it has a column. There it may lack its sign, and then look like the tax itself. */
function rateInColumn(words: Word[], { lines }: Sheet, head: TableHead | undefined) {
  // The amount of the tax often has a column, too.
  const columns = lines[head?.line ?? -1]?.cells.filter(({ key }) => columnWords.rate.test(key)) ?? [];
  const own = words.filter((word) => columns.some((column) => isUnder(word, column)));
  const signed = own.flatMap((word) =>
    percentagesIn(word.text === '%' ? `${words[words.indexOf(word) - 1]?.text}%` : word.text)
  );
  if (signed.length > 0) return { rate: signed.at(-1)!, hasSign: true };
  // "Cena bez PDV" is none of the tax.
  const alone = columns.filter(
    ({ key }) =>
      !columnWords.quantity.test(key) && !columnWords.price.test(key) && !columnWords.total.test(key)
  );
  const plain = own.find(
    (word) => /^\d{1,2}([.,]\d{1,2})?$/.test(word.text) && alone.some((column) => isUnder(word, column))
  );
  return plain && { rate: Number(plain.text.replace(',', '.')), hasSign: false, x: plain.x };
}

/** Beside a row's total often stand its tax rate and the tax to which that comes, whatever the heads above them say. */
function rateByTax(own: Amount[], { quantity, price, total }: Numbers) {
  const others = own.filter((amount) => ![quantity, price, total].includes(amount) && amount.value > 0);
  const isRate = (rate: Amount) =>
    rate.value <= highestRate &&
    others.some((tax) => tax.isMoney && tax !== rate && isSame((total.value * rate.value) / 100, tax.value));
  return others.find(isRate)?.value;
}
const highestRate = 30;

/** "Popust 5 %   12,50" below the goods lowers the sum, with a minus or without. */
const isDeduction = (cells: Cell[]) => cells.some(({ key }) => deduction.test(key));
const deduction = new RegExp(`^${discountWords}\\b`);

const isUnit = ({ text }: Word) => units.test(plain(text));
const letterCount = (text: string) => text.match(/\p{L}/gu)?.length ?? 0;

/** The cell with most letters. Where columns stand close together, it holds some of the row's numbers, too. */
function nameIn(
  cells: Cell[],
  own: Amount[],
  { quantity, price, total }: Numbers,
  head: TableHead | undefined
) {
  const used = [quantity, price, total, ...own.filter(({ isMoney }) => isMoney)].map((amount) => amount?.x);
  const isNumber = (word: Word | undefined) =>
    Boolean(word && (used.includes(word.x) || /%$|^[€$£*]$/.test(word.text) || currencyCode.test(word.text)));
  const names = cells.map(({ words }) => {
    let [start, end] = [0, words.length];
    while (start < end && (isNumber(words[start]) || /^\d{1,3}[.)]?$/.test(words[start]!.text))) start += 1;
    // "Krov, gotovo 40 %" is a name.
    const isNamed = words.at(-1)?.text === '%' && !isNumber(words.at(-2));
    while (
      !isNamed &&
      end > start &&
      (isNumber(words[end - 1]) ||
        (isUnit(words[end - 1]!) && (isNumber(words[end - 2]) || isUnder(words[end - 1]!, head?.cells.unit))))
    )
      end -= 1;
    return words
      .slice(start, end)
      .map(({ text }) => text)
      .join(' ');
  });
  const [longest] = names.sort((one, other) => letterCount(other) - letterCount(one));
  return longest && letterCount(longest) > 1 ? longest : undefined;
}

/** Long names stand in a line of their own, above their numbers. */
function nameAbove(lines: Sheet['lines'], index: number) {
  const [cell, ...others] = lines[index - 1]?.cells ?? [];
  return cell && others.length === 0 && letterCount(cell.text) > 1 ? cell.text : undefined;
}

/** Where a row begins with codes, the next line says what they stand for. */
function nameBelow(sheet: Sheet, index: number, head: TableHead | undefined) {
  const { cells } = sheet.lines[index]!;
  const below = linesBelow(sheet, cells.at(-1)!, 8, 2).flatMap((line) => line.cells);
  const names = below.filter((cell) => letterCount(cell.text) > 3 && (!head || cell.x >= cells[0]!.x));
  return names.find(({ text }) => !text.includes(':'))?.text;
}

type Numbers = { quantity?: Amount; price?: Amount; total: Amount; discount: number; isChecked: boolean };

const isSame = (one: number, other: number) => Math.abs(one - other) < 0.011;

function readNumbers(own: Amount[], rates: number[], head: TableHead | undefined) {
  const numbers = own.slice(-8);
  const percentages = numbers.filter(({ value }) => value > 0 && value < 100);
  // A price of 80 that is also the line's total is no discount of 80 %.
  const isOneOf = (amount: Amount, used: Amount[]) =>
    used.some((one) => one === amount || (one.isMoney && amount.isMoney && one.value === amount.value));
  return (
    findProduct(numbers, head, (...used) => [
      0,
      ...rates,
      ...percentages.filter((amount) => !isOneOf(amount, used)).map(({ value }) => value)
    ]) ??
    // A discount in money is that of the whole line, or of each piece.
    findProduct(numbers, head, (first, second, total) =>
      numbers
        .filter((amount) => amount.isMoney && ![first, second, total].includes(amount))
        .flatMap(({ value }) =>
          [first.value * second.value, first.value, second.value].map((whole) => toPercent(value, whole))
        )
        .filter((percent) => percent > 0 && percent < 100)
    ) ??
    guessNumbers(own, head)
  );
}

const toPercent = (part: number, whole: number) => Math.round(Math.abs(part / whole) * 1e6) / 1e4;

type Discounts = (first: Amount, second: Amount, total: Amount) => number[];

/** Of the numbers of a row, those are right that multiply to its total, less the discount. */
function findProduct(
  numbers: Amount[],
  head: TableHead | undefined,
  discountsOf: Discounts
): Numbers | undefined {
  let best: Required<Numbers> | undefined;
  for (const total of numbers) {
    for (const [at, first] of numbers.entries()) {
      for (const second of numbers.slice(at + 1)) {
        if (total === first || total === second || (!total.value && second.value)) continue;
        const discount = discountsOf(first, second, total).find((percent) =>
          isSame(first.value * second.value * (1 - percent / 100), total.value)
        );
        if (discount === undefined) continue;
        // Behind the total stands its tax: ten percent multiply with a tenth to the same sum.
        const isLater =
          !best ||
          total.x > best.total.x ||
          (total === best.total && first.x > best.quantity.x && second.x < total.x);
        if (!isLater) continue;
        const [isFirstQuantity, isSecondQuantity] = [first, second].map((amount) =>
          isUnder(amount, head?.cells.quantity)
        );
        const isPriceFirst =
          isFirstQuantity === isSecondQuantity ? first.isMoney && !second.isMoney : isSecondQuantity;
        const [quantity, price] = isPriceFirst ? [second, first] : [first, second];
        best = { quantity, price, total, discount, isChecked: true };
      }
    }
  }
  return best;
}

/** By the columns they stand in; the last amount of money is the total. */
function guessNumbers(own: Amount[], head: TableHead | undefined): Numbers | undefined {
  const total = own.findLast(({ isMoney }) => isMoney);
  if (!total) return;
  const others = own.filter((amount) => amount !== total);
  const quantity = others.find((amount) => isUnder(amount, head?.cells.quantity));
  const price = others.find((amount) => amount !== quantity && isUnder(amount, head?.cells.price));
  const isSound = price && isSame(price.value * (quantity?.value ?? 1), total.value);
  return { quantity, price: isSound ? price : undefined, total, discount: 0, isChecked: false };
}
