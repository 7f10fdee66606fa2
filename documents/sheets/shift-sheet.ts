import { cellAddress, cellPlace, shiftedIndex, shiftFormula, shiftRange, type Shift } from './references.ts';
import { readFormula } from './read-workbook.ts';
import type { SheetPackage, SheetPart } from './sheet-package.ts';
import {
  attributeOf,
  cellPattern,
  decodeXml,
  encodeXml,
  formulaPattern,
  rowPattern,
  withAttribute
} from './sheet-xml.ts';

/** Inserts or removes rows or columns; everything in the file that points at cells behind them moves along. */
export function shiftSheet(file: SheetPackage, shift: Shift) {
  const { sheets } = file;
  const target = sheets.find(({ id }) => id === shift.sheetId);
  if (!target) return;
  const inFormula = (text: string, sheet: string) =>
    encodeXml(shiftFormula(decodeXml(text), sheet, target.name, shift));

  for (const sheet of sheets) {
    file.change(sheet.path, (xml) => {
      const plain = withOwnFormulas(xml).replace(
        /<(f|formula|formula1|formula2|xm:f)\b([^>]*)>([^<]+)<\//g,
        (_tag, name: string, attributes: string, formula: string) =>
          `<${name}${attributes}>${inFormula(formula, sheet.name)}</`
      );
      return sheet === target ? shiftCells(plain, shift) : plain;
    });
  }
  shiftNeighbours(file, target, shift);

  const formulasOf = (xml: string, name: string) =>
    xml.replace(
      new RegExp(`(<${name}\\b[^>]*>)([^<]+)<`, 'g'),
      (_tag, start: string, formula: string) => `${start}${inFormula(formula, '')}<`
    );
  file.change('xl/workbook.xml', (xml) => formulasOf(xml, 'definedName'));
  for (const name of file.names.filter((part) => /^xl\/charts\/[^/]+\.xml$/.test(part))) {
    file.change(name, (xml) => formulasOf(xml, '(?:c|cx):f'));
  }
  for (const name of file.names.filter((part) => /pivotCacheDefinition\d*\.xml$/.test(part))) {
    file.change(name, (xml) =>
      xml.replace(/<worksheetSource\b[^>]*>/, (tag) =>
        decodeXml(attributeOf(tag, 'sheet') ?? '') === target.name ? shiftRanges(tag, shift) : tag
      )
    );
  }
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

const shiftRanges = (xml: string, shift: Shift) =>
  xml.replace(
    /(?<![\w:])(ref|sqref|activeCell)="(\$?[A-Z]+\$?\d+[^"]*)"/g,
    (_tag, name: string, ranges: string) => {
      const moved = ranges.split(' ').flatMap((range) => shiftRange(range, shift) ?? []);
      return `${name}="${moved.join(' ')}"`;
    }
  );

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
  const withRanges = shiftRanges(moved, shift).replace(
    /<xm:sqref>([^<]+)</g,
    (_tag, ranges: string) =>
      `<xm:sqref>${ranges
        .split(' ')
        .flatMap((range) => shiftRange(range, shift) ?? [])
        .join(' ')}<`
  );
  return withoutEmptyRanges(shift.axis === 'column' ? shiftColumns(withRanges, shift) : withRanges);
}

/** Rules, links and joined cells whose last cell is gone go, too. */
function withoutEmptyRanges(xml: string) {
  const rests = xml
    .replace(
      /<(mergeCell|hyperlink|conditionalFormatting|dataValidation|autoFilter|protectedRange|ignoredError)\b[^>]*\s(?:ref|sqref)=""[^>]*?(?:\/>|>[\s\S]*?<\/\1>)/g,
      ''
    )
    .replace(/<mergeCell\b[^>]*\bref="([A-Z]+\d+)(?::\1)?"[^>]*\/>/g, '')
    .replace(/\s(?:sqref|activeCell)=""/g, '')
    .replace(/<(mergeCells|hyperlinks|dataValidations|protectedRanges|ignoredErrors)\b[^>]*>\s*<\/\1>/g, '');
  return rests.replace(/<mergeCells\b[^>]*>([\s\S]*?)<\/mergeCells>/, (_tag, merges: string) => {
    return `<mergeCells count="${merges.match(/<mergeCell\b/g)?.length ?? 0}">${merges}</mergeCells>`;
  });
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

/** Drawings, comments and tables of a sheet lie in parts of their own. */
function shiftNeighbours(file: SheetPackage, sheet: SheetPart, shift: Shift) {
  const placeIn = (digits: string) => shiftedIndex(Number(digits), shift) ?? shift.at;
  const [anchor, note] = shift.axis === 'row' ? ['row', 'Row'] : ['col', 'Column'];
  for (const part of file.relations(sheet.path).values()) {
    if (/drawings\/drawing/.test(part)) {
      file.change(part, (xml) =>
        xml.replace(
          new RegExp(`(<(?:\\w+:)?${anchor}>)(\\d+)<`, 'g'),
          (_tag, start: string, index: string) => `${start}${placeIn(index)}<`
        )
      );
    } else if (/vmlDrawing/.test(part)) {
      file.change(part, (xml) =>
        xml.replace(
          new RegExp(`(<x:${note}>)(\\d+)<`, 'g'),
          (_tag, start: string, index: string) => `${start}${placeIn(index)}<`
        )
      );
    } else if (/tables\/|comments/i.test(part)) {
      file.change(part, (xml) =>
        /tables\/table/.test(part) ? shiftTable(xml, shift) : shiftRanges(xml, shift)
      );
    }
  }
}

/** A table lists its columns, and programs refuse a list that is longer or shorter than the table. */
function shiftTable(xml: string, shift: Shift) {
  const moved = shiftRanges(xml, shift);
  if (shift.axis === 'row') return moved;
  const first = cellPlace(/\bref="([^"]+)"/.exec(xml)?.[1] ?? 'A1').column;
  return moved.replace(/<tableColumns\b[^>]*>([\s\S]*?)<\/tableColumns>/, (_tag, list: string) => {
    const columns = list.match(/<tableColumn\b(?:[^>]*\/>|[\s\S]*?<\/tableColumn>)/g) ?? [];
    const at = shift.at - first;
    if (shift.count < 0) {
      columns.splice(Math.max(at, 0), Math.max(0, -shift.count + Math.min(at, 0)));
    } else if (at > 0 && at < columns.length) {
      const highest = Math.max(...columns.map((column) => Number(attributeOf(column, 'id'))));
      const added = Array.from({ length: shift.count }, (_, index) => {
        const number = highest + index + 1;
        return `<tableColumn id="${number}" name="${number}"/>`;
      });
      columns.splice(at, 0, ...added);
    }
    return `<tableColumns count="${columns.length}">${columns.join('')}</tableColumns>`;
  });
}
