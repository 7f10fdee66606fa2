import { strFromU8, strToU8 } from 'fflate';
import type { Parts } from '../package-relations.ts';

/** The numbers that the editor gives to lists the user makes, whatever the document calls so. */
const editorLists = [
  { number: 1, id: '5645AA01', format: 'bullet', text: (level: number) => ['•', '◦', '▪'][level % 3]! },
  { number: 2, id: '5645AA02', format: 'decimal', text: (level: number) => `%${level + 1}.` }
];
const path = 'word/numbering.xml';
const namespace = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';

/** Frees the editor's two numbers for bullets and figures: the document's own lists move to others. */
export function reserveEditorLists(parts: Parts) {
  let xml = parts[path] ? strFromU8(parts[path]) : addNumbering(parts);
  if (editorLists.every(({ id }) => xml.includes(`w:nsid w:val="${id}"`))) return;
  const numbers = Array.from(xml.matchAll(/<w:num\b[^>]*w:numId="(\d+)"/g), ([, number]) => Number(number));
  const abstracts = Array.from(xml.matchAll(/w:abstractNumId="(\d+)"/g), ([, number]) => Number(number));
  const [free, freeAbstract] = [Math.max(2, ...numbers) + 1, Math.max(-1, ...abstracts) + 1];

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

  const definitions = editorLists.map((list, at) => definition(list, freeAbstract + at)).join('');
  const entries = editorLists.map(
    ({ number }, at) => `<w:num w:numId="${number}"><w:abstractNumId w:val="${freeAbstract + at}"/></w:num>`
  );
  // All definitions stand before the first list that uses one.
  const firstList = xml.search(/<w:num\b|<\/w:numbering>/);
  xml = xml.slice(0, firstList) + definitions + entries.join('') + xml.slice(firstList);
  parts[path] = strToU8(xml);
}

function definition({ id, format, text }: (typeof editorLists)[number], number: number) {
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
