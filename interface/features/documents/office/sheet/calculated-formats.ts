import type { ICellData, Nullable } from '@univerjs/presets';
import { formatDate } from '#core/format.ts';
import { readCellNumber } from './cell-number.ts';

type Written = {
  subUnitId: string;
  cellValue?: Record<number, Record<number, Nullable<ICellData>> | undefined>;
};

/** So the library shows what DATE and TODAY calculate. */
const ownDays = 'yyyy/mm/dd';
const daysAsListed = () => readCellNumber(formatDate('2027-12-31'))?.pattern ?? ownDays;
/** And so what PMT and its like do, in a currency that nobody has named. */
const ownMoney = /^"[^"]+"#,##0\.00_\);\[Red\].*/;

/**
 * A formula that names other cells gets their format from the library whenever it is calculated. People expect that of
 * one that they have just written; to all others it would be a change that nobody made.
 */
export class CalculatedFormats {
  readonly #new = new Set<string>();

  /** To be told of all cells that are written. */
  noteWritten = (written: Written) =>
    this.#each(written, (cell, place) => {
      if ((cell.f || cell.si) && (cell.v ?? '') === '') this.#new.add(place);
    });

  /** Takes the formats out of calculated results, before they reach their cells. */
  keepOthers = (results: Written) =>
    this.#each(results, (cell, place) => {
      if (!this.#new.delete(place)) delete cell.s;
      else if (typeof cell.s === 'object' && cell.s?.n) {
        const pattern = cell.s.n.pattern.replace(ownMoney, '#,##0.00').replace(ownDays, daysAsListed);
        cell.s = { ...cell.s, n: { pattern } };
      }
    });

  #each({ subUnitId, cellValue }: Written, act: (cell: ICellData, place: string) => void) {
    for (const [row, cells] of Object.entries(cellValue ?? {})) {
      for (const [column, cell] of Object.entries(cells ?? {})) {
        if (cell) act(cell, `${subUnitId} ${row} ${column}`);
      }
    }
  }
}
