import { strToU8, zipSync, type Zippable } from 'fflate';
import { unpackParts } from '../pack-parts.ts';
import { decodeText } from '../reading/plain-text.ts';

/**
 * A document whose links to files of this machine lead nowhere, for programs that would put such files into what they
 * write. Nothing where that can't be made sure: they read more kinds than we do, and larger packages.
 */
export function withoutFileLinks(file: Uint8Array): Uint8Array | undefined {
  const text = Buffer.from(file.buffer, file.byteOffset, file.byteLength).toString('latin1');
  if (text.startsWith('PK')) return cleanPackage(file);
  if (text.startsWith('{\\rtf')) return Buffer.from(cleanRichText(text), 'latin1');
  if (text.startsWith('\xd0\xcf\x11\xe0')) return Buffer.from(cleanContainer(text), 'latin1');
  return undefined;
}

/**
 * Parts of the package itself, places in the document, photos that stand in the link itself, and the web, which the
 * program's settings take away.
 */
const harmless =
  /^(#|data:image\/\w+;base64,\s*(iVBOR|\/9j\/|R0lG)|https?:|mailto:|tel:|(\.\/)?(?!\.)[\w -][\w .-]*(\/(?!\.)[\w -][\w .-]*)*\/?$|$)/;
const link = /(\bhref\s*=\s*)("[^"]*"|'[^']*')/g;
const outsideTarget = /<[\w:]*Relationship\b[^>]*\bTargetMode\s*=\s*["']External["'][^>]*>/g;

const withoutPath = (whole: string, name: string, quoted: string) =>
  harmless.test(quoted.slice(1, -1)) ? whole : `${name}""`;

function cleanPackage(file: Uint8Array) {
  let parts: Record<string, Uint8Array>;
  try {
    parts = unpackParts(file);
  } catch {
    return undefined;
  }
  const cleaned = Object.entries(parts).map(([name, bytes]): [string, Zippable[string]] => {
    // OpenDocument files begin with their kind in plain letters.
    if (name === 'mimetype') return [name, [bytes, { level: 0 }]];
    return [name, [cleanPart(bytes), { level: 1 }]];
  });
  return zipSync(Object.fromEntries(cleaned));
}

/** Not only the document itself names files: drawn pictures (SVG) do, too, whatever they are called. */
function cleanPart(bytes: Uint8Array) {
  // Such pictures are often packed once more, and shown by another one where they are missing.
  if (bytes[0] === 0x1f && bytes[1] === 0x8b) return new Uint8Array();
  if (!/^[\s\ufeff]*</.test(decodeText(bytes.subarray(0, 2000)))) return bytes;
  const xml = decodeText(bytes);
  // No office program writes these, and they can spell a link in ways that nobody recognises.
  if (xml.includes('<!ENTITY')) return new Uint8Array();
  return strToU8(
    xml
      .replace(/^(\s*\ufeff?<\?xml[^>]*?)\s+encoding\s*=\s*["'][^"']*["']/, '$1')
      .replace(link, withoutPath)
      .replace(outsideTarget, (found) => found.replace(/(\bTarget\s*=\s*)("[^"]*"|'[^']*')/, withoutPath))
  );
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
