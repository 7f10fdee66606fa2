import { changeReferences, formulaForSome, quotedSheet } from './references.ts';
import type { SheetPackage, SheetPart } from './sheet-package.ts';
import { cellsOf, changeFormulas, changeRest, placeElement, withCells } from './sheet-xml.ts';

/** What a sheet says of cells in lists behind them. Newer rules have a prefix. */
const items =
  /<((?:x14:)?(?:hyperlink|conditionalFormatting|dataValidation|protectedRange|ignoredError))\b(?:[^>]*\/>|[^>]*>[\s\S]*?<\/\1>)/g;
const isLink = (item: string) => item.startsWith('<hyperlink');

/** What colours cells, or says what may be typed into them. Some programs name a rule in two lists: these stay whole. */
const isRule = (item: string) =>
  /^<(?:conditionalFormatting|(?:x14:)?dataValidation)\b/.test(item) && !item.includes('<x14:id>');

/**
 * Where only some cells of a rule go elsewhere, it becomes two, each written for the first of its cells. `copied` answers
 * which cells of a range take a rule along that stays where it is.
 */
export const partRules = (
  xml: string,
  isGone: (cells: string) => boolean,
  copied?: (cells: string) => string | undefined
) =>
  changeRest(xml, (rest) =>
    rest.replace(items, (item) => {
      const all = cellsOf(item);
      const gone = copied && isRule(item) ? all.flatMap((cells) => copied(cells) ?? []) : all.filter(isGone);
      const parts = [all.filter((cells) => !isGone(cells)), gone];
      if (parts.some((cells) => !cells.length)) return item;
      const forSome = (some: string[]) =>
        changeFormulas(item, (formula) => formulaForSome(formula, all, some));
      return parts.map((some) => withCells(forSome(some), some)).join('');
    })
  );

/** Links and rules follow cells that went elsewhere. `placeOf` answers only for these. */
export function moveLinksAndRules(
  file: SheetPackage,
  from: SheetPart,
  to: SheetPart,
  placeOf: (cells: string) => string | undefined
) {
  const moved: string[] = [];
  const withoutMoved = (rest: string) =>
    rest.replace(items, (item) => {
      const places = cellsOf(item).flatMap((cells) => placeOf(cells) ?? []);
      if (!places.length) return item;
      moved.push(withCells(item, places));
      return '';
    });
  file.change(from.path, (xml) => changeRest(xml, (rest) => withoutEmptyLists(withoutMoved(rest))));

  // A cell has one link.
  const links = new Set(moved.filter(isLink).flatMap(cellsOf));
  const isReplaced = (item: string) => isLink(item) && links.has(cellsOf(item)[0]!);
  const added = from === to ? moved : moved.map((item) => inOtherSheet(file, item, from, to));
  file.change(to.path, (xml) =>
    changeRest(xml, (rest) =>
      added.reduce(
        withItem,
        rest.replace(items, (item) => (isReplaced(item) ? '' : item))
      )
    )
  );
}

/** Rules name cells of their own sheet without it, and links lead to what their sheet knows by a number. */
const inOtherSheet = (file: SheetPackage, item: string, from: SheetPart, to: SheetPart) =>
  changeFormulas(item, (formula) =>
    changeReferences(formula, (cells, sheet) => (sheet ? cells : `${quotedSheet(from.name)}!${cells}`))
  ).replace(/^<hyperlink\b[^>]*\s\w+:id="([^"]*)"[^>]*>/, (link, id: string) =>
    link
      .replace(/\s(?:xmlns:r|\w+:id)="[^"]*"/g, '')
      .replace('<hyperlink', () => `<hyperlink ${file.relateAlike(from.path, id, to.path)}`)
  );

const emptyList =
  /<(mergeCells|hyperlinks|dataValidations|protectedRanges|ignoredErrors|tableParts|x14:\w+s|ext|extLst)\b[^>]*(?<!\/)>\s*<\/\1>/g;
/** An extension holds a list, and a list of extensions these. */
export const withoutEmptyLists = (xml: string) =>
  xml.replace(emptyList, '').replace(emptyList, '').replace(emptyList, '');

const extensions: Record<string, string> = {
  'x14:conditionalFormattings': '{78C0D931-6437-407d-A8EE-F0AAD7539E65}',
  'x14:dataValidations': '{CCE6A557-97BC-4b89-ADB6-D9C93CAAB3DF}'
};
const extended = 'http://schemas.microsoft.com/office';

/** Adds an element to its list in a sheet. */
export function withItem(xml: string, element: string): string {
  const [, name = ''] = /^<([\w:]+)/.exec(element)!;
  if (name === 'conditionalFormatting') {
    // They stand in the sheet without a list.
    const [first = ''] = /<conditionalFormatting\b[\s\S]*?<\/conditionalFormatting>/.exec(xml) ?? [];
    return placeElement(xml, name, first + element);
  }
  const list = `${name}s`;
  const end = `</${list}>`;
  if (xml.includes(end)) return xml.replace(end, () => element + end);
  const written = `<${list}>${element}${end}`;
  if (!name.startsWith('x14:')) return placeElement(xml, list, written);
  const extension =
    `<ext uri="${extensions[list]}" xmlns:x14="${extended}/spreadsheetml/2009/9/main" ` +
    `xmlns:xm="${extended}/excel/2006/main">${written}</ext>`;
  return xml.replace(/(?:<\/extLst>\s*)?<\/worksheet>/, (last) =>
    last.startsWith('</extLst>') ? extension + last : `<extLst>${extension}</extLst>${last}`
  );
}
