import type { ICellData, IWorkbookData } from '@univerjs/presets';
import { changeReferences } from './references.ts';
import { relationsPath } from '../package-relations.ts';
import type { SheetPackage } from './sheet-package.ts';
import { attributeOf, decodeXml, encodeXml } from './sheet-xml.ts';

const workbookPath = 'xl/workbook.xml';
const spreadsheet = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const relationship = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';

/** Adds and removes sheets as the user did, and brings them into his order. */
export function arrangeSheets(file: SheetPackage, workbook: IWorkbookData) {
  const before = file.sheets;
  const isKept = (id: string) => workbook.sheets[id] !== undefined;
  const added = workbook.sheetOrder.filter((id) => !before.some((sheet) => sheet.id === id));
  for (const sheet of before.filter(({ id }) => !isKept(id))) {
    removeSheet(file, sheet);
    forgetSheet(workbook, sheet.name);
  }
  const numbers = new Map(added.map((id) => [id, addSheet(file, workbook.sheets[id]?.name ?? id)]));
  // From here on a new sheet goes by the number that it has in the file.
  for (const [id, number] of numbers) {
    workbook.sheets[`s${number}`] = { ...workbook.sheets[id], id: `s${number}` };
  }
  const order = workbook.sheetOrder.map((id) => (numbers.has(id) ? `s${numbers.get(id)}` : id));
  const hidden = new Map(order.map((id) => [id, Boolean(workbook.sheets[id]?.hidden)]));
  writeOrder(file, order, hidden);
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
  const target = `worksheets/sheet-${number}.xml`;
  const id = `rIdSheet${number}`;
  file.write(`xl/${target}`, `<worksheet xmlns="${spreadsheet}"><sheetData/></worksheet>`);
  const add = (path: string, end: string, element: string) =>
    file.change(path, (xml) => xml.replace(end, () => element + end));
  add(
    '[Content_Types].xml',
    '</Types>',
    `<Override PartName="/xl/${target}" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml"/>`
  );
  add(
    relationsPath(workbookPath),
    '</Relationships>',
    `<Relationship Id="${id}" Type="${relationship}/worksheet" Target="${target}"/>`
  );
  add(
    workbookPath,
    '</sheets>',
    `<sheet xmlns:r="${relationship}" name="${encodeXml(name)}" sheetId="${number}" r:id="${id}"/>`
  );
  return number;
}

function removeSheet(file: SheetPackage, { name, path, relationId }: SheetPackage['sheets'][number]) {
  const toNowhere = (formula: string) => encodeXml(withoutSheet(decodeXml(formula), name));
  const index = (file.read(workbookPath).match(/<sheet\b[^>]*>/g) ?? []).findIndex((tag) =>
    tag.includes(`:id="${relationId}"`)
  );
  file.change(workbookPath, (xml) =>
    xml
      .replace(new RegExp(`<sheet\\b[^>]*:id="${relationId}"[^>]*>`), '')
      // Names of this sheet only go with it; those of later sheets count them anew.
      .replace(
        /<definedName\b([^>]*)>([^<]*)<\/definedName>/g,
        (tag, attributes: string, formula: string) => {
          const own = attributeOf(attributes, 'localSheetId');
          if (own === String(index)) return '';
          const place = own && Number(own) > index ? Number(own) - 1 : own;
          const renumbered = attributes.replace(/localSheetId="\d+"/, `localSheetId="${place}"`);
          return `<definedName${renumbered}>${toNowhere(formula)}</definedName>`;
        }
      )
      .replace(/<definedNames>\s*<\/definedNames>/, '')
      .replace(/\bactiveTab="\d+"/, 'activeTab="0"')
  );
  file.change(relationsPath(workbookPath), (xml) =>
    xml.replace(new RegExp(`<Relationship\\b[^>]*\\bId="${relationId}"[^>]*>`), '')
  );
  file.remove(path);
  file.remove(relationsPath(path));
  for (const sheet of file.sheets) {
    file.change(sheet.path, (xml) =>
      xml.replace(
        /(<f\b[^>]*>)([^<]+)</g,
        (_tag, start: string, formula: string) => `${start}${toNowhere(formula)}<`
      )
    );
  }
}

const withoutSheet = (formula: string, name: string) =>
  changeReferences(formula, (range, sheet) => (sheet === name ? undefined : range));

/** The editor leaves the formulas that used the sheet as they were. */
function forgetSheet(workbook: IWorkbookData, name: string) {
  for (const { cellData } of Object.values(workbook.sheets)) {
    for (const row of Object.values(cellData ?? {})) {
      for (const cell of Object.values(row as Record<number, ICellData | null>)) {
        if (cell?.f) cell.f = withoutSheet(cell.f, name);
      }
    }
  }
}
