import { platformProvider } from '#platform/provider.ts';
import { companyStore } from './company-store.svelte.ts';
import { localDay } from './format.ts';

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

  const fileName = `${companyStore.access?.company_name || 'Velmora'} ${localDay()}.xlsx`;
  const result = await platformProvider.files.saveFile({ blob, fileName });
  if (result === 'failed') throw new Error('The spreadsheet could not be saved.');
}

/** In signs: as wide as the longest cell, within reason. */
const widthOf = (cells: Cell[]) =>
  cells.reduce<number>(
    (width, cell) =>
      Math.min(60, Math.max(width, (cell instanceof Date ? 10 : String(cell ?? '').length) + 2)),
    8
  );
