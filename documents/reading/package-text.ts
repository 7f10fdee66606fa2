import { strFromU8, unzipSync } from 'fflate';
import { sheetsText } from './sheet-text.ts';
import { Unreadable } from './unreadable.ts';
import { readXml } from './xml-events.ts';

/** The parts that hold text, by kind of document. */
const textParts = {
  docx: /^word\/(document|header\d*|footer\d*|footnotes|endnotes|comments)\.xml$/,
  xlsx: /^xl\/((workbook|sharedStrings|styles|worksheets\/[^/]+)\.xml|_rels\/workbook\.xml\.rels)$/,
  pptx: /^ppt\/(slides\/slide|notesSlides\/notesSlide)\d+\.xml$/,
  odf: /^content\.xml$/
};
export type PackageFormat = keyof typeof textParts;

const largestUnpacked = 200e6;
const odfManifest = 'META-INF/manifest.xml';

/** The text of a Word file, sheet, presentation or OpenDocument file. */
export function readPackage(bytes: Uint8Array): { format: PackageFormat; text: string } {
  const { format, parts } = openPackage(bytes);
  const names = Object.keys(parts).sort(inReadingOrder);
  const text =
    format === 'xlsx'
      ? sheetsText(parts)
      : names
          .filter((name) => textParts[format].test(name))
          .map((name) => documentText(strFromU8(parts[name]!)))
          .join('\n');
  return { format, text: tidy(text) };
}

/** The parts that hold text, unpacked. */
export function openPackage(bytes: Uint8Array) {
  const parts = unpackText(bytes);
  if (parts[odfManifest] && strFromU8(parts[odfManifest]).includes('encryption-data')) {
    throw new Unreadable('encrypted');
  }
  const names = Object.keys(parts);
  const format = (Object.keys(textParts) as PackageFormat[]).find((key) =>
    names.some((name) => textParts[key].test(name))
  );
  if (!format) throw new Unreadable('unsupported');
  return { format, parts };
}

/** The document itself, then what stands around it; slides by their numbers. */
function inReadingOrder(one: string, other: string) {
  const isAside = (name: string) => Number(name !== 'word/document.xml');
  return isAside(one) - isAside(other) || one.localeCompare(other, 'en', { numeric: true });
}

function unpackText(bytes: Uint8Array) {
  let unpacked = 0;
  try {
    return unzipSync(bytes, {
      filter: ({ name, originalSize }) => {
        if (name === odfManifest) return originalSize < 1e6;
        if (!Object.values(textParts).some((part) => part.test(name))) return false;
        unpacked += originalSize;
        if (unpacked > largestUnpacked) throw new Unreadable('too-large');
        return true;
      }
    });
  } catch (error) {
    throw error instanceof Unreadable ? error : new Unreadable('damaged', String(error));
  }
}

const breaks = new Set([
  ...['w:p', 'w:br', 'w:tr', 'a:p', 'a:br', 'a:tr'],
  ...['text:p', 'text:h', 'text:line-break', 'table:table-row']
]);
const cells = new Set(['w:tc', 'a:tc', 'table:table-cell']);
const tabs = new Set([...cells, 'w:tab', 'text:tab']);
// What was deleted under tracking, and the second copy of a text box for old programs.
const unseen = new Set(['mc:Fallback', 'w:del', 'w:moveFrom', 'text:tracked-changes']);

export function documentText(xml: string) {
  let result = '';
  let hiddenBy = 0;
  let cellsAround = 0;
  const path: string[] = [];
  readXml(xml, {
    open: (name) => {
      path.push(name);
      if (unseen.has(name)) hiddenBy += 1;
      if (cells.has(name)) cellsAround += 1;
      if (name === 'text:s' && !hiddenBy) result += ' ';
    },
    text: (text) => {
      if (!hiddenBy && /^(w:t|a:t|text:.*)$/.test(path.at(-1) ?? '')) result += text;
    },
    close: (name) => {
      path.pop();
      if (unseen.has(name)) hiddenBy -= 1;
      if (cells.has(name)) cellsAround -= 1;
      if (hiddenBy) return;
      // Tab stops bear the name of tabs. Paragraphs of a cell stay in its row.
      if (tabs.has(name) && path.at(-1) !== 'w:tabs') result += '\t';
      else if (breaks.has(name)) result += cellsAround ? ' ' : '\n';
    }
  });
  return result;
}

/** A pattern for blanks before a line's end would look at each blank of a long row of them again and again. */
const tidy = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trimEnd())
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
