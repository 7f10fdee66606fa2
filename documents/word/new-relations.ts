import { strFromU8, strToU8 } from 'fflate';
import { fromBase64 } from '../base64.ts';
import { relationsPath, type Parts } from '../package-relations.ts';
import { encodeXml } from '../sheets/sheet-xml.ts';
import { listRelations } from './relations.ts';

/** A picture or link that the user has put in: what the editor calls it, and the picture itself or where the link leads. */
export type NewRelation = { id: string; address: string };

const kinds = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';

/** The editor stores new pictures and links only outside of content controls; the others would lead nowhere. */
export function storeRelations(parts: Parts, names: string[], added: NewRelation[]) {
  const read = (part: string) => (parts[part] ? strFromU8(parts[part]) : '');
  for (const name of names) {
    const text = read(name);
    for (const { id, address } of added) {
      if (!text.includes(`="${id}"`) || read(relationsPath(name)).includes(`"${id}"`)) continue;
      const [, type, ending, data] = /^data:(image\/(\w+)[^;]*);base64,(.*)$/s.exec(address) ?? [];
      const target = type ? `media/${id}.${ending}` : encodeXml(address);
      const kind = type ? `image" Target="${target}"` : `hyperlink" Target="${target}" TargetMode="External"`;
      listRelations(parts, name, `<Relationship Id="${id}" Type="${kinds}/${kind}/>`);
      if (!type) continue;
      parts[`word/${target}`] = fromBase64(data!);
      addType(parts, ending!, type);
    }
  }
}

function addType(parts: Parts, ending: string, type: string) {
  const types = strFromU8(parts['[Content_Types].xml']!);
  if (new RegExp(`<Default[^>]*Extension="${ending}"`, 'i').test(types)) return;
  const entry = `<Default Extension="${ending}" ContentType="${type}"/>`;
  parts['[Content_Types].xml'] = strToU8(types.replace('</Types>', `${entry}</Types>`));
}
