import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { strFromU8 } from 'fflate';
import { ConversionFailure } from '../conversion/conversion-failure.ts';
import { convertWithOffice } from '../conversion/libre-office.ts';
import { textOf, type Word } from './lines.ts';
import { readPackage, type PackageFormat } from './package-text.ts';
import { readPdf } from './pdf-text.ts';
import { decodeText } from './plain-text.ts';
import { recognise } from './recognition.ts';
import { Unreadable, type UnreadableReason } from './unreadable.ts';
import { readXml } from './xml-events.ts';

export type ReadPage = {
  number: number;
  width: number;
  height: number;
  words: Word[];
  /** It was a picture, and its words were recognised. */
  isScan?: true;
  /** Why it has no words. */
  failure?: UnreadableReason;
};

export type DocumentText = {
  format: 'pdf' | 'picture' | 'text' | 'xml' | PackageFormat;
  text: string;
  /** Only PDFs and pictures have words with places. */
  pages: ReadPage[];
  /** E-invoices: the file itself, or those attached to a PDF. */
  xml: string[];
  /** Why some of the text is missing. */
  leftOut?: UnreadableReason;
};

export type ReadingResult =
  ({ isRead: true } & DocumentText) | { isRead: false; reason: UnreadableReason; detail: string };

/**
 * Reads the text of a business document. Made for a worker thread: PDFs keep a core busy, and a reason must arrive
 * whole where errors lose their fields on the way. `name` is the file's own, with its extension. Pages in `scans` were
 * recognised before, which takes seconds each.
 */
export async function readDocument({
  file,
  name,
  scans = []
}: {
  file: string | Uint8Array;
  name: string;
  scans?: ReadPage[];
}): Promise<ReadingResult> {
  try {
    const bytes = typeof file === 'string' ? await readFile(file) : file;
    return { isRead: true, ...(await readBytes(bytes, extname(name).slice(1).toLowerCase(), scans)) };
  } catch (error) {
    if (!(error instanceof Unreadable)) throw error;
    return { isRead: false, reason: error.reason, detail: error.message };
  }
}

async function readBytes(bytes: Uint8Array, extension: string, scans: ReadPage[]): Promise<DocumentText> {
  const head = strFromU8(bytes.subarray(0, 1024), true);
  if (head.includes('%PDF-')) return readPdf(bytes, scans);
  if (/^(\x89PNG|\xff\xd8\xff|II\*\0|MM\0\*|RIFF....WEBP)/s.test(head)) return readPicture(bytes, scans);
  if (head.startsWith('PK')) return withoutPlaces(readPackage(bytes));
  if (head.startsWith('\xd0\xcf\x11\xe0') || head.startsWith('{\\rtf'))
    return readOldOffice(bytes, extension);
  const isWideText = /^(\xff\xfe|\xfe\xff)/.test(head);
  if (head.includes('\0') && !isWideText)
    throw new Unreadable(extension === 'pdf' ? 'damaged' : 'unsupported');

  const text = decodeText(bytes);
  const isXml = /^\s*<(\?xml|[\w:]*(Invoice|CreditNote)\b)/.test(text);
  if (!isXml) return withoutPlaces({ format: 'text', text });
  return { ...withoutPlaces({ format: 'xml', text: xmlText(text) }), xml: [text] };
}

const withoutPlaces = (read: Pick<DocumentText, 'format' | 'text'>): DocumentText => ({
  ...read,
  pages: [],
  xml: []
});

async function readPicture(bytes: Uint8Array, [known]: ReadPage[]): Promise<DocumentText> {
  const page: ReadPage = known ?? { number: 1, ...(await recognise(bytes)), isScan: true };
  return { format: 'picture', text: textOf(page.words), pages: [page], xml: [] };
}

/** The words of an XML file, without the documents that it may hold in Base64. */
function xmlText(xml: string) {
  const texts: string[] = [];
  readXml(xml, {
    text: (text) => {
      const words = text.trim();
      if (words && words.length < 5000) texts.push(words);
    }
  });
  return texts.join('\n');
}

const successors: Record<string, string> = { doc: 'docx', rtf: 'docx', xls: 'xlsx', ppt: 'pptx' };

/** The formats before 2007 pass through the office program. */
async function readOldOffice(bytes: Uint8Array, extension: string) {
  const successor = successors[extension];
  // Newer files with a password hide in the old container, too.
  if (!successor) throw new Unreadable(/^(doc|xls|ppt)[xm]$/.test(extension) ? 'encrypted' : 'unsupported');
  const folder = await mkdtemp(join(tmpdir(), 'velmora-read-'));
  try {
    const [input, output] = [join(folder, `in.${extension}`), join(folder, `out.${successor}`)];
    await writeFile(input, bytes);
    await convertWithOffice(input, output);
    return withoutPlaces(readPackage(await readFile(output)));
  } catch (error) {
    if (!(error instanceof ConversionFailure)) throw error;
    const reasons: Record<string, UnreadableReason> = {
      OFFICE_ENGINE_MISSING: 'no-program',
      OFFICE_TIMEOUT: 'too-slow'
    };
    throw new Unreadable(reasons[error.code] ?? 'damaged', error.message);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
