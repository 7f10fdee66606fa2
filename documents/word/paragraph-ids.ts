import { strFromU8, strToU8 } from 'fflate';
import type { Parts } from '../package-relations.ts';
import { withUsualPrefixes } from '../usual-prefixes.ts';
import { requireWhole } from '../whole-xml.ts';

export const editedParts = /^word\/(document|header\d*|footer\d*|footnotes|endnotes)\.xml$/;
const namespaces = {
  w14: 'http://schemas.microsoft.com/office/word/2010/wordml',
  mc: 'http://schemas.openxmlformats.org/markup-compatibility/2006'
};

/**
 * Lets the parts with text use the prefixes by which their tags are sought here, and answers their names. Refuses damaged
 * ones.
 */
export function nameAsUsual(parts: Parts) {
  const names = Object.keys(parts).filter((name) => editedParts.test(name));
  for (const name of names) {
    const xml = strFromU8(parts[name]!);
    requireWhole(xml);
    parts[name] = strToU8(withUsualPrefixes(xml));
  }
  return names;
}

/** The ids by which the versions of a paragraph or drawing are found; other programs leave them out or repeat them. */
export function addIds(parts: Parts, names: string[]) {
  const texts = new Map(names.map((name) => [name, strFromU8(parts[name]!)]));
  const all = [...texts.values()].flatMap((xml) =>
    Array.from(xml.matchAll(/w14:paraId="([^"]+)"/g), ([, id]) => id!)
  );
  const taken = new Set(all);
  const seen = new Set<string>();
  let number = 0x1000;
  const newId = () => {
    let id: string;
    do id = (++number).toString(16).toUpperCase().padStart(8, '0');
    while (taken.has(id));
    return id;
  };
  const drawings = new Set<string>();
  let drawing = 900_000;
  for (const [name, xml] of texts) {
    const withIds = xml
      .replace(/<w:p(?=[\s>/])([^>]*)/g, (_tag, attributes: string) => {
        const id = /w14:paraId="([^"]+)"/.exec(attributes)?.[1];
        if (id && !seen.has(id)) {
          seen.add(id);
          return `<w:p${attributes}`;
        }
        return `<w:p w14:paraId="${newId()}"${attributes.replace(/ w14:paraId="[^"]*"/, '')}`;
      })
      .replace(/(<wp:docPr\b[^>]*?\bid=")(\d+)/g, (_tag, start: string, id: string) => {
        const own = drawings.has(id) ? String(++drawing) : id;
        drawings.add(own);
        return start + own;
      })
      .replace(/<w:(document|hdr|ftr|footnotes|endnotes)\b[^>]*>/, declareIds);
    parts[name] = strToU8(withIds);
  }
}

/** Programs that don't know the ids have to be told that they may skip them. */
function declareIds(root: string) {
  let declared = root;
  for (const [prefix, address] of Object.entries(namespaces)) {
    if (!declared.includes(`xmlns:${prefix}=`))
      declared = declared.replace(/>$/, ` xmlns:${prefix}="${address}">`);
  }
  if (/mc:Ignorable="[^"]*\bw14\b/.test(declared)) return declared;
  return declared.includes('mc:Ignorable="')
    ? declared.replace('mc:Ignorable="', 'mc:Ignorable="w14 ')
    : declared.replace(/>$/, ' mc:Ignorable="w14">');
}
