import type { SigningCertificate } from '#contract/signer.ts';
import { coreApi } from '#core/core-api.ts';
import { signingFailure } from '#core/signing-failures.ts';
import { platformProvider } from '#platform/provider.ts';
import type { Box } from './box.ts';

export type SignatureRequest = {
  certificate: SigningCertificate;
  /** A picture of the handwritten signature. */
  image?: File;
  place: Box & { page: number };
  reason?: string;
  /** Stays provable after the certificate has expired, by a time-stamp. */
  longTerm?: boolean;
};

/** What stands in the document, whatever the user's language. */
export const usualReason = 'Potpisivanje dokumenta';

/** Signs a PDF on this computer, and answers the signed copy. */
export async function signPdf(
  pdf: Uint8Array | ArrayBuffer,
  { certificate, image, place, reason, longTerm = false }: SignatureRequest
): Promise<Uint8Array<ArrayBuffer>> {
  const { error } = coreApi.checkAkt(certificate);
  if (error) throw new Error(error);
  if (longTerm && !(await coreApi.isLogged())) {
    throw signingFailure({ Message: '', ErrorCode: 'TSA_RELAY_SESSION_UNAVAILABLE', Stage: 'timestamp' });
  }
  const [company, input, picture] = await Promise.all([
    coreApi.getCompanyData(),
    coreApi.saveFile(pdf),
    image && toPng(image).then(storePicture)
  ]);
  const { x, y, width, height, page } = place;
  const result = await platformProvider.signing.signFile({
    addSuffix: true,
    thumbprint: certificate.Thumbprint || certificate.SerialNumber,
    input,
    signature: picture ?? '',
    company: company?.name ?? '',
    pib: company?.pib ?? '',
    owner: [company?.owner_name, company?.owner_last_name].filter(Boolean).join(' '),
    address: [company?.address, company?.city].filter(Boolean).join(', '),
    reason: reason?.trim() || usualReason,
    ...{ x, y, width, height, page },
    longTerm
  });
  if (!result.Success) throw signingFailure(result);
  await refuseRevoked(result.Output);
  return readCopy(result.Output);
}

/** Only the issuer knows whether a certificate was revoked, and the signer asks him when it judges a signature. */
async function refuseRevoked(path: string) {
  const details = await coreApi.listPdfDetails(path);
  const own = details === 'failed' ? undefined : details.Signatures?.at(-1);
  if (own?.IsRevoked) {
    throw signingFailure({ Message: own.StatusReason ?? '', ErrorCode: 'SIGN_FAILED', Stage: 'certificate' });
  }
}

export async function readCopy(path: string) {
  const copy = await platformProvider.readSignedFile({ path });
  if (!copy) throw new Error('The signed file could not be read');
  return copy as Uint8Array<ArrayBuffer>;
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
