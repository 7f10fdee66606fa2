import { strFromU8, strToU8 } from 'fflate';
import type { Parts } from '../package-relations.ts';
import { editedParts } from './paragraph-ids.ts';

/** A list that came with pasted text; it counts from `start`, and `end` follows each number. */
export type NewList = {
  number: number;
  /** Such as "lowerLetter", as the file calls it. */
  format: string;
  end: string;
  level: number;
  start: number;
};

type Definition = { id: string; format: string; text: (level: number) => string };

const numbered = (end: string) => (level: number) => `%${level + 1}${end}`;
/** The numbers that the editor gives to lists the user makes, whatever the document calls so. */
const editorLists = [
  { number: 1, id: '5645AA01', format: 'bullet', text: (level: number) => ['•', '◦', '▪'][level % 3]! },
  { number: 2, id: '5645AA02', format: 'decimal', text: numbered('.') }
];
const path = 'word/numbering.xml';
const namespace = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';

/** Frees the editor's two numbers for bullets and figures: the document's own lists move to others. */
export function reserveEditorLists(parts: Parts) {
  let xml = parts[path] ? strFromU8(parts[path]) : addNumbering(parts);
  if (editorLists.every(({ id }) => xml.includes(`w:nsid w:val="${id}"`))) return;
  const free = Math.max(2, ...numbersIn(xml)) + 1;

  const moved = (number: string) => (number === '1' || number === '2' ? free + Number(number) - 1 : number);
  xml = xml.replace(
    /(<w:num\b[^>]*w:numId=")(\d+)/g,
    (_tag, start: string, number: string) => start + moved(number)
  );
  for (const name of Object.keys(parts).filter((part) => /^word\/[^/]+\.xml$/.test(part) && part !== path)) {
    const text = strFromU8(parts[name]!);
    if (!/<w:numId w:val="[12]"/.test(text)) continue;
    parts[name] = strToU8(
      text.replace(/(<w:numId w:val=")(\d+)/g, (_tag, start: string, number: string) => start + moved(number))
    );
  }

  parts[path] = strToU8(withLists(xml, editorLists));
}

/** Defines the pasted lists that are still there. */
export function addLists(parts: Parts, lists: NewList[]) {
  const text = Object.entries(parts)
    .filter(([name]) => editedParts.test(name))
    .map(([, part]) => strFromU8(part))
    .join('');
  const used = lists.filter(({ number }) => text.includes(`<w:numId w:val="${number}"/>`));
  if (used.length === 0) return;
  const entries = used.map(({ number, format, end, level, start }) => ({
    number,
    id: (0x5645aa00 + number).toString(16).toUpperCase(),
    format,
    text: numbered(end),
    first: `<w:lvlOverride w:ilvl="${level}"><w:startOverride w:val="${start}"/></w:lvlOverride>`
  }));
  parts[path] = strToU8(withLists(strFromU8(parts[path]!), entries));
}

const numbersIn = (xml: string) =>
  Array.from(xml.matchAll(/<w:num\b[^>]*w:numId="(\d+)"/g), ([, number]) => Number(number));

function withLists(xml: string, lists: (Definition & { number: number; first?: string })[]) {
  const abstracts = Array.from(xml.matchAll(/w:abstractNumId="(\d+)"/g), ([, number]) => Number(number));
  const free = Math.max(-1, ...abstracts) + 1;
  const definitions = lists.map((list, at) => definition(list, free + at));
  const entries = lists.map(
    ({ number, first = '' }, at) =>
      `<w:num w:numId="${number}"><w:abstractNumId w:val="${free + at}"/>${first}</w:num>`
  );
  // All definitions stand before the first list that uses one, and some programs write more behind the last.
  const firstList = xml.search(/<w:num\b|<w:numIdMacAtCleanup|<\/w:numbering>/);
  return xml.slice(0, firstList) + definitions.join('') + entries.join('') + xml.slice(firstList);
}

function definition({ id, format, text }: Definition, number: number) {
  const levels = Array.from({ length: 9 }, (_, level) => {
    const indent = `<w:pPr><w:ind w:left="${720 * (level + 1)}" w:hanging="360"/></w:pPr>`;
    return `<w:lvl w:ilvl="${level}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text(level)}"/><w:lvlJc w:val="left"/>${indent}</w:lvl>`;
  });
  return `<w:abstractNum w:abstractNumId="${number}"><w:nsid w:val="${id}"/><w:multiLevelType w:val="hybridMultilevel"/>${levels.join('')}</w:abstractNum>`;
}

function addNumbering(parts: Parts) {
  const relations = 'word/_rels/document.xml.rels';
  const types = '[Content_Types].xml';
  // A document without styles and pictures may have none.
  const none = '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"/>';
  const known = parts[relations]?.length ? strFromU8(parts[relations]) : none;
  parts[relations] = strToU8(known.replace(/(<Relationships\b[^>]*)\/>/, '$1></Relationships>'));
  const insert = (name: string, end: string, entry: string) => {
    parts[name] = strToU8(strFromU8(parts[name]!).replace(end, entry + end));
  };
  insert(
    relations,
    '</Relationships>',
    '<Relationship Id="rIdLists" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/numbering" Target="numbering.xml"/>'
  );
  insert(
    types,
    '</Types>',
    `<Override PartName="/${path}" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.numbering+xml"/>`
  );
  return `<?xml version="1.0" encoding="UTF-8" standalone="yes"?><w:numbering xmlns:w="${namespace}"></w:numbering>`;
}
