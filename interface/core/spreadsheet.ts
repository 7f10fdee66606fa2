import { companyStore } from './company-store.svelte.ts';
import { localDay } from './format.ts';
import { saveToComputer } from './save-to-computer.ts';

/** A date stands for its day in UTC. */
type Cell = string | number | Date | null | undefined;

/** Writes a spreadsheet and offers it for saving. */
export async function exportExcel(header: string[], rows: Cell[][]) {
  const { default: writeExcelFile } = await import('write-excel-file/universal');
  const head = header.map((value) => ({ value, fontWeight: 'bold' as const }));
  const columns = header.map((title, index) => ({
    width: widthOf([title, ...rows.map((row) => row[index])])
  }));
  const blob = await writeExcelFile([head, ...rows], {
    columns,
    stickyRowsCount: 1,
    dateFormat: 'dd.mm.yyyy'
  }).toBlob();

  await saveToComputer(blob, `${companyStore.access?.company_name || 'Velmora'} ${localDay()}.xlsx`);
}

/** In signs: as wide as the longest cell, within reason. */
const widthOf = (cells: Cell[]) =>
  cells.reduce<number>(
    (width, cell) =>
      Math.min(60, Math.max(width, (cell instanceof Date ? 10 : String(cell ?? '').length) + 2)),
    8
  );
