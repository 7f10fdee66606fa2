import { strFromU8 } from 'fflate';
import { readUnprefixedXml } from './xml-events.ts';

/** What the sheets of a workbook show, a line for each row and a tab between cells. */
export function sheetsText(parts: Record<string, Uint8Array>): string {
  const part = (name: string) => (parts[name] ? strFromU8(parts[name]) : '');
  const strings = sharedStrings(part('xl/sharedStrings.xml'));
  const isDate = dateStyles(part('xl/styles.xml'));
  return Object.keys(parts)
    .filter((name) => name.startsWith('xl/worksheets/'))
    .sort((one, other) => one.localeCompare(other, 'en', { numeric: true }))
    .map((name) => sheetText(part(name), strings, isDate))
    .join('\n');
}

function sharedStrings(xml: string) {
  const strings: string[] = [];
  if (!xml) return strings;
  let isReading = false;
  readUnprefixedXml(xml, {
    open: (name) => {
      if (name === 'si') strings.push('');
      isReading = name === 't';
    },
    text: (text) => {
      if (isReading) strings[strings.length - 1] += text;
    },
    close: () => (isReading = false)
  });
  return strings;
}

function sheetText(xml: string, strings: string[], isDate: boolean[]) {
  let result = '';
  let cell = { type: '', style: 0, value: '' };
  let isReading = false;
  readUnprefixedXml(xml, {
    open: (name, { t = '', s = '0' }) => {
      if (name === 'c') cell = { type: t, style: Number(s), value: '' };
      isReading = name === 'v' || name === 't';
    },
    text: (text) => {
      if (isReading) cell.value += text;
    },
    close: (name) => {
      isReading = false;
      if (name === 'row') result += '\n';
      if (name === 'c' && cell.value) result += `${shownValue(cell, strings, isDate)}\t`;
    }
  });
  return result;
}

type Cell = { type: string; style: number; value: string };

function shownValue({ type, style, value }: Cell, strings: string[], isDate: boolean[]) {
  if (type === 's') return strings[Number(value)] ?? '';
  if (type && type !== 'n') return value;
  const number = Number(value);
  if (isDate[style] && number > 0 && number < 3e6) {
    return new Date((number - 25_569) * 86_400_000).toISOString().slice(0, 10);
  }
  return String(Number(number.toPrecision(15)));
}

/** Dates are stored as numbers; only a cell's format tells. */
function dateStyles(xml: string) {
  const own = new Map<string, boolean>();
  const styles: boolean[] = [];
  let inCells = false;
  if (!xml) return styles;
  readUnprefixedXml(xml, {
    open: (name, { numFmtId = '0', formatCode = '' }) => {
      if (name === 'numFmt')
        own.set(numFmtId, /[ymd]/i.test(formatCode.replace(/"[^"]*"|\[[^\]]*\]|\\./g, '')));
      if (name === 'cellXfs') inCells = true;
      if (name === 'xf' && inCells) styles.push(own.get(numFmtId) ?? builtInDates.includes(Number(numFmtId)));
    },
    close: (name) => {
      if (name === 'cellXfs') inCells = false;
    }
  });
  return styles;
}

const builtInDates = [14, 15, 16, 17, 22];
