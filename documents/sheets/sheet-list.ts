import type { ICellData, IWorkbookData } from '@univerjs/presets';
import { relationsPath } from '../package-relations.ts';
import { changePivotSources } from './pivot-sources.ts';
import { changeReferences, renameInFormula } from './references.ts';
import type { SheetPackage, SheetPart } from './sheet-package.ts';
import { attributeOf, changeFormulas, decodeXml, encodeXml } from './sheet-xml.ts';

const workbookPath = 'xl/workbook.xml';
const office = 'http://schemas.openxmlformats.org';

/**
 * Adds the user's new sheets. Until all sheets get their names, a new one goes by its number in the editor, since it may
 * have the name that another one had before. Answers the numbers that they have in the file.
 */
export function addSheets(file: SheetPackage, workbook: IWorkbookData): Map<string, string> {
  const known = new Set(file.sheets.map(({ id }) => id));
  const added = workbook.sheetOrder.filter((id) => !known.has(id));
  return new Map(added.map((id) => [id, `s${addSheet(file, id)}`]));
}

/** Removes sheets as the user did, and brings them into his order. */
export function arrangeSheets(file: SheetPackage, workbook: IWorkbookData) {
  for (const sheet of file.sheets.filter(({ id }) => !workbook.sheets[id])) {
    removeSheet(file, sheet);
    forgetSheet(workbook, sheet.name);
  }
  const hidden = new Map(workbook.sheetOrder.map((id) => [id, Boolean(workbook.sheets[id]?.hidden)]));
  writeOrder(file, workbook.sheetOrder, hidden);
}

/** All at once, since sheets can have changed their names with each other. */
export function renameSheets(file: SheetPackage, workbook: IWorkbookData) {
  const newNames = new Map<string, string>();
  for (const { id, name } of file.sheets) {
    const now = workbook.sheets[id]?.name;
    if (now && now !== name) newNames.set(name.toLowerCase(), now);
  }
  if (!newNames.size) return;
  const newName = (sheet: string) => newNames.get(sheet.toLowerCase());
  changeAllFormulas(file, (formula) => renameInFormula(formula, newName));
  const inTag = (tag: string, attribute: string) =>
    tag.replace(new RegExp(`(\\s${attribute}=")([^"]*)`), (whole, start: string, name: string) => {
      const now = newName(decodeXml(name));
      return now ? start + encodeXml(now) : whole;
    });
  changePivotSources(file, (tag) => inTag(tag, 'sheet'));
  file.change(workbookPath, (xml) => xml.replace(/<sheet\b[^>]*>/g, (tag) => inTag(tag, 'name')));
}

function writeOrder(file: SheetPackage, order: string[], hidden: Map<string, boolean>) {
  file.change(workbookPath, (xml) => {
    const tags = xml.match(/<sheet\b[^>]*>/g) ?? [];
    const idOf = (tag: string) => `s${attributeOf(tag, 'sheetId')}`;
    const places = new Map(order.map((id, at) => [id, at]));
    // Sheets that the editor doesn't show, such as charts, stay behind the one before them.
    let before = -1;
    const placed = tags.map((tag) => ({ tag, place: (before = places.get(idOf(tag)) ?? before) }));
    const sorted = placed
      .toSorted((one, other) => one.place - other.place)
      .map(({ tag }) => {
        const isHidden = /\bstate="(h|veryH)idden"/.test(tag);
        const wanted = hidden.get(idOf(tag)) ?? isHidden;
        if (wanted === isHidden) return tag;
        return wanted ? tag.replace('<sheet', '<sheet state="hidden"') : tag.replace(/ state="[^"]*"/, '');
      });
    if (sorted.join() === tags.join()) return xml;
    const newPlace = tags.map((tag) => sorted.findIndex((one) => idOf(one) === idOf(tag)));
    const moved = (name: string, tag: string) =>
      tag.replace(
        new RegExp(`\\b${name}="(\\d+)"`),
        (_attribute, at: string) => `${name}="${newPlace[Number(at)] ?? 0}"`
      );
    return xml
      .replace(/<sheets>[\s\S]*?<\/sheets>/, () => `<sheets>${sorted.join('')}</sheets>`)
      .replace(/<definedName\b[^>]*>/g, (tag) => moved('localSheetId', tag))
      .replace(/<workbookView\b[^>]*>/g, (tag) => moved('activeTab', moved('firstSheet', tag)));
  });
}

function addSheet(file: SheetPackage, name: string): number {
  const tags = file.read(workbookPath).match(/<sheet\b[^>]*>/g) ?? [];
  const number = Math.max(0, ...tags.map((tag) => Number(attributeOf(tag, 'sheetId')))) + 1;
  const part = `xl/worksheets/sheet-${number}.xml`;
  file.write(part, `<worksheet xmlns="${office}/spreadsheetml/2006/main"><sheetData/></worksheet>`);
  file.change('[Content_Types].xml', (xml) =>
    xml.replace(
      '</Types>',
      `<Override PartName="/${part}" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml"/>$&`
    )
  );
  const relation = file.relate(
    workbookPath,
    `${office}/officeDocument/2006/relationships/worksheet`,
    `/${part}`
  );
  file.change(workbookPath, (xml) =>
    xml.replace(
      '</sheets>',
      () => `<sheet name="${encodeXml(name)}" sheetId="${number}" ${relation}/></sheets>`
    )
  );
  return number;
}

function removeSheet(file: SheetPackage, { name, path, relationId }: SheetPart) {
  const index = (file.read(workbookPath).match(/<sheet\b[^>]*>/g) ?? []).findIndex((tag) =>
    tag.includes(`:id="${relationId}"`)
  );
  file.change(workbookPath, (xml) =>
    xml
      .replace(new RegExp(`<sheet\\b[^>]*:id="${relationId}"[^>]*>`), '')
      // Names of this sheet only go with it; those of later sheets count them anew.
      .replace(/<definedName\b([^>]*)>[^<]*<\/definedName>/g, (tag, attributes: string) => {
        const own = attributeOf(attributes, 'localSheetId');
        if (own === String(index)) return '';
        const place = own && Number(own) > index ? Number(own) - 1 : own;
        return tag.replace(/localSheetId="\d+"/, `localSheetId="${place}"`);
      })
      .replace(/<definedNames>\s*<\/definedNames>/, '')
      .replace(/\bactiveTab="\d+"/, 'activeTab="0"')
  );
  file.unrelate(workbookPath, relationId);
  file.remove(path);
  file.remove(relationsPath(path));
  changeAllFormulas(file, (formula) => withoutSheet(formula, name));
}

function changeAllFormulas(file: SheetPackage, change: (formula: string) => string) {
  for (const part of [...file.sheets.map(({ path }) => path), ...file.partsNamingCells])
    file.change(part, (xml) => changeFormulas(xml, change));
}

const withoutSheet = (formula: string, name: string) =>
  changeReferences(formula, (range, sheet) => (sheet === name ? undefined : range));

/** The editor leaves the formulas that used the sheet as they were. Another one may have its name since. */
function forgetSheet(workbook: IWorkbookData, name: string) {
  if (Object.values(workbook.sheets).some((sheet) => sheet.name === name)) return;
  for (const { cellData } of Object.values(workbook.sheets)) {
    for (const row of Object.values(cellData ?? {})) {
      for (const cell of Object.values(row as Record<number, ICellData | null>)) {
        if (cell?.f) cell.f = withoutSheet(cell.f, name);
      }
    }
  }
}
