import type { ICellData, Nullable } from '@univerjs/presets';

type Written = {
  subUnitId: string;
  cellValue?: Record<number, Record<number, Nullable<ICellData>> | undefined>;
};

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
    });

  #each({ subUnitId, cellValue }: Written, act: (cell: ICellData, place: string) => void) {
    for (const [row, cells] of Object.entries(cellValue ?? {})) {
      for (const [column, cell] of Object.entries(cells ?? {})) {
        if (cell) act(cell, `${subUnitId} ${row} ${column}`);
      }
    }
  }
}
