import { PDFDict, PDFDocument, PDFName, PDFString } from '@cantoo/pdf-lib';
import { expect, test, vi } from 'vitest';
import type { SigningCertificate } from '#contract/signer.ts';
import { signaturePlaceKey } from '#pdf-templates/signature-place.ts';

type SignDocument = (pdf: Uint8Array, request: { place: object }) => Promise<Uint8Array>;
const { signDocument } = vi.hoisted(() => ({ signDocument: vi.fn<SignDocument>() }));
vi.mock('#features/documents/index.ts', () => ({ signPdf: signDocument }));

import { signPdf } from './sign-pdf.ts';

/** Answers where the signature was placed, and on how many pages. */
async function sign(place?: string) {
  const document = await PDFDocument.create();
  document.addPage([595, 842]);
  document.setTitle('Predračun');
  if (place) {
    const facts = document.context.lookup(document.context.trailerInfo.Info, PDFDict);
    facts.set(PDFName.of(signaturePlaceKey), PDFString.of(place));
  }
  signDocument.mockResolvedValue(new Uint8Array(1));
  const pdf = new Blob([(await document.save()) as Uint8Array<ArrayBuffer>]);
  await signPdf(pdf, { certificate: {} as SigningCertificate });
  const [signed, request] = signDocument.mock.lastCall!;
  return { ...request.place, pageCount: (await PDFDocument.load(signed)).getPageCount() };
}

test('a signature shows where the document has kept a place for it, else on a page of its own', async () => {
  expect(await sign('1 365 712')).toMatchObject({ page: 1, x: 365, y: 712, pageCount: 1 });
  expect(await sign()).toMatchObject({ page: 2, x: 40, y: 40, pageCount: 2 });
});
