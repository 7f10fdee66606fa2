/** Sheets are too large for a tree: 50,000 cells are found by patterns in a third of a second. */
export const rowPattern = /<row\b([^>]*?)(?:\/>|>([\s\S]*?)<\/row>)/g;
export const cellPattern = /<c\b([^>]*?)(?:\/>|>([\s\S]*?)<\/c>)/g;
export const formulaPattern = /<f\b([^>]*?)(?:\/>|>([\s\S]*?)<\/f>)/;

export const attributeOf = (tag: string, name: string) =>
  new RegExp(`(?<![\\w:])${name}="([^"]*)"`).exec(tag)?.[1];

export function withAttribute(attributes: string, name: string, value: string | undefined) {
  const rest = attributes.replace(new RegExp(`\\s(?<![\\w:])${name}="[^"]*"`), '');
  return value === undefined ? rest : `${rest} ${name}="${value}"`;
}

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
