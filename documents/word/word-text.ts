import { fromBase64, toBase64 } from '../base64.ts';
import { unpackParts } from '../pack-parts.ts';

/** The text in which Word files travel between converter and editor. It holds the whole file, so nothing gets lost. */
type WordText = { Format: 'docx'; Version: 1; Package: string };

export class InvalidWordText extends Error {}

export function toWordText(docx: Uint8Array): string {
  requireDocument(docx);
  return JSON.stringify({ Format: 'docx', Version: 1, Package: toBase64(docx) } satisfies WordText);
}

export function fromWordText(text: string): Uint8Array {
  let docx: Uint8Array;
  try {
    const { Format, Package } = JSON.parse(text) as Partial<WordText>;
    if (Format !== 'docx' || typeof Package !== 'string') throw new Error();
    docx = fromBase64(Package);
  } catch {
    throw new InvalidWordText('This is no text of the document editor');
  }
  requireDocument(docx);
  return docx;
}

function requireDocument(docx: Uint8Array) {
  let names: string[] = [];
  try {
    names = Object.keys(unpackParts(docx, (name) => name === 'word/document.xml'));
  } catch {
    // No package at all.
  }
  if (!names.length) throw new InvalidWordText('This is no Word document');
}
