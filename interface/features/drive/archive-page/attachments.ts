export type Attachment = { name: string; file: Blob };

/** The PDFs that an electronic invoice carries along. */
export function readAttachments(xmlText: string): Attachment[] {
  const parsed = new DOMParser().parseFromString(xmlText, 'application/xml');
  return [...parsed.getElementsByTagNameNS('*', 'EmbeddedDocumentBinaryObject')].flatMap((element, place) => {
    if (element.getAttribute('mimeCode') !== 'application/pdf') return [];
    try {
      const bytes = Uint8Array.from(atob(element.textContent.replace(/\s+/g, '')), (letter) =>
        letter.charCodeAt(0)
      );
      const name = element.getAttribute('filename') || `${place + 1}.pdf`;
      return [{ name, file: new Blob([bytes], { type: 'application/pdf' }) }];
    } catch (error) {
      console.warn('An attachment could not be read', error);
      return [];
    }
  });
}
