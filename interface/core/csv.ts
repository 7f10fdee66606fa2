import { writeCsv, type CsvColumn } from '#domain/csv.ts';
import { getLanguage } from './language.svelte.ts';

export type { CsvColumn };

type SaveFile = (file: { buffer: Uint8Array<ArrayBuffer>; fileName: string; mimeType: string }) => unknown;

const outcomes = ['success', 'cancelled', 'failed'] as const;

/** Offers the rows for saving as a CSV file, as spreadsheet programs in the user's language read it. */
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
  const buffer = new TextEncoder().encode(writeCsv(rows, columns, getLanguage()));
  const save = saveFile ?? saveWithPlatform;
  const answer = await save({ buffer, fileName, mimeType: 'text/csv;charset=utf-8' });
  const word: unknown =
    typeof answer === 'object' && answer !== null && 'status' in answer ? answer.status : answer;
  return { status: outcomes.find((outcome) => outcome === word) ?? 'failed' };
}

const saveWithPlatform: SaveFile = async ({ buffer, fileName, mimeType }) => {
  const { saveToComputer } = await import('./save-to-computer.ts');
  return (await saveToComputer(new Blob([buffer], { type: mimeType }), fileName)) ? 'success' : 'cancelled';
};
