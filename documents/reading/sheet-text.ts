import { strFromU8 } from 'fflate';
import { readUnprefixedXml } from './xml-events.ts';

export type Sheet = { name: string; rows: SheetValue[][] };
type SheetValue = string | number | boolean | Date;

/** What the sheets of a workbook show, a line for each row and a tab between cells. */
export const sheetsText = (parts: Record<string, Uint8Array>) =>
  readSheets(parts)
    .map(({ rows }) => rows.map((cells) => cells.map(shownText).join('\t')).join('\n'))
    .join('\n');

const shownText = (value: SheetValue) =>
  value instanceof Date ? value.toISOString().slice(0, 10) : String(value);

/** The rows that hold something, of the sheets in the workbook's order. */
export function readSheets(parts: Record<string, Uint8Array>): Sheet[] {
  const part = (name: string) => (parts[name] ? strFromU8(parts[name]) : '');
  const strings = sharedStrings(part('xl/sharedStrings.xml'));
  const isDate = dateStyles(part('xl/styles.xml'));
  const files = Object.keys(parts)
    .filter((name) => name.startsWith('xl/worksheets/'))
    .sort((one, other) => one.localeCompare(other, 'en', { numeric: true }));
  const listed = listSheets(part('xl/workbook.xml'), part('xl/_rels/workbook.xml.rels'));
  const sheets = listed.length > 0 ? listed : files.map((file) => ({ name: '', file }));
  return sheets.map(({ name, file }) => ({ name, rows: readRows(part(file), strings, isDate) }));
}

function listSheets(workbook: string, relations: string) {
  const files = new Map<string, string>();
  // By their files: a forged workbook names one a thousand times.
  const sheets = new Map<string, string>();
  if (!workbook || !relations) return [];
  readUnprefixedXml(relations, {
    open: (name, { Id = '', Target = '' }) => {
      if (name === 'Relationship') files.set(Id, Target.startsWith('/') ? Target.slice(1) : `xl/${Target}`);
    }
  });
  readUnprefixedXml(workbook, {
    open: (element, { name = '', ...attributes }) => {
      const relation = Object.entries(attributes).find(([key]) => key.endsWith(':id'))?.[1] ?? '';
      const file = files.get(relation) ?? relation;
      if (element === 'sheet' && !sheets.has(file)) sheets.set(file, name);
    }
  });
  return [...sheets].map(([file, name]) => ({ name, file }));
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

function readRows(xml: string, strings: string[], isDate: boolean[]) {
  const rows: SheetValue[][] = [];
  let cell = { type: '', style: 0, value: '' };
  let isReading = false;
  if (!xml) return rows;
  readUnprefixedXml(xml, {
    open: (name, { t = '', s = '0' }) => {
      if (name === 'row') rows.push([]);
      if (name === 'c') cell = { type: t, style: Number(s), value: '' };
      isReading = name === 'v' || name === 't';
    },
    text: (text) => {
      if (isReading) cell.value += text;
    },
    close: (name) => {
      isReading = false;
      if (name === 'c' && cell.value) rows.at(-1)?.push(valueOf(cell, strings, isDate));
    }
  });
  return rows;
}

type Cell = { type: string; style: number; value: string };

function valueOf({ type, style, value }: Cell, strings: string[], isDate: boolean[]): SheetValue {
  if (type === 's') return strings[Number(value)] ?? '';
  if (type === 'b') return value === '1';
  if (type && type !== 'n') return value;
  const number = Number(value);
  if (isDate[style] && number > 0 && number < 3e6) {
    return new Date(Math.round((number - 25_569) * 86_400_000));
  }
  return Number(number.toPrecision(15));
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
