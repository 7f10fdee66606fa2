/** An XML document, and the PDF that an e-document's envelope may hold. */
export async function readEnvelope(file: Blob): Promise<{ xmlText: string; pdf?: Blob }> {
  const xmlText = await readXmlText(file);
  try {
    return { xmlText, pdf: readEmbeddedPdf(xmlText) };
  } catch (error) {
    console.warn('Optional embedded XML PDF could not be opened:', error);
    return { xmlText };
  }
}

/** In the encoding that the document names for itself. */
async function readXmlText(file: Blob) {
  const bytes = await file.arrayBuffer();
  const head = new TextDecoder('latin1').decode(bytes.slice(0, 200));
  const encoding = /^[^<]*<\?xml[^>]*encoding=["']([\w-]+)["']/.exec(head)?.[1] ?? 'utf-8';
  try {
    return new TextDecoder(encoding).decode(bytes);
  } catch {
    return new TextDecoder().decode(bytes);
  }
}

function readEmbeddedPdf(xmlText: string) {
  const parsed = new DOMParser().parseFromString(xmlText, 'application/xml');
  const header = find(parsed, 'DocumentHeader');
  const base64 = header && find(header, 'DocumentPdf')?.textContent?.replace(/\s+/g, '');
  if (!base64) return;
  const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
  const head = new TextDecoder('latin1').decode(bytes.subarray(0, 1024));
  if (!head.includes('%PDF-')) throw new Error('The embedded document is no PDF');
  return new Blob([bytes], { type: 'application/pdf' });
}

const find = (parent: Document | Element, name: string) =>
  parent.getElementsByTagName(`env:${name}`)[0] ?? parent.getElementsByTagNameNS('*', name)[0];
