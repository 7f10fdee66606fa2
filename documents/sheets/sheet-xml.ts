import { cellAddress, cellPlace, shiftRange, type Shift } from './references.ts';

/** Sheets are too large for a tree: 50,000 cells are found by patterns in a third of a second. */
export const rowPattern = /<row\b([^>]*?)(?:\/>|>([\s\S]*?)<\/row>)/g;
export const cellPattern = /<c\b([^>]*?)(?:\/>|>([\s\S]*?)<\/c>)/g;
/** The texts that the cells of all sheets share. */
export const sharedTextPattern = /<si\b[^>]*?(?:\/>|>([\s\S]*?)<\/si>)/g;
export const formulaPattern = /<f\b([^>]*?)(?:\/>|>([\s\S]*?)<\/f>)/;

/** The cells of a link or rule. Newer rules name theirs in an element of their own. */
const ownCells = /(\s(?:sq)?ref="|<xm:sqref>)([^"<]*)/;
export const cellsOf = (item: string) => ownCells.exec(item)?.[2]?.split(/\s+/).filter(Boolean) ?? [];
export const withCells = (item: string, cells: string[]) =>
  item.replace(ownCells, (_cells, start: string) => start + cells.join(' '));

/** Rules colour cells, or say what may be typed into them. */
const rule = String.raw`<((?:\w+:)?(?:conditionalFormatting|dataValidation))\b[^>]*(?<!/)>[\s\S]*?</\1>`;
const ruleOrFormula = new RegExp(
  rule +
    String.raw`|(<(?:cx?:f|f|formula|formula1|formula2|xm:f|definedName)\b[^>]*>)([^<]+)` +
    String.raw`|(<hyperlink\b[^>]*\slocation=")([^"]+)`,
  'g'
);

/**
 * Changes all that names cells: in cells, rules, names and charts, and as the place that a link leads to. `change` gets
 * the tag before the formula, too, and of a rule the cells that it is for: its formula is written for the first of them.
 */
export function changeFormulas(
  xml: string,
  change: (formula: string, ruled: string[] | undefined, tag: string) => string,
  ruled?: string[]
): string {
  return xml.replace(ruleOrFormula, (whole: string, ...parts: (string | undefined)[]) => {
    const [isRule, start = parts[3]!, text = parts[4]!] = parts;
    if (isRule) {
      const [tag] = /^<[^>]*>/.exec(whole)!;
      return tag + changeFormulas(whole.slice(tag.length), change, cellsOf(whole));
    }
    const formula = decodeXml(text);
    const changed = change(formula, ruled, start);
    return changed === formula ? whole : start + encodeXml(changed);
  });
}

export const attributeOf = (tag: string, name: string) =>
  new RegExp(`(?<![\\w:])${name}="([^"]*)"`).exec(tag)?.[1];

export function withAttribute(attributes: string, name: string, value: string | undefined) {
  const rest = attributes.replace(new RegExp(`\\s(?<![\\w:])${name}="[^"]*"`), '');
  return value === undefined ? rest : `${rest} ${name}="${value}"`;
}

/** Rows and cells may leave out where they stand; then they follow the one before. */
export function withAddresses(xml: string): string {
  if (!/<(?:row|c)(?=[\s/>])(?![^>]*\sr=)/.test(xml)) return xml;
  let row = 0;
  return xml.replace(rowPattern, (whole: string, attributes: string, cells: string | undefined) => {
    row = Number(attributeOf(attributes, 'r') ?? row + 1);
    let column = -1;
    const placed = cells?.replace(cellPattern, (cell: string, cellAttributes: string) => {
      const address = attributeOf(cellAttributes, 'r');
      column = address ? cellPlace(address).column : column + 1;
      return address ? cell : `<c r="${cellAddress(row - 1, column)}"${cell.slice('<c'.length)}`;
    });
    const start = `<row${withAttribute(attributes, 'r', String(row))}`;
    return placed === undefined ? `${start}/>` : `${start}>${placed}</row>`;
  });
}

/**
 * Changes the rows at these places, counted from 0. `edit` gets a row's attributes and cells, and answers the new
 * ones; where the sheet has no such row yet, there are no cells.
 */
