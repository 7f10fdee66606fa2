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

/**
 * Spreadsheet programs read a file as people write where it is opened. Elsewhere than in English the point isn't decimal:
 * 1248.30 would become a text, and 12.05 a day. Programs read the English way.
 */
type Way = { separator: string; point: string };
const english: Way = { separator: ',', point: '.' };
const wayOf = (language: string): Way => (language === 'en' ? english : { separator: ';', point: ',' });

/** The rows as a table that every spreadsheet program opens, with the headings of the columns in its first line. */
export const writeCsv = <Row>(rows: readonly Row[], columns: readonly CsvColumn<Row>[], language = 'en') =>
  csvHead(columns, language) + csvLines(rows, columns, language);

/** For tables that are written piece by piece: first this, then lines. */
export const csvHead = <Row>(columns: readonly CsvColumn<Row>[], language = 'en') =>
  byteOrderMark +
  writeLine(
    columns.map(({ label }) => label),
    wayOf(language)
  );

export const csvLines = <Row>(rows: readonly Row[], columns: readonly CsvColumn<Row>[], language = 'en') => {
  const way = wayOf(language);
  return rows
    .map((row) =>
      writeLine(
        columns.map(({ value }) => value(row)),
        way
      )
    )
    .join('');
};

const writeLine = (values: CsvValue[], way: Way) =>
  `${values.map((value) => writeCell(value, way)).join(way.separator)}\r\n`;

function writeCell(value: CsvValue, { point }: Way) {
  if (typeof value === 'number') return String(value).replace('.', point);
  // A spreadsheet would run such a text as a formula; behind an apostrophe it stays what it is.
  const text = /^[=+\-@\t\r]/.test(value ?? '') ? `'${value}` : (value ?? '');
  return /[",;\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}
