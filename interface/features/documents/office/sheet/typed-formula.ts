import { readTypedNumber } from '#core/typed-number.ts';
import { formatNumber } from '#core/format.ts';

/** Texts, names of sheets and columns, and lists in braces are the same in every language. */
const apart = /"(?:[^"]|"")*"|'(?:[^']|'')*'|\[[^\]]*\]|\{[^}]*\}/g;
const signs = new RegExp(
  String.raw`${apart.source}|;|(?<![\p{L}\p{N}_.$:])(?<fraction>\d[\d.]*,\d+)(?![\p{L}\p{N}_.,:(])`,
  'gu'
);
const hasDecimalComma = () => formatNumber(0.5).includes(',');

/**
 * A formula as files write it: "=SUM(A1;B2*1,5)" becomes "=SUM(A1,B2*1.5)". Who parts the values of a function by
 * commas goes on to do so; there a comma means decimals only outside of functions.
 */
export function readTypedFormula(formula: string): string {
  const isLocal = formula.replace(apart, '').includes(';');
  if (!isLocal && !hasDecimalComma()) return formula;
  return formula.replace(signs, (sign, ...rest) => {
    const [at, , { fraction }] = rest.slice(-3) as [number, string, { fraction?: string }];
    if (sign === ';') return ',';
    const isNumber = fraction && (isLocal || !isInFunction(formula.slice(0, at)));
    return isNumber ? String(readTypedNumber(fraction) ?? fraction) : sign;
  });
}

/**
 * What a key writes into a formula, behind the text that stands there. The editor knows only the signs of files: behind
 * ";" it would take a click on a cell for the end of typing. A comma behind a figure begins its decimals where people
 * write them so, also in functions: there they part values by ";".
 */
export function signInFormula(before: string, typed: string): string {
  const text = before.replace(apart, '');
  if (!text.startsWith('=') || /["'[{]/.test(text)) return typed;
  if (typed === ';') return ',';
  const isDecimal = typed === ',' && hasDecimalComma() && /(?<![\p{L}\p{N}_.$:])\d+$/u.test(text);
  return isDecimal ? '.' : typed;
}

function isInFunction(before: string) {
  const open: boolean[] = [];
  for (const [sign] of before.replace(apart, '').matchAll(/[\p{L}\p{N}_.]*\(|\)/gu)) {
    if (sign === ')') open.pop();
    else open.push(sign.length > 1);
  }
  return open.includes(true);
}
