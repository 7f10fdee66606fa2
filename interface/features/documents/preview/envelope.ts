/*
 * Reads an XML file as text and also decodes the PDF that its header may hold in base64. The text
 * is returned even when that PDF can't be read.
 */
import { decodeText } from '#documents/reading/plain-text.ts';

/** An XML document, and the PDF that an e-document's envelope may hold. */
export async function readEnvelope(file: Blob): Promise<{ xmlText: string; pdf?: Blob }> {
  const xmlText = decodeText(new Uint8Array(await file.arrayBuffer()));
  try {
    return { xmlText, pdf: readEmbeddedPdf(xmlText) };
  } catch (error) {
    console.warn('Optional embedded XML PDF could not be opened:', error);
    return { xmlText };
  }
}

function readEmbeddedPdf(xmlText: string) {
  // Malformed XML doesn't throw here: the parser returns an error document, in which the header is
  // normally not found.
  const parsed = new DOMParser().parseFromString(xmlText, 'application/xml');
  const header = find(parsed, 'DocumentHeader');
  const base64 = header && find(header, 'DocumentPdf')?.textContent?.replace(/\s+/g, '');
  if (!base64) return;
  const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
  // Latin-1 gives one character per byte, so binary data can't break the search for the mark.
  const head = new TextDecoder('latin1').decode(bytes.subarray(0, 1024));
  if (!head.includes('%PDF-')) throw new Error('The embedded document is no PDF');
  return new Blob([bytes], { type: 'application/pdf' });
}

const find = (parent: Document | Element, name: string) =>
  parent.getElementsByTagName(`env:${name}`)[0] ?? parent.getElementsByTagNameNS('*', name)[0];
