import { currencyCode } from '../reading/amounts.ts';
import type { Amount } from './amounts.ts';
import { findHead, isUnder, type TableHead } from './columns.ts';
import type { Word } from '../reading/lines.ts';
import { plain, type Cell, type Place, type Sheet } from './sheet.ts';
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

/** `isChecked`: quantity, price and discount come to the total. */
type Row = Omit<LineReading, 'confidence'> & { isChecked: boolean; amountCount: number };

const sumWords =
  /^(ukup\w*|total\w*|totaal|sub-? ?total\w*|sous-total|\w*summen?|ubertrag|netto?|osnov\w*|zbir|skupaj|exclusief|celkem|grand|umsatzsteuer\w*|rekapitulacija|pdv|ddv|vat|ust|mwst|zzgl|tax|porez|amount due|balance due|gesamtbetrag|rechnungsbetrag|imponibile|iva|tva|btw|osszesen|razem)\b/;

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
  const likely = whole ?? (head ? (checked.length * 2 >= full.length ? checked : full) : []);
  const gross = totals.gross?.value ?? 0;
  const sum = likely.reduce((total, row) => total + row.total, 0);
  const discounted = whole ? undefined : takeDiscountOfAll(sheet, likely, totals);
  return {
    lines: (discounted ?? likely).map(({ isChecked, amountCount: _count, ...row }) => ({
      ...row,
      confidence: whole || discounted ? 0.95 : isChecked ? 0.8 : 0.5
    })),
    areProof:
      gross > 0 &&
      likely.every(({ isChecked }) => isChecked) &&
      Math.abs(sum - gross) < 0.005 &&
      amounts.every(({ isMoney, value }) => !isMoney || value <= gross)
  };
}

/** A discount on everything may stand below the lines in percent alone: it is the one by which they come to the sum. */
function takeDiscountOfAll({ cells }: Sheet, rows: Row[], { net, gross }: Totals): Row[] | undefined {
  if (!isDeduction(cells) || rows.some(({ discount }) => discount)) return;
  const rates = cells.flatMap(({ text }) =>
    [...text.matchAll(percentage)].map(([, rate]) => readRate(rate!))
  );
  for (const discount of rates.filter((rate) => rate > 0 && rate < 100)) {
    const reduced = rows.map((row) => ({
      ...row,
      discount,
      total: Math.round(row.total * (100 - discount)) / 100
    }));
    const sum = reduced.reduce((all, { total }) => all + total, 0);
    if ([net, gross].some((total) => total && Math.abs(total.value - sum) < 0.05)) return reduced;
  }
}

const percentage = /(\d+(?:[.,]\d+)?) ?%/g;
const readRate = (rate: string) => Number(rate.replace(',', '.'));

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

function readRow(
  { lines }: Sheet,
  index: number,
  own: Amount[],
  head: TableHead | undefined
): Row | undefined {
  const { page, cells } = lines[index]!;
  const words = cells.flatMap((cell) => cell.words);
  const text = words.map((word) => word.text).join(' ');
  const rates = [...text.matchAll(percentage)].map(([, rate]) => readRate(rate!));
  const numbers = readNumbers(own, rates, head);
  if (!numbers) return;
  const name = nameIn(cells, own, numbers) ?? nameAbove(lines, index);
  // "Bruttopreis: 4,00" explains the line above.
  if (!name || (!numbers.isChecked && name.endsWith(':'))) return;

  const { discount, isChecked } = numbers;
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
    tax: rates.filter((rate) => rate !== discount || discount === 0).at(-1),
    total,
    isChecked,
    amountCount: own.length,
    place: { page, x: first.x, y: first.y, w: last.x + last.w - first.x, h: first.h }
  };
}

/** "Popust 5 %   12,50" below the goods lowers the sum, with a minus or without. */
const isDeduction = (cells: Cell[]) =>
  cells.some(({ key }) => /^(popust|rabatt?|discount|nachlass|sconto|remise|korting)\b/.test(key));

const isUnit = ({ text }: Word) => units.test(plain(text));
const letterCount = (text: string) => text.match(/\p{L}/gu)?.length ?? 0;

/** The cell with most letters. Where columns stand close together, it holds some of the row's numbers, too. */
function nameIn(cells: Cell[], own: Amount[], { quantity, price, total }: Numbers) {
  const used = [quantity, price, total, ...own.filter(({ isMoney }) => isMoney)].map((amount) => amount?.x);
  const isNumber = (word: Word | undefined) =>
    Boolean(word && (used.includes(word.x) || /%$|^[€$£*]$/.test(word.text) || currencyCode.test(word.text)));
  const names = cells.map(({ words }) => {
    let [start, end] = [0, words.length];
    while (start < end && (isNumber(words[start]) || /^\d{1,3}[.)]?$/.test(words[start]!.text))) start += 1;
    while (end > start && (isNumber(words[end - 1]) || (isUnit(words[end - 1]!) && isNumber(words[end - 2]))))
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

type Numbers = { quantity?: Amount; price?: Amount; total: Amount; discount: number; isChecked: boolean };

const isSame = (one: number, other: number) => Math.abs(one - other) < 0.011;

function readNumbers(own: Amount[], rates: number[], head: TableHead | undefined) {
  const numbers = own.slice(-8);
  const percentages = numbers.map(({ value }) => value).filter((value) => value > 0 && value < 100);
  return (
    findProduct(numbers, head, () => [0, ...rates, ...percentages]) ??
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
        const isLater =
          !best || total.x > best.total.x || (total === best.total && first.x > best.quantity.x);
        if (!isLater) continue;
        const isUnderQuantity = (amount: Amount) => isUnder(amount, head?.cells.quantity);
        const isPriceFirst =
          (isUnderQuantity(second) && !isUnderQuantity(first)) || (first.isMoney && !second.isMoney);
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
