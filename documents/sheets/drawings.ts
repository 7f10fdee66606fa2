import { columnPixels, rowPixels } from './read-workbook.ts';
import { cellAddress, cellPlace, shiftedIndex, type Axis, type Shift } from './references.ts';
import type { SheetPackage, SheetPart } from './sheet-package.ts';
import { attributeOf, placeElement } from './sheet-xml.ts';

const office = 'http://schemas.openxmlformats.org';

/** Pictures, charts and shapes lie above the cells: from one corner to another, or from one on in a size of their own. */
const drawingPattern = /<((?:\w+:)?(?:twoCell|oneCell)Anchor)\b[^>]*>[\s\S]*?<\/\1>/g;
/** A drawing can be told to stay where it is, or to keep its size, whatever happens to the cells. */
const isFixed = (drawing: string) => /^<[^>]*\seditAs="absolute"/.test(drawing);
const keepsSize = (drawing: string) => /^<[^>]*\seditAs="oneCell"/.test(drawing);

/** A row or column, and how far in it the corner lies. */
type Corner = { index: number; offset: number };
type End = 'from' | 'to';

const cornerPattern = (end: End, axis: Axis) =>
  new RegExp(
    `(<(?:\\w+:)?${end}>[\\s\\S]*?<(?:\\w+:)?${axis === 'row' ? 'row' : 'col'}>)(\\d+)(<[\\s\\S]*?Off>)(-?\\d+)`
  );

function cornerOf(drawing: string, end: End, axis: Axis): Corner | undefined {
  const [, , index, , offset] = cornerPattern(end, axis).exec(drawing) ?? [];
  return index === undefined ? undefined : { index: Number(index), offset: Number(offset) };
}

const withCorner = (drawing: string, end: End, axis: Axis, { index, offset }: Corner) =>
  drawing.replace(
    cornerPattern(end, axis),
    (_tag, start: string, _index, between: string) => start + index + between + offset
  );

const moveBy = (drawing: string, axis: Axis, by: number) =>
  (['from', 'to'] as const).reduce((moved, end) => {
    const corner = cornerOf(moved, end, axis);
    return corner ? withCorner(moved, end, axis, { ...corner, index: corner.index + by }) : moved;
  }, drawing);

function partOfDrawings(file: SheetPackage, sheet: SheetPart) {
  const [, id = ''] = /<drawing\b[^>]*:id="([^"]*)"/.exec(file.read(sheet.path)) ?? [];
  return file.relations(sheet.path).get(id);
}

/** Rows or columns came or went. */
export function shiftDrawings(file: SheetPackage, sheet: SheetPart, shift: Shift) {
  const part = partOfDrawings(file, sheet);
  if (!part) return;
  file.change(part, (xml) =>
    xml.replace(drawingPattern, (drawing) => (isFixed(drawing) ? drawing : shiftDrawing(drawing, shift)))
  );
}

function shiftDrawing(drawing: string, shift: Shift) {
  const { axis, at } = shift;
  const shifted = (corner: Corner | undefined): Corner | undefined => {
    if (!corner) return;
    const index = shiftedIndex(corner.index, shift);
    return index === undefined ? { index: at, offset: 0 } : { ...corner, index };
  };
  const from = cornerOf(drawing, 'from', axis);
  const [first, last] = [shifted(from), shifted(cornerOf(drawing, 'to', axis))];
  if (!from || !first) return drawing;
  // The editor doesn't show what lies above removed rows: it stays as large as it was, instead of vanishing.
  const isFlat = last && (last.index - first.index || last.offset - first.offset) <= 0;
  return last && !isFlat && !keepsSize(drawing)
    ? withCorner(withCorner(drawing, 'from', axis, first), 'to', axis, last)
    : withCorner(moveBy(drawing, axis, first.index - from.index), 'from', axis, first);
}

/** Drawings follow the cells under them when all of these go elsewhere. `placeOf` answers only for such cells. */
export function moveDrawings(
  file: SheetPackage,
  from: SheetPart,
  to: SheetPart,
  placeOf: (cells: string) => string | undefined
) {
  const part = partOfDrawings(file, from);
  if (!part) return;
  const sizeOf = readSizes(file.read(from.path));
  const moved: string[] = [];
  const others = file.read(part).replace(from === to ? drawingPattern : movableDrawings, (drawing) => {
    const cells = cellsUnder(drawing, sizeOf);
    const place = cells && placeOf(cells);
    if (!place) return drawing;
    const [was, is] = [cellPlace(cells), cellPlace(place)];
    const placed = moveBy(moveBy(drawing, 'row', is.row - was.row), 'column', is.column - was.column);
    if (from === to) return placed;
    moved.push(placed);
    return '';
  });
  if (moved.length) addDrawings(file, part, moved.join(''), to);
  file.write(part, others);
}

