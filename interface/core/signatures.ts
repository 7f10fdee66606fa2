import type { PdfCertificateEntry, SignatureVerdict, SigningCertificate } from '#contract/signer.ts';
import { listVerifiedCertificates } from '#contract/reference.ts';
import { PlatformCapability, platformProvider } from '#platform/provider.ts';
import { readPersistedKey } from '#platform/persisted-keys.ts';
import { apiClient } from './http.ts';
import { translate } from './language.svelte.ts';

type Signature = Partial<PdfCertificateEntry> & { status?: SignatureVerdict };
type Finding = { found: boolean; error?: string };

// Shown as they stand, in every language: they go with a Serbian procedure.
const unreadable = 'Neuspešno čitanje potpisa iz PDF-a.';
const unsigned = 'Nije pronadjen sertifikat u PDF fajlu!';
const notValid = 'Sertifikat nije validan!';
const notRegistered = 'Možete koristi samo sertifikate koje ste registrovali internim aktom!';

const { signing } = platformProvider;
export const { getCertificates, listPdfCertficates, saveFileObject } = platformProvider;
export const listPdfDetails = (path: string) => signing.listPdfDetails({ path });

export const reTimestamp = (path: string, outputPath: string | null = null) =>
  signing.reTimestamp({ inputPath: path, outputPath });

/** Writes a PDF where the signer can read it, and answers its path. */
export async function saveFile(bytes: Uint8Array | ArrayBuffer) {
  const path = await signing.saveForSigning({ fileBuffer: bytes });
  if (!path || path === 'failed') throw new Error('The file could not be written for the signer.');
  return path;
}

export const findCertificate = (certificates: readonly SigningCertificate[], thumbprint: string) =>
  certificates.find((certificate) => certificate.Thumbprint === thumbprint);

/** One good signature is enough, and one that can't be judged for now counts as good. */
export async function isSignatureValid(path: string) {
  const signatures = await listSignatures(path);
  const failed = { valid: false, status: 'TOTAL-FAILED' } as const;
  if (!signatures) return { ...failed, error: unreadable };
  if (signatures.length === 0) return { ...failed, error: 'Nije pronađen sertifikat u PDF fajlu!' };

  const verdicts = signatures.map(verdictOf);
  const status = (['TOTAL-PASSED', 'INDETERMINATE'] as const).find((verdict) => verdicts.includes(verdict));
  return status ? { valid: true, status } : failed;
}

export async function pdfContainsSignature(
  path: string,
  certificate: Pick<SigningCertificate, 'SerialNumber'>
): Promise<Finding> {
  const signatures = await listSignatures(path);
  if (signatures?.length === 0) return { found: false, error: unsigned };
  const own = signatures?.find(({ SerialNumber }) => SerialNumber === certificate.SerialNumber);
  if (!own) return { found: false, error: 'Fajl nije potpisan izabranim sertifikatom!' };
  return own.IsValid === false ? { found: false, error: notValid } : { found: true };
}

/** Whether a PDF was signed with one of the certificates that the company registered by an internal act. */
export async function checkDigitalFile(file: Blob): Promise<Finding> {
  const signatures = await listSignatures(await saveFileObject(file));
  if (!signatures) return { found: false, error: unreadable };
  if (signatures.length === 0) return { found: false, error: unsigned };

  const registered = await getVerifiedSerialNumbers();
  if (!registered) return { found: false, error: translate('errors.generic') };
  const own = signatures.filter(({ SerialNumber }) => holds(registered, SerialNumber));
  if (own.length === 0) return { found: false, error: notRegistered };
  return own.some(isIntact) ? { found: true } : { found: false, error: notValid };
}

/** Why a PDF may be kept only together with its paper. One that nobody has signed may be kept alone. */
export async function findDigitalFault(pdf: Blob) {
  if (!platformProvider.supports(PlatformCapability.NATIVE_SIGNING)) return '';
  const signatures = await listSignatures(await saveFileObject(pdf));
  return signatures?.length ? ((await checkDigitalFile(pdf)).error ?? '') : '';
}

/** `error` says why nobody can sign with this certificate now. Whether it was revoked only the signer finds out. */
export function checkAkt({ ValidFrom, ValidTo }: Pick<SigningCertificate, 'ValidFrom' | 'ValidTo'>) {
  const isValid = Date.parse(ValidFrom) <= Date.now() && Date.now() <= Date.parse(ValidTo);
  return isValid ? {} : { error: notValid };
}

/** The certificates that the company registered by internal acts, or null when they can't be loaded. */
export async function getVerifiedSerialNumbers() {
  try {
    const companyId = readPersistedKey('company_id') ?? '';
    return await apiClient.call(listVerifiedCertificates, { params: { companyId } });
  } catch (error) {
    console.error('Error fetching verified certificates', error);
    return null;
  }
}

/** The signatures of a PDF; nothing when it can't be read. */
async function listSignatures(path: string): Promise<Signature[] | undefined> {
  const signatures = await listPdfCertficates(path);
  return Array.isArray(signatures) ? signatures : undefined;
}

const verdictOf = ({ Status, status }: Signature) => Status ?? status;
const isIntact = (signature: Signature) =>
  signature.IsValid !== false && verdictOf(signature) !== 'TOTAL-FAILED';
const holds = (registered: { serial_number: string }[], serialNumber: string | undefined) =>
  registered.some(({ serial_number }) => serial_number === serialNumber);
