import { shiftDrawings } from './drawings.ts';
import { withoutEmptyLists } from './links-and-rules.ts';
import { shiftNotes } from './notes.ts';
import { changePivotSources, shiftPivotTables } from './pivot-sources.ts';
import {
  cellAddress,
  cellPlace,
  formulaForSome,
  shiftedIndex,
  shiftFormula,
  shiftRange,
  type Shift
} from './references.ts';
import { readFormula } from './read-workbook.ts';
import type { SheetPackage } from './sheet-package.ts';
import { shiftTables } from './tables.ts';
import {
  attributeOf,
  cellPattern,
  changeFormulas,
  changeRest,
  encodeXml,
  formulaPattern,
  rowPattern,
  shiftRanges,
  withAttribute
} from './sheet-xml.ts';

/** Inserts or removes rows or columns; everything in the file that points at cells behind them moves along. */
export function shiftSheet(file: SheetPackage, shift: Shift) {
  const { sheets } = file;
  const target = sheets.find(({ id }) => id === shift.sheetId);
  if (!target) return;
  const formulasOf = (xml: string, sheet: string) =>
    changeFormulas(xml, (formula, ruled) => {
      const isOfTarget = ruled && sheet === target.name;
      return shiftFormula(
        isOfTarget ? formulaOfRest(formula, ruled, shift) : formula,
        sheet,
        target.name,
        shift
      );
    });

  for (const sheet of sheets) {
    file.change(sheet.path, (xml) => {
      const plain = formulasOf(withOwnFormulas(xml), sheet.name);
      return sheet === target ? shiftCells(plain, shift) : plain;
    });
  }
  // These lie in parts of their own.
  shiftNotes(file, target, (cell) => shiftRange(cell, shift));
  shiftTables(file, target, shift);
  shiftPivotTables(file, target, shift);
  shiftDrawings(file, target, shift);

  for (const part of file.partsNamingCells) file.change(part, (xml) => formulasOf(xml, ''));
  changePivotSources(file, (tag, sheet) => (sheet === target.name ? shiftRanges(tag, shift) : tag));
}

/** Where the first cells of a rule are removed, its formula is written for the next ones. */
function formulaOfRest(formula: string, ruled: string[], shift: Shift) {
  const firstLeft = shift.at - shift.count;
  const rest = ruled.flatMap((range) => {
    const places = range.split(':').map(cellPlace);
    const [start, end] = [places[0]!, places.at(-1)!];
    if (shiftedIndex(start[shift.axis], shift) !== undefined) return range;
    const next = { ...start, [shift.axis]: firstLeft };
    return firstLeft <= end[shift.axis] ? cellAddress(next.row, next.column) : [];
  });
  return rest.length ? formulaForSome(formula, ruled, rest) : formula;
}

/** Gives each cell its own formula: one shared by many can't follow a shift, or the edit of its first cell. */
export function withOwnFormulas(xml: string): string {
  if (!/<f\b[^>]*\bt="shared"/.test(xml)) return xml;
  const masters = new Map();
  return xml.replace(cellPattern, (cell: string, attributes: string) => {
    const [tag, formulaAttributes = ''] = formulaPattern.exec(cell) ?? [];
    if (!tag || attributeOf(formulaAttributes, 't') !== 'shared') return cell;
    const formula = readFormula(cell, cellPlace(attributeOf(attributes, 'r') ?? 'A1'), masters);
    const rest = ['t', 'ref', 'si'].reduce(
      (all, name) => withAttribute(all, name, undefined),
      formulaAttributes
    );
    return cell.replace(tag, () => (formula ? `<f${rest}>${encodeXml(formula)}</f>` : ''));
  });
}