/** What has a frame for other programs around it, such as a button, is named in other parts of its sheet, too. */
const movableDrawings = new RegExp(
  `<mc:AlternateContent\\b[\\s\\S]*?</mc:AlternateContent>|${drawingPattern.source}`,
  'g'
);

type SizeOf = (axis: Axis, index: number) => number;

/** The range that a drawing covers. */
function cellsUnder(drawing: string, sizeOf: SizeOf): string | undefined {
  if (isFixed(drawing) || drawing.startsWith('<mc:')) return;
  const [top, left] = [cornerOf(drawing, 'from', 'row'), cornerOf(drawing, 'from', 'column')];
  if (!top || !left) return;
  const lastIn = (axis: Axis, { index, offset }: Corner) => {
    const end = cornerOf(drawing, 'to', axis);
    // What ends at the border of a cell doesn't reach into it.
    if (end) return end.offset > 0 ? end.index : Math.max(index, end.index - 1);
    const size = new RegExp(`<(?:\\w+:)?ext\\b[^>]*\\sc${axis === 'row' ? 'y' : 'x'}="(\\d+)"`).exec(drawing);
    let [last, rest] = [index, offset + Number(size?.[1] ?? 0)];
    while (rest > sizeOf(axis, last)) rest -= sizeOf(axis, last++);
    return last;
  };
  const first = cellAddress(top.index, left.index);
  return `${first}:${cellAddress(lastIn('row', top), lastIn('column', left))}`;
}

/** How drawings measure: a pixel has as many of their units. */
const unitsInPixel = 9525;

function readSizes(xml: string): SizeOf {
  const usual = /<sheetFormatPr\b[^>]*>/.exec(xml)?.[0] ?? '';
  const columns = xml.match(/<col\b[^>]*>/g) ?? [];
  const rows = Array.from(xml.matchAll(/<row\b[^>]*\sht="[^>]*>/g), ([tag]) => tag);
  const heights = new Map(rows.map((tag) => [Number(attributeOf(tag, 'r')) - 1, attributeOf(tag, 'ht')]));
  return (axis, index) => {
    const height = heights.get(index) ?? attributeOf(usual, 'defaultRowHeight') ?? '15';
    // Hidden rows can be 0 high, up to the end of the sheet.
    if (axis === 'row') return Math.max(rowPixels(height), 1) * unitsInPixel;
    const column = columns.find(
      (tag) => Number(attributeOf(tag, 'min')) - 1 <= index && index < Number(attributeOf(tag, 'max'))
    );
    const width = attributeOf(column ?? '', 'width') ?? attributeOf(usual, 'defaultColWidth') ?? '9.14';
    return columnPixels(width) * unitsInPixel;
  };
}

const rootPattern = /<((?:\w+:)?wsDr)\b([^>]*?)\/?>/;

/** Brings drawings into another sheet, with the pictures and charts that they name. */
function addDrawings(file: SheetPackage, source: string, drawings: string, to: SheetPart) {
  const [, root, namespaces = ''] = rootPattern.exec(file.read(source))!;
  let part = partOfDrawings(file, to);
  if (!part) {
    part = file.addLike(source, `<${root}${namespaces}></${root}>`);
    const relation = file.relate(to.path, `${office}/officeDocument/2006/relationships/drawing`, `/${part}`);
    file.change(to.path, (xml) => placeElement(xml, 'drawing', `<drawing ${relation}/>`));
  }
  const target = part;
  const named = file.relations(source);
  const highest = Math.max(
    0,
    ...Array.from(file.read(target).matchAll(/cNvPr\b[^>]*?\sid="(\d+)"/g), ([, id]) => Number(id))
  );
  const added = drawings
    .replace(/(\s\w+:\w+=")([^"]+)(?=")/g, (whole, start: string, id: string) =>
      named.has(id) ? start + /rId\d+/.exec(file.relateAlike(source, id, target))![0] : whole
    )
    // Shapes go by their numbers; lines between them name these.
    .replace(
      /((?:cNvPr|stCxn|endCxn)\b[^>]*?\sid=")(\d+)/g,
      (_tag, start: string, id: string) => start + (Number(id) + highest)
    );
  file.change(target, (xml) =>
    xml
      .replace(rootPattern, (tag, name: string, known: string) => {
        const missing = (namespaces.match(/\sxmlns(?::\w+)?="[^"]*"/g) ?? []).filter(
          (namespace) => !known.includes(namespace.slice(0, namespace.indexOf('"')))
        );
        return `<${name}${known}${missing.join('')}>${tag.endsWith('/>') ? `</${name}>` : ''}`;
      })
      .replace(/(?=<\/(?:\w+:)?wsDr>)/, () => added)
  );
}
