import { companyStore } from './company-store.svelte.ts';
import { localDay } from './format.ts';
import { saveToComputer } from './save-to-computer.ts';

/** A date stands for its day in UTC. */
type Cell = string | number | Date | null | undefined;

/** For a table that others get: how its file and sheet are called, and the lines above it. */
type Cover = { file: string; sheet?: string; lines?: string[] };

/** Writes a spreadsheet and offers it for saving. */
export async function exportExcel(header: string[], rows: Cell[][], cover?: Cover) {
  const { default: writeExcelFile } = await import('write-excel-file/universal');
  const bold = (value: string) => ({ value, fontWeight: 'bold' as const });
  const lines = cover?.lines?.map((line) => [bold(line)]) ?? [];
  const columns = header.map((title, index) => ({
    width: widthOf([title, ...rows.map((row) => row[index])])
  }));
  const blob = await writeExcelFile([...lines, header.map(bold), ...rows], {
    columns,
    sheet: cover?.sheet,
    stickyRowsCount: lines.length + 1,
    dateFormat: 'dd.mm.yyyy'
  }).toBlob();

  const name = cover?.file ?? `${companyStore.access?.company_name || 'Velmora'} ${localDay()}`;
  await saveToComputer(blob, `${name}.xlsx`);
}

/** In signs: as wide as the longest cell, within reason. */
const widthOf = (cells: Cell[]) =>
  cells.reduce<number>(
    (width, cell) =>
      Math.min(60, Math.max(width, (cell instanceof Date ? 10 : String(cell ?? '').length) + 2)),
    8
  );