function shiftCells(xml: string, shift: Shift) {
  const moved = xml
    .replace(rowPattern, (row, attributes: string, body: string | undefined) => {
      const index = Number(attributeOf(attributes, 'r')) - 1;
      const newIndex = shift.axis === 'row' ? shiftedIndex(index, shift) : index;
      if (newIndex === undefined) return '';
      const cells = (body ?? '').replace(cellPattern, (cell, cellAttributes: string) => {
        const { column } = cellPlace(attributeOf(cellAttributes, 'r') ?? 'A1');
        const newColumn = shift.axis === 'column' ? shiftedIndex(column, shift) : column;
        if (newColumn === undefined) return '';
        const changed = withAttribute(cellAttributes, 'r', cellAddress(newIndex, newColumn));
        return `<c${changed}${cell.slice(2 + cellAttributes.length)}`;
      });
      const rowAttributes = withAttribute(
        withAttribute(attributes, 'spans', undefined),
        'r',
        String(newIndex + 1)
      );
      return `<row${rowAttributes}>${cells}</row>`;
    })
    .replace(/<dimension\b[^>]*\/>/, '');
  const withRanges = shiftBreaks(shiftRanges(moved, shift), shift);
  const placed = shift.axis === 'column' ? shiftColumns(withRanges, shift) : withRanges;
  return changeRest(placed, withoutEmptyRanges).replace(/\s(?:sqref|activeCell)=""/g, '');
}

/** A page ends behind the row or column that a break names. */
function shiftBreaks(xml: string, shift: Shift) {
  const list = shift.axis === 'row' ? 'rowBreaks' : 'colBreaks';
  return xml.replace(new RegExp(`<${list}\\b[^>]*>([\\s\\S]*?)</${list}>`), (_tag, breaks: string) => {
    const placed = new Map<number, string>();
    for (const [tag] of breaks.matchAll(/<brk\b[^>]*>/g)) {
      const last = shiftedIndex(Number(attributeOf(tag, 'id')) - 1, shift) ?? shift.at - 1;
      if (last >= 0) placed.set(last, tag.replace(/\bid="\d+"/, `id="${last + 1}"`));
    }
    const count = placed.size;
    return count
      ? `<${list} count="${count}" manualBreakCount="${count}">${[...placed.values()].join('')}</${list}>`
      : '';
  });
}

/** Rules, links and joined cells whose last cell is gone go, too. */
function withoutEmptyRanges(xml: string) {
  const rests = xml
    .replace(
      /<(mergeCell|hyperlink|conditionalFormatting|dataValidation|autoFilter|protectedRange|ignoredError)\b[^>]*\s(?:ref|sqref)=""[^>]*?(?:\/>|>[\s\S]*?<\/\1>)/g,
      ''
    )
    .replace(
      /<x14:(conditionalFormatting|dataValidation|sparkline)\b[^>]*>(?:(?!<\/x14:\1>)[\s\S])*<xm:sqref><\/xm:sqref>\s*<\/x14:\1>/g,
      ''
    )
    .replace(
      /<x14:sparklineGroup\b(?:(?!<x14:sparkline>|<\/x14:sparklineGroup>)[\s\S])*<\/x14:sparklineGroup>/g,
      ''
    )
    .replace(/<mergeCell\b[^>]*\bref="([A-Z]+\d+)(?::\1)?"[^>]*\/>/g, '');
  return withoutEmptyLists(rests).replace(
    /<mergeCells\b[^>]*>([\s\S]*?)<\/mergeCells>/,
    (_tag, merges: string) =>
      `<mergeCells count="${merges.match(/<mergeCell\b/g)?.length ?? 0}">${merges}</mergeCells>`
  );
}

function shiftColumns(xml: string, shift: Shift) {
  return xml
    .replace(/<col\b[^>]*>/g, (column) => {
      const [first, last] = ['min', 'max'].map((name) => Number(attributeOf(column, name)) - 1) as [
        number,
        number
      ];
      const newFirst = shiftedIndex(first, shift) ?? shift.at;
      const newLast = Math.min(shiftedIndex(last, shift) ?? shift.at - 1, 16_383);
      if (newLast < newFirst) return '';
      return column
        .replace(/\bmin="\d+"/, `min="${newFirst + 1}"`)
        .replace(/\bmax="\d+"/, `max="${newLast + 1}"`);
    })
    .replace(/<cols>\s*<\/cols>/, '');
}
