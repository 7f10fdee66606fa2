import type { SigningCertificate } from '#contract/signer.ts';
import { coreApi } from '#core/core-api.ts';
import { platformProvider } from '#platform/provider.ts';

export type Signature = {
  certificate: SigningCertificate;
  /** A picture of the handwritten signature. */
  image?: File;
};

const box = { width: 190, height: 48 };
const margin = 36;

/** Signs a PDF on this computer; the signature shows at the foot of the last page. */
export async function signPdf(pdf: Blob, { certificate, image }: Signature): Promise<Blob> {
  const { signing, readSignedFile } = platformProvider;
  const bytes = await pdf.arrayBuffer();
  const [company, input, picture, page] = await Promise.all([
    coreApi.getCompanyData(),
    coreApi.saveFile(bytes),
    image && toPng(image).then(storePicture),
    findLastPage(bytes)
  ]);
  const result = await signing.signFile({
    addSuffix: true,
    thumbprint: certificate.Thumbprint || certificate.SerialNumber,
    input,
    signature: picture ?? '',
    company: company?.name ?? '',
    pib: company?.pib ?? '',
    owner: [company?.owner_name, company?.owner_last_name].filter(Boolean).join(' '),
    address: [company?.address, company?.city].filter(Boolean).join(', '),
    // Stands in the document, whatever the user's language.
    reason: 'Potpisivanje dokumenta',
    x: page.width - margin - box.width,
    y: page.height - margin - box.height,
    ...box,
    page: page.number,
    longTerm: false
  });
  const signed = result.Success ? await readSignedFile({ path: result.Output }) : null;
  if (!signed) throw Object.assign(new Error(result.Message), { code: result.ErrorCode });
  return new Blob([signed as Uint8Array<ArrayBuffer>], { type: 'application/pdf' });
}

async function findLastPage(bytes: ArrayBuffer) {
  const { PDFDocument } = await import('@cantoo/pdf-lib');
  const pages = (await PDFDocument.load(bytes, { updateMetadata: false })).getPages();
  return { number: pages.length, ...pages.at(-1)!.getSize() };
}

/** The signer reads PNG; a photo of a phone would be far larger than its box. */
async function toPng(image: File): Promise<Blob> {
  const picture = await createImageBitmap(image);
  const scale = Math.min(1, 800 / picture.width);
  const canvas = new OffscreenCanvas(picture.width * scale, picture.height * scale);
  canvas.getContext('2d')!.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.convertToBlob();
}

async function storePicture(png: Blob) {
  const buffer = await png.arrayBuffer();
  const stored = await platformProvider.signing.writeTempImage({ buffer, extension: 'png' });
  if (!stored.Success) throw new Error(stored.Message);
  return stored.Path;
}
