import { numfmt } from '@univerjs/presets';
import { invoiceCurrencies } from '#domain/currencies.ts';
import { decimalSign, readTypedNumber } from '#core/typed-number.ts';
import { localDays, localWriting } from './local-writing.ts';

type CellNumber = { value: number; pattern?: string };
type Dates = NonNullable<Parameters<typeof numfmt.parseDate>[1]>['dateSystem'];

/** Phones, accounts, codes and identity numbers, which would lose their first or last figures. */
const identity = /^(?:0|\+\d{5})\d+$|\d{16}|^\d{3}(?: \d{3}){2,}$/;

/**
 * What people write as a number, an amount of money, a day or a time, with the format that shows it so again. All that
 * could also be something else is a text: "4.15.2", the invoice 1/2027, a phone.
 */
export function readCellNumber(typed: string, dates?: Dates): CellNumber | undefined {
  const text = typed
    .replaceAll(/\s/g, ' ')
    .replace('−', '-')
    .trim()
    // So a column of amounts shows what is below 0, and so it is pasted.
    .replace(/^- +(?=[\d.,]*[.,]\d)/, '-');
  if (!/\d/.test(text) || identity.test(text)) return;
  return readAmount(text) ?? readTime(text) ?? readDay(text, dates);
}

const currency = String.raw`(?:US\$|[$€£]|KM|[Dd]in(?:\.|ara)?|[Дд]ин(?:\.|ара)?|РСД|rsd|eur|${invoiceCurrencies.join('|')})`;
/** "12.500,-" has no places, either. */
const amount = new RegExp(
  `^(?<sign>[-+]?)(?<before>${currency} ?)?(?<digits>[\\d., ]*\\d)(?<behind>(?:,[-–—])?(?: ?(?:%|${currency}))?)$`
);

function readAmount(text: string): CellNumber | undefined {
  // So accountants write what is below 0.
  const [, inBrackets] = /^\((.+[.,].+)\)$/.exec(text) ?? [];
  const { sign, before = '', digits = '', behind = '' } = amount.exec(inBrackets ?? text)?.groups ?? {};
  // "12.500,-" says by its comma what the point means.
  const size = readDigits(behind.startsWith(',') ? `${digits},00` : digits);
  if (size === undefined) return;
  const value = size && (sign === '-' || inBrackets) ? -size : size;
  // "5.000" has no places, "5,00" has two.
  const isWhole = size > 0 && Number(digits.replaceAll(/\D/g, '')) === size;
  const places = isWhole ? 0 : (/[.,](\d+)$/.exec(digits)?.[1]!.length ?? 0);
  const fraction = places ? `.${'0'.repeat(Math.max(places, 2))}` : '';
  if (behind.endsWith('%')) return { value: Number((value / 100).toPrecision(15)), pattern: `0${fraction}%` };
  const isGrouped = size >= 1000 && !digits.includes(String(Math.trunc(size)));
  if (!before && !behind && !isGrouped) {
    // Where decimals begin with a comma, "8.30" may be hours, too: all its figures stay to be seen.
    const [, own] = /^\d+\.(\d*0)$/.exec(digits) ?? [];
    return own && decimalSign() === ',' ? { value, pattern: `0.${'0'.repeat(own.length)}` } : { value };
  }
  const quoted = (name: string) => name.replace(/\S+/g, '"$&"');
  return { value, pattern: `${quoted(before)}#,##0${fraction}${quoted(behind)}` };
}

/** Groups of three figures that read the same in every language: "1,234.50", "1.234.567", "1 234". */
const clearGroups =
  /^[1-9]\d{0,2}(?:(?:,\d{3})+\.\d+|(?:\.\d{3})+,\d+|(?: \d{3})+(?:[.,]\d+)?|(?:,\d{3}){2,}|(?:\.\d{3}){2,})$/;

function readDigits(digits: string): number | undefined {
  if (!clearGroups.test(digits)) return digits.includes(' ') ? undefined : readTypedNumber(digits);
  const signs = new Set(digits.match(/[., ]/g));
  const [whole = '', fraction = ''] = signs.size > 1 ? digits.split([...signs].at(-1)!) : [digits];
  return Number(`${whole.replaceAll(/\D/g, '')}.${fraction}`);
}

/** Also more hours than a day has: they are added up. */
function readTime(text: string): CellNumber | undefined {
  const [, hours, minutes, seconds] = /^(\d{1,4}):([0-5]\d)(?::([0-5]\d))?$/.exec(text) ?? [];
  if (!hours) return;
  const value = (Number(hours) + Number(minutes) / 60 + Number(seconds ?? 0) / 3600) / 24;
  const pattern = value < 1 ? 'h'.repeat(hours.length) : '[h]';
  return { value, pattern: `${pattern}:mm${seconds ? ':ss' : ''}` };
}

/** Without a year, or parted by blanks, a day looks like much else. */
const unclearDay = /^(?!.*d.*m.*y|.*m.*d.*y|y.*m.*d)|^d+ mm? |^d+-mm?-yy(?!y)/;

function readDay(text: string, dates?: Dates): CellNumber | undefined {
  const day = numfmt.parseDate(text, { locale: localWriting().tag, dateSystem: dates });
  if (!day?.z || unclearDay.test(day.z)) return;
  return { value: day.v, pattern: localDays(text.endsWith('.') ? `${day.z}.` : day.z) };
}

/** What a format makes of a number: a day, a time, a percentage, an amount in a currency. */
export const unitOf = (pattern = '') => {
  const { type, isDate } = numfmt.getFormatInfo(pattern);
  return isDate ? type : /%|"[^"]+"|[$€£]/.exec(pattern)?.[0];
};

/** The figures of a format, which may have a part for what is below 0, too. Brackets and quotes hold none. */
const figures = /\\.|"[^"]*"|\[[^\]]*\]|(?<![.0])[#,0]*0(?:\.0+)?/g;

/** With so many of them behind the point. */
export const setPlaces = (pattern: string, places: number) =>
  pattern.replace(figures, (sign) =>
    /^[#,0]/.test(sign) ? sign.replace(/\..*/, '') + (places > 0 ? `.${'0'.repeat(places)}` : '') : sign
  );
