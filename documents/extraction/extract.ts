import { openPackage, readPackage } from '../reading/package-text.ts';
import { decodeText } from '../reading/plain-text.ts';
import { Unreadable } from '../reading/unreadable.ts';
import { findFields, type Candidates } from './fields.ts';
import { presentationText, spreadsheetText } from './office-text.ts';

/** What the page can tell of a file before the service has it. */
export type ExtractionResult = {
  text?: string;
  /** Pages, sheets or slides. */
  pageCount: number;
  /** It shows its text as a picture, which only the service can read. */
  needsOCR: boolean;
  error?: string;
  candidates: Candidates;
};

/** A page with fewer letters is a scan: scanners like to add a line of text to theirs. */
const fewLetters = 40;

export const extractText = (text: string, pageCount: number): ExtractionResult => ({
  text,
  pageCount,
  needsOCR: false,
  candidates: findFields(text)
});

export const extractPdfText = (text: string, pageCount: number): ExtractionResult => ({
  ...extractText(text, pageCount),
  needsOCR: text.replace(/\s/g, '').length < fewLetters
});

export const unread = (error: unknown): ExtractionResult => ({
  pageCount: 0,
  needsOCR: false,
  error: error instanceof Error ? error.message : String(error),
  candidates: {}
});

/** Of any file but a PDF. */
export function extractBytes(bytes: Uint8Array): ExtractionResult {
  const head = new TextDecoder('latin1').decode(bytes.subarray(0, 1024));
  if (/^(\x89PNG|\xff\xd8\xff|GIF8|BM|II\*\0|MM\0\*|RIFF....WEBP|....ftyp(heic|heix|mif1))/s.test(head)) {
    return { pageCount: 1, needsOCR: true, candidates: {} };
  }
  try {
    if (head.startsWith('PK')) {
      const { text, pageCount } = officeText(bytes);
      return extractText(text, pageCount);
    }
    if (head.includes('\0') && !/^(\xff\xfe|\xfe\xff)/.test(head)) throw new Unreadable('unsupported');
    return extractText(decodeText(bytes), 1);
  } catch (error) {
    return unread(error);
  }
}

function officeText(bytes: Uint8Array) {
  const { format } = openPackage(bytes);
  if (format === 'xlsx') return spreadsheetText(bytes);
  if (format === 'pptx') return presentationText(bytes);
  return { text: readPackage(bytes).text, pageCount: 1 };
}
