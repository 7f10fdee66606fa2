import { withItem, withoutEmptyLists } from './links-and-rules.ts';
import { cellPlace, shiftedIndex, type Shift } from './references.ts';
import type { SheetPackage, SheetPart } from './sheet-package.ts';
import { attributeOf, cellsOf, changeRest, shiftRanges, withAttribute, withCells } from './sheet-xml.ts';
import { tablesOf } from './table-references.ts';

/** Rows or columns came or went. A table without its head goes on without one, and needs a row of its own to stay. */
export function shiftTables(file: SheetPackage, sheet: SheetPart, shift: Shift) {
  for (const { part, row, lastRow, hasHead, hasTotals } of tablesOf(file, sheet)) {
    const isGone = (line: number) => shift.axis === 'row' && shiftedIndex(line, shift) === undefined;
    const [losesHead, losesTotals] = [hasHead && isGone(row), hasTotals && isGone(lastRow)];
    file.change(part, (xml) => {
      const kept = xml.replace(/(<table\b)([^>]*)/, (_tag, start: string, attributes: string) => {
        const head = losesHead ? withAttribute(attributes, 'headerRowCount', '0') : attributes;
        return start + (losesTotals ? withAttribute(head, 'totalsRowCount', undefined) : head);
      });
      return shiftTable(losesHead ? kept.replace(filter, '') : kept, shift);
    });
    const [cells] = cellsOf(file.read(part));
    const [first = 0, last = first] = cells?.split(':').map((cell) => cellPlace(cell).row) ?? [];
    const others = Number(hasHead && !losesHead) + Number(hasTotals && !losesTotals);
    if (!cells || last - first < others) takeTable(file, sheet, part);
  }
}

const filter = /<autoFilter\b(?:[^>]*\/>|[\s\S]*?<\/autoFilter>)/;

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

/** Tables follow their cells when these go elsewhere. `placeOf` answers only for these. */
export function moveTables(
  file: SheetPackage,
  from: SheetPart,
  to: SheetPart,
  placeOf: (cells: string) => string | undefined
) {
  for (const { part } of tablesOf(file, from)) {
    if (!placeOf(cellsOf(file.read(part))[0] ?? '')) continue;
    file.change(part, (xml) =>
      xml.replace(/<(?:table|autoFilter|sortState|sortCondition)\b[^>]*>/g, (tag) =>
        withCells(
          tag,
          cellsOf(tag).map((cells) => placeOf(cells) ?? cells)
        )
      )
    );
    if (from === to) continue;
    const relation = file.relateAlike(from.path, relationTo(file, from, part), to.path);
    takeTable(file, from, part);
    file.change(to.path, (xml) => withItem(xml, `<tablePart ${relation}/>`));
  }
}

const relationTo = (file: SheetPackage, sheet: SheetPart, part: string) =>
  [...file.relations(sheet.path)].find(([, target]) => target === part)![0];

/** The sheet has the table no longer. */
function takeTable(file: SheetPackage, sheet: SheetPart, part: string) {
  const id = relationTo(file, sheet, part);
  file.change(sheet.path, (xml) =>
    changeRest(xml, (rest) =>
      withoutEmptyLists(rest.replace(new RegExp(`<tablePart\\b[^>]*:id="${id}"[^>]*>`), ''))
    )
  );
  file.unrelate(sheet.path, id);
}
