type CsvValue = string | number | null | undefined;

export type CsvColumn<Row> = {
  label: string;
  /** Numbers stay numbers; whatever a person may have typed is handed over as text. */
  value: (row: Row) => CsvValue;
  /** The value is a day (2026-12-31), by which a spreadsheet can sort and reckon. */
  isDay?: boolean;
};

// Without the mark in front, spreadsheet programs take the file for an older encoding and spoil č, š and ž.
const byteOrderMark = '\uFEFF';

/** The rows as a table that every spreadsheet program opens, with the headings of the columns in its first line. */
export const writeCsv = <Row>(rows: readonly Row[], columns: readonly CsvColumn<Row>[]) =>
  csvHead(columns) + csvLines(rows, columns);

/** For tables that are written piece by piece: first this, then lines. */
export const csvHead = <Row>(columns: readonly CsvColumn<Row>[]) =>
  byteOrderMark + writeLine(columns.map(({ label }) => label));

export const csvLines = <Row>(rows: readonly Row[], columns: readonly CsvColumn<Row>[]) =>
  rows.map((row) => writeLine(columns.map(({ value }) => value(row)))).join('');

const writeLine = (values: CsvValue[]) => `${values.map(writeCell).join(',')}\r\n`;

function writeCell(value: CsvValue) {
  if (typeof value === 'number') return String(value);
  // A spreadsheet would run such a text as a formula; behind an apostrophe it stays what it is.
  const text = /^[=+\-@\t\r]/.test(value ?? '') ? `'${value}` : (value ?? '');
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}
