import { decimalSign, readTypedNumber } from '#core/typed-number.ts';

/**
 * While somebody writes a formula, the cell's field holds "=SUM(A1,2.5)", as files do: the library knows no other signs,
 * and behind ";" it would take a click on a cell for the end of typing. The field shows it as people here write it,
 * "=SUM(A1;2,5)", and each key is taken so.
 */

/** Texts, names of sheets and columns, and lists in braces are the same in every language. */
const apart = /"(?:[^"]|"")*"|'(?:[^']|'')*'|\[[^\]]*\]|\{[^}]*\}/g;
const figure = String.raw`(?<![\p{L}\p{N}_.$:])\d`;
/** What the key "." leaves behind a figure where a comma begins the decimals, since "." already stands for that comma. */
const groupSign = '\u2024';

const grouped = new RegExp(`${apart.source}|${figure}[\\d.]*${groupSign}[\\d.${groupSign}]*`, 'gu');
const signs = new RegExp(
  String.raw`${apart.source}|;|(?<number>${figure}[\d.]*(?:,\d+)?)(?![\p{L}\p{N}_.,:(])`,
  'gu'
);
/** As a key wrote it: "9.B1" of "9,B1". */
const notDecimal = new RegExp(
  String.raw`${apart.source}|(?<=(?<![\p{L}\p{N}_.$:])\d+)\.(?=[\p{L}$("'{])`,
  'gu'
);
const shownSigns = new RegExp(`${apart.source}|["'[{].*|,|${figure}[\\d.${groupSign}]*`, 'gsu');
const hasDecimalComma = () => decimalSign() === ',';

const local: Record<string, string> = { ',': ';', '.': ',', [groupSign]: '.' };
/** What stands in the field, sign for sign as people here write it. */
export const showFormula = (formula: string) =>
  hasDecimalComma() && formula.startsWith('=')
    ? formula.replace(shownSigns, (part) =>
        /^[\d,]/.test(part) ? part.replace(/\D/g, (sign) => local[sign]!) : part
      )
    : formula;

/**
 * A formula as files write it: "=SUM(A1;B2*1,5)" becomes "=SUM(A1,B2*1.5)". Who parts the values of a function by
 * commas goes on to do so; there a comma means decimals only outside of functions.
 */
export function readTypedFormula(typed: string): string {
  const formula = typed
    .replace(notDecimal, (sign) => (sign === '.' ? ',' : sign))
    .replace(grouped, (part) =>
      /^\d/.test(part) ? String(readTypedNumber(showFormula(`=${part}`).slice(1)) ?? part) : part
    );
  const isLocal = formula.replace(apart, '').includes(';');
  if (!isLocal && !hasDecimalComma()) return formula;
  return formula.replace(signs, (sign, ...rest) => {
    const [at, , { number }] = rest.slice(-3) as [number, string, { number?: string }];
    if (sign === ';') return ',';
    const isWrittenHere =
      number && (isLocal || (number.includes(',') && !isInFunction(formula.slice(0, at))));
    return isWrittenHere ? String(readTypedNumber(number) ?? number) : sign;
  });
}

/** Whoever has parted values by a comma, up to here, means the next ones so behind a figure, too. */
let partedByComma = '';

/** What a key writes into a formula, behind the text that stands there. */
export function signInFormula(before: string, typed: string): string {
  const text = before.replace(apart, '');
  // Behind ";" it was pasted, as people here write it.
  if (!text.startsWith('=') || /["'[{;]/.test(text)) return typed;
  if (typed === ';') {
    partedByComma = '';
    return ',';
  }
  const isBehindNumber = hasDecimalComma() && new RegExp(`${figure}[\\d.${groupSign}]*$`, 'u').test(text);
  if (typed === '.' && isBehindNumber) return groupSign;
  if (typed !== ',') return typed;
  const isParting = partedByComma && before.startsWith(partedByComma) && isInFunction(before);
  if (isBehindNumber && !isParting) return '.';
  partedByComma = `${before},`;
  return ',';
}

function isInFunction(before: string) {
  const open: boolean[] = [];
  for (const [sign] of before.replace(apart, '').matchAll(/[\p{L}\p{N}_.]*\(|\)/gu)) {
    if (sign === ')') open.pop();
    else open.push(sign.length > 1);
  }
  return open.includes(true);
}
