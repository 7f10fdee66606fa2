import { strToU8, zipSync, type Zippable } from 'fflate';
import { unpackParts } from '../pack-parts.ts';
import { decodeText } from '../reading/plain-text.ts';

/**
 * A document whose links to files of this machine lead nowhere, for programs that would put such files into what they
 * write. What can't be read stays as it is: then no program reads it either.
 */
export function withoutFileLinks(file: Uint8Array): Uint8Array {
  const text = Buffer.from(file.buffer, file.byteOffset, file.byteLength).toString('latin1');
  if (text.startsWith('PK')) return cleanPackage(file);
  if (text.startsWith('{\\rtf')) return Buffer.from(cleanRichText(text), 'latin1');
  if (text.startsWith('\xd0\xcf\x11\xe0')) return Buffer.from(cleanContainer(text), 'latin1');
  return file;
}

/** Parts of the package itself, places in the document, and the web, which the program's settings take away. */
const harmless = /^(#|https?:|mailto:|tel:|(\.\/)?(?!\.)[\w -][\w .-]*(\/(?!\.)[\w -][\w .-]*)*\/?$|$)/;
const openDocumentLink = /([\w.-]+:href\s*=\s*)("[^"]*"|'[^']*')/g;
const outsideTarget = /<[\w:]*Relationship\b[^>]*\bTargetMode\s*=\s*["']External["'][^>]*>/g;

const withoutPath = (whole: string, name: string, quoted: string) =>
  harmless.test(quoted.slice(1, -1)) ? whole : `${name}""`;

function cleanPackage(file: Uint8Array) {
  let parts: Record<string, Uint8Array>;
  try {
    parts = unpackParts(file);
  } catch {
    return file;
  }
  const cleaned = Object.entries(parts).map(([name, bytes]): [string, Zippable[string]] => {
    // OpenDocument files begin with their kind in plain letters.
    if (name === 'mimetype') return [name, [bytes, { level: 0 }]];
    if (!/\.(xml|rels)$/i.test(name)) return [name, [bytes, { level: 1 }]];
    const xml = decodeText(bytes)
      .replace(/^(\ufeff?<\?xml[^>]*?)\s+encoding\s*=\s*["'][^"']*["']/, '$1')
      .replace(openDocumentLink, withoutPath)
      .replace(outsideTarget, (link) => link.replace(/(\bTarget\s*=\s*)("[^"]*"|'[^']*')/, withoutPath));
    return [name, [strToU8(xml), { level: 1 }]];
  });
  return zipSync(Object.fromEntries(cleaned));
}

/** Fields keep what they showed when the document was saved. */
const cleanRichText = (text: string) => text.replace(/(\\\*)?\s?\\fldinst/g, '\\*\\fldnone');

const [fieldBegin, fieldSeparator, fieldEnd] = ['\x13', '\x14', '\x15'] as const;
const path = /file:|(?<![a-z])[a-z]:[\\/]|\\\\|\.\.|["\s][\\/]/i;

/** In the older container a field's instruction stands between two marks, in letters of one byte or of two. */
function cleanContainer(text: string) {
  const [start = '', ...fields] = text.split(fieldBegin);
  const cleaned = fields.map((field) => {
    const ends = [field.indexOf(fieldSeparator), field.indexOf(fieldEnd)].filter((end) => end >= 0);
    const instruction = field.slice(0, Math.min(...ends, 2000));
    if (!path.test(instruction.replaceAll('\0', ''))) return field;
    return instruction.replace(/[^\0]/g, ' ') + field.slice(instruction.length);
  });
  return [start, ...cleaned].join(fieldBegin);
}
