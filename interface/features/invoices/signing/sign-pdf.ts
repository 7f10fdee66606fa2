import type { SigningCertificate } from '#contract/signer.ts';
import { signPdf as signDocument } from '#features/documents/index.ts';
import {
  readSignaturePlace,
  signatureBox,
  signaturePlaceKey,
  type SignaturePlace
} from '#pdf-templates/signature-place.ts';

export type Signature = {
  certificate: SigningCertificate;
  /** A picture of the handwritten signature. */
  image?: File;
};

const pageMargin = 40;

/** Signs a PDF on this computer. The signature shows where the document has kept a place for it. */
export async function signPdf(pdf: Blob, signature: Signature): Promise<Blob> {
  const { bytes, place } = await findPlace(await pdf.arrayBuffer());
  const signed = await signDocument(bytes, { ...signature, place: { ...place, ...signatureBox } });
  return new Blob([signed], { type: 'application/pdf' });
}

/** A document that is full to the last line gets a page for its signature. */
async function findPlace(
  bytes: ArrayBuffer
): Promise<{ bytes: ArrayBuffer | Uint8Array; place: SignaturePlace }> {
  const { PDFDict, PDFDocument, PDFHexString, PDFName, PDFString } = await import('@cantoo/pdf-lib');
  const document = await PDFDocument.load(bytes, { updateMetadata: false });
  const facts = document.context.lookupMaybe(document.context.trailerInfo.Info, PDFDict);
  const text = facts?.lookupMaybe(PDFName.of(signaturePlaceKey), PDFString, PDFHexString)?.decodeText();
  const kept = readSignaturePlace(text);
  if (kept) return { bytes, place: kept };

  const { width, height } = document.getPages().at(-1)!.getSize();
  document.addPage([width, height]);
  const place = { page: document.getPageCount(), x: pageMargin, y: pageMargin };
  return { bytes: await document.save({ useObjectStreams: false }), place };
}
