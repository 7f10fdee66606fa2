type CsvValue = string | number | null | undefined;

export type CsvColumn<Row> = {
  label: string;
  /** Numbers stay numbers; whatever a person may have typed is handed over as text. */
  value: (row: Row) => CsvValue;
  /** The value is a day (2026-12-31), by which a spreadsheet can sort and reckon. */
  isDay?: boolean;
};

type SaveFile = (file: { buffer: Uint8Array<ArrayBuffer>; fileName: string; mimeType: string }) => unknown;

const outcomes = ['success', 'cancelled', 'failed'] as const;

/** Offers the rows for saving as a CSV file, with the headings of the columns in its first line. */
export async function saveCsvFile<Row>({
  rows,
  columns,
  fileName,
  saveFile
}: {
  rows: readonly Row[];
  columns: readonly CsvColumn<Row>[];
  fileName: string;
  /** In place of the platform's own way to save a file. */
  saveFile?: SaveFile;
}): Promise<{ status: (typeof outcomes)[number] }> {
  const buffer = new TextEncoder().encode(writeCsv(rows, columns));
  const save = saveFile ?? (await import('#platform/provider.ts')).platformProvider.files.saveFile;
  const answer = await save({ buffer, fileName, mimeType: 'text/csv;charset=utf-8' });
  const word: unknown =
    typeof answer === 'object' && answer !== null && 'status' in answer ? answer.status : answer;
  return { status: outcomes.find((outcome) => outcome === word) ?? 'failed' };
}

// Without the mark in front, spreadsheet programs take the file for an older encoding and spoil č, š and ž.
const byteOrderMark = '\uFEFF';

function writeCsv<Row>(rows: readonly Row[], columns: readonly CsvColumn<Row>[]) {
  const lines = [
    columns.map(({ label }) => label),
    ...rows.map((row) => columns.map(({ value }) => value(row)))
  ];
  return byteOrderMark + lines.map((line) => `${line.map(writeCell).join(',')}\r\n`).join('');
}

function writeCell(value: CsvValue) {
  if (typeof value === 'number') return String(value);
  // A spreadsheet would run such a text as a formula; behind an apostrophe it stays what it is.
  const text = /^[=+\-@\t\r]/.test(value ?? '') ? `'${value}` : (value ?? '');
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}
