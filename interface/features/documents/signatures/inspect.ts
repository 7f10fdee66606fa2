import { readPdfSignatures } from '#contract/office.ts';
import type { PdfCertificateEntry, PdfSignatureDetails } from '#contract/signer.ts';
import { apiClient } from '#core/http.ts';
import { PlatformCapability, platformProvider } from '#platform/provider.ts';

export type SignatureInspection = {
  /** False when nobody here can read signatures. */
  available: boolean;
  certificates: PdfCertificateEntry[];
  /** None unless asked for, and none where they can't be read. */
  details: PdfSignatureDetails | null;
  error: unknown;
};

type Options = {
  includeDetails?: boolean;
  platformRef?: Pick<typeof platformProvider, 'supports' | 'signing'>;
};

/**
 * Who signed a PDF, and whether that holds: judged by the desktop's signer, else by the service, which are one program.
 * It never fails, since a document is shown all the same.
 */
export async function inspectPdfSignatures(
  bytes: Uint8Array,
  { includeDetails = false, platformRef = platformProvider }: Options = {}
): Promise<SignatureInspection> {
  const isNative = platformRef.supports(PlatformCapability.NATIVE_SIGNING);
  try {
    const read = isNative
      ? await readNatively(bytes, includeDetails, platformRef.signing)
      : await readRemotely(bytes);
    return { available: true, ...read, details: includeDetails ? read.details : null, error: null };
  } catch (error) {
    return { available: isNative, certificates: [], details: null, error };
  }
}

/** A signature names the bytes that it covers in the clear, so most PDFs need no closer look. */
export const mayBeSigned = async (pdf: Blob) =>
  new TextDecoder('latin1').decode(await pdf.arrayBuffer()).includes('/ByteRange');

async function readNatively(
  fileBuffer: Uint8Array,
  includeDetails: boolean,
  signing: typeof platformProvider.signing
) {
  const path = await signing.saveForSigning({ fileBuffer });
  if (!path || path === 'failed') {
    throw new Error('The PDF could not be prepared for signature inspection.');
  }
  const [certificates, details] = await Promise.all([
    signing.listPdfCertificates({ path }),
    includeDetails ? signing.listPdfDetails({ path }) : null
  ]);
  // Without this a signed PDF would look like an unsigned one.
  if (certificates === 'failed' || details === 'failed') {
    throw new Error('The signatures of the PDF could not be read.');
  }
  return { certificates, details };
}

async function readRemotely(bytes: Uint8Array) {
  const file = new File([bytes as BlobPart], 'document.pdf', { type: 'application/pdf' });
  const details = await apiClient.call(readPdfSignatures, { files: { file }, skipErrorReportPrompt: true });
  const certificates = (details.Signatures ?? []).flatMap(
    ({ Certificate, SignedDate, Status }): PdfCertificateEntry[] =>
      Certificate ? [{ ...Certificate, SignedDate, Status, IsValid: Status !== 'TOTAL-FAILED' }] : []
  );
  return { certificates, details };
}