export function editRows(
  xml: string,
  places: Iterable<number>,
  edit: (place: number, attributes: string, cells: string) => [attributes: string, cells: string]
): string {
  const data = /<sheetData\b([^>]*?)(?:\/>|>([\s\S]*)<\/sheetData>)/.exec(xml);
  if (!data) throw new Error('The sheet has no room for cells');
  const rows = new Map(
    Array.from((data[2] ?? '').matchAll(rowPattern), (row) => [Number(attributeOf(row[1]!, 'r')) - 1, row])
  );
  const written = new Map(Array.from(rows, ([place, [row]]) => [place, row]));
  for (const place of places) {
    const [, attributes = ` r="${place + 1}"`, before = ''] = rows.get(place) ?? [];
    const [start, cells] = edit(place, attributes, before);
    written.set(place, cells ? `<row${start}>${cells}</row>` : `<row${start}/>`);
  }
  const inOrder = [...written].sort(([one], [other]) => one - other).map(([, row]) => row);
  const end = data.index + data[0].length;
  return `${xml.slice(0, data.index)}<sheetData${data[1]}>${inOrder.join('')}</sheetData>${xml.slice(end)}`;
}

/** Changes what a sheet says behind its cells, of which there can be many. */
export function changeRest(xml: string, change: (rest: string) => string): string {
  const start = Math.max(0, xml.indexOf('</sheetData>'));
  return xml.slice(0, start) + change(xml.slice(start));
}

/** Changes the cells of a row. Each goes by its column. */
export function editCells(row: string, edit: (cells: Map<number, string>) => void): string {
  const cells = new Map(
    Array.from(row.matchAll(cellPattern), ([cell, attributes = '']) => [
      cellPlace(attributeOf(attributes, 'r') ?? 'A1').column,
      cell
    ])
  );
  edit(cells);
  return [...cells]
    .sort(([one], [other]) => one - other)
    .map(([, cell]) => cell)
    .join('');
}

/** Removed ranges leave nothing behind in their place. */
export const shiftRanges = (xml: string, shift: Shift) =>
  xml.replace(
    /((?<![\w:])(?:ref|sqref|activeCell)="|<xm:sqref>)(\$?[A-Z]+\$?\d+[^"<]*)/g,
    (_tag, start: string, ranges: string) =>
      start +
      ranges
        .split(' ')
        .flatMap((range) => shiftRange(range, shift) ?? [])
        .join(' ')
  );

const entities: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

export const decodeXml = (text: string) =>
  text.replace(/&(?:#x([0-9a-f]+)|#(\d+)|(\w+));/gi, (whole, hex, decimal, name) => {
    if (hex) return String.fromCodePoint(parseInt(hex as string, 16));
    return decimal ? String.fromCodePoint(Number(decimal)) : (entities[name as string] ?? whole);
  });

export const encodeXml = (text: string) =>
  text
    // Other control characters are not allowed in XML at all.
    // eslint-disable-next-line no-control-regex
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f]/g, '')
    .replace(/[&<>"]/g, (sign) => ({ '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' })[sign]!);

/** Files write some signs by their numbers, such as "_x000D_". Where somebody has typed just that, its first line is one. */
export const encodeText = (text: string) => encodeXml(text.replace(/_(?=x[0-9A-F]{4}_)/g, '_x005F_'));

/** All texts in it, one after another, without the readings that stand above Asian signs. */
export function textIn(xml: string): string {
  const texts = xml.replace(/<rPh\b[\s\S]*?<\/rPh>/g, '').matchAll(/<t\b[^>]*>([\s\S]*?)<\/t>/g);
  const text = decodeXml(Array.from(texts, ([, one]) => one).join(''));
  return text.replace(/_x([0-9A-F]{4})_/g, (_sign, code: string) => String.fromCharCode(parseInt(code, 16)));
}

/** The order in which the parts of a sheet have to stand. */
const order =
  `sheetPr dimension sheetViews sheetFormatPr cols sheetData sheetCalcPr sheetProtection protectedRanges
  scenarios autoFilter sortState dataConsolidate customSheetViews mergeCells phoneticPr conditionalFormatting
  dataValidations hyperlinks printOptions pageMargins pageSetup headerFooter rowBreaks colBreaks customProperties
  cellWatches ignoredErrors smartTags drawing legacyDrawing legacyDrawingHF drawingHF picture oleObjects controls
  webPublishItems tableParts extLst`.split(/\s+/);

/** Puts an element of a sheet into its place, instead of the one that stands there. Empty takes it away. */
export function placeElement(sheet: string, name: string, element: string): string {
  const rest = sheet.replace(new RegExp(`<${name}\\b(?:[^>]*/>|[^>]*>[\\s\\S]*?</${name}>)`), '');
  const following = order.slice(order.indexOf(name) + 1).join('|');
  const dataEnd =
    order.indexOf(name) > order.indexOf('sheetData') ? rest.search(/<\/sheetData>|<sheetData\s*\/>/) : 0;
  const place = rest.slice(dataEnd + 1).search(new RegExp(`<(?:${following})\\b|</worksheet>`)) + dataEnd + 1;
  return rest.slice(0, place) + element + rest.slice(place);
}
