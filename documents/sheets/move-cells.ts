import { moveDrawings } from './drawings.ts';
import { moveLinksAndRules, partRules } from './links-and-rules.ts';
import { moveNotes } from './notes.ts';
import { changePivotSources } from './pivot-sources.ts';
import {
  cellPlace,
  cellsAmong,
  changeReferences,
  moveFormula,
  quotedSheet,
  withIndex,
  type Move
} from './references.ts';
import type { SheetPackage, SheetPart } from './sheet-package.ts';
import {
  attributeOf,
  cellPattern,
  cellsOf,
  changeFormulas,
  editCells,
  editRows,
  encodeXml,
  rowPattern,
  withAttribute,
  withCells
} from './sheet-xml.ts';
import { withOwnFormulas } from './shift-sheet.ts';
import { moveTables } from './tables.ts';

/** Answers where a range stands now; nothing unless all of it went along. */
type PlaceOf = (cells: string) => string | undefined;

/** Cells were cut or dragged to another place: everything in the file that points at them, or hangs on them, follows. */
export function moveCells(file: SheetPackage, move: Move) {
  const { sheets } = file;
  const [from, to] = [move.sheetId, move.target.sheetId].map((id) => sheets.find((sheet) => sheet.id === id));
  if (!from || !to) return;
  const placeOf = placesAfter(move);

  const isGone = (cells: string) => placeOf(cells) !== undefined;
  // Within a sheet people put cells in order, and a column keeps its rule.
  const copied = from === to ? undefined : (cells: string) => cellsAmong(cells, move.range);
  file.change(from.path, (xml) => partRules(xml, isGone, copied));
  const follow = (xml: string, ownSheet: string) =>
    changeFormulas(xml, (formula, ruled, tag) => {
      // What a sheet prints and filters lies in itself.
      if (from !== to && tag.includes('"_xlnm.')) return formula;
      return changeReferences(formula, (cells, sheet = ownSheet) => {
        const isMoved = sheet === from.name && placeOf(ruled ? allMeant(cells, ruled) : cells);
        if (!isMoved) return cells;
        return (from === to ? '' : `${quotedSheet(to.name)}!`) + placeOf(cells);
      });
    });
  for (const { path, name } of sheets) file.change(path, (xml) => follow(withOwnFormulas(xml), name));
  for (const part of file.partsNamingCells) file.change(part, (xml) => follow(xml, ''));
  changePivotSources(file, (tag, sheet) => {
    const [place] = sheet === from.name ? cellsOf(tag).map(placeOf) : [];
    return place
      ? withCells(tag, [place]).replace(/\ssheet="[^"]*"/, () => ` sheet="${encodeXml(to.name)}"`)
      : tag;
  });

  moveContents(file, from, to, move, placeOf);
  moveLinksAndRules(file, from, to, placeOf);
  moveNotes(file, from, to, placeOf);
  moveTables(file, from, to, placeOf);
  moveDrawings(file, from, to, placeOf);
}

function placesAfter({ range, target }: Move): PlaceOf {
  const [rows, columns] = [target.row - range.startRow, target.column - range.startColumn];
  return (cells) => {
    const ends = cells.split(':');
    const isGone = ends.every((end) => {
      const { row, column } = cellPlace(end.replaceAll('$', ''));
      const isInRows = row >= range.startRow && row <= range.endRow;
      return /[A-Z]\$?\d/.test(end) && isInRows && column >= range.startColumn && column <= range.endColumn;
    });
    if (!isGone) return;
    const moved = ends.map((end) => {
      const { row, column } = cellPlace(end.replaceAll('$', ''));
      return withIndex(withIndex(end, 'row', row + rows), 'column', column + columns);
    });
    return moved.join(':');
  };
}

/** A rule's formula names cells as they are for its first cell; for its last one they lie further on. */
function allMeant(cells: string, ruled: string[]) {
  const places = ruled.flatMap((range) => range.split(':')).map(cellPlace);
  const sizeOf = (numbers: number[]) => Math.max(...numbers) - Math.min(...numbers);
  const [start = '', end = start] = cells.split(':');
  const last = moveFormula(
    end,
    sizeOf(places.map(({ row }) => row)),
    sizeOf(places.map(({ column }) => column))
  );
  return `${start}:${last}`;
}

/** As they stand in the file, since the editor doesn't know all of it, such as the looks of single words. */
function moveContents(file: SheetPackage, from: SheetPart, to: SheetPart, { range }: Move, placeOf: PlaceOf) {
  const moved = new Map<number, Map<number, string>>();
  const take = (cell: string, attributes: string) => {
    const place = placeOf(attributeOf(attributes, 'r') ?? '');
    if (!place) return cell;
    const { row, column } = cellPlace(place);
    const placed = `<c${withAttribute(attributes, 'r', place)}${cell.slice(2 + attributes.length)}`.replace(
      /(<f\b[^>]*\sref=")([^"]*)/,
      (_tag, start: string, cells: string) => start + (placeOf(cells) ?? place)
    );
    moved.set(row, (moved.get(row) ?? new Map<number, string>()).set(column, placed));
    return '';
  };
  file.change(from.path, (xml) =>
    xml.replace(rowPattern, (row: string, attributes: string) => {
      const index = Number(attributeOf(attributes, 'r')) - 1;
      return index >= range.startRow && index <= range.endRow ? row.replace(cellPattern, take) : row;
    })
  );
  if (!moved.size) return;
  file.change(to.path, (xml) =>
    editRows(xml, moved.keys(), (row, attributes, before) => [
      withAttribute(attributes, 'spans', undefined),
      editCells(before, (cells) => moved.get(row)!.forEach((cell, column) => cells.set(column, cell)))
    ])
  );
}
