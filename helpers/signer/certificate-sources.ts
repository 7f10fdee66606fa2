import type { KeyObject, X509Certificate } from 'node:crypto';
import type { CertificatePasswords, SigningCertificate } from '#contract/signer.ts';
import { certificateFacts, subjectPart } from '#documents/signatures/certificate-facts.ts';
import { certificateFolder } from './certificate-folder.ts';
import { SigningFailure } from './signing-failure.ts';

/** A certificate with which this user can sign. */
export type SigningIdentity = {
  certificate: X509Certificate;
  /** The certificates above it, as far as the source knows them. */
  issuers: X509Certificate[];
  /** Signs with SHA-256. The key is never handed out: in a store or on a card it can't be. */
  sign: (data: Uint8Array) => Promise<Uint8Array>;
};

/** `locked` are files whose password isn't known. */
export type FoundIdentities = { identities: SigningIdentity[]; locked: string[] };
type CertificateSource = (passwords: CertificatePasswords) => Promise<FoundIdentities>;

/** The certificate stores of Windows and macOS and smart cards belong here, each as a source of its own. */
const certificateSources: CertificateSource[] = [certificateFolder];

export async function listCertificates(passwords?: CertificatePasswords): Promise<SigningCertificate[]> {
  const { identities, locked } = await findAll(passwords);
  const open = identities.map(({ certificate }) => ({
    Thumbprint: thumbprint(certificate),
    Organization: subjectPart(certificate, 'O'),
    ...certificateFacts(certificate)
  }));
  return [...open, ...locked.map((LockedFile) => ({ ...unknown, LockedFile }))];
}

const unknown = {
  ...{ Thumbprint: '', SerialNumber: '', CN: '', Organization: '' },
  ...{ Subject: '', Issuer: '', ValidFrom: '', ValidTo: '' }
};

/** `id` is a thumbprint, or a serial number where the caller knows no thumbprint. */
export async function findIdentity(id: string, passwords?: CertificatePasswords): Promise<SigningIdentity> {
  const { identities } = await findAll(passwords);
  const identity =
    identities.find(({ certificate }) => thumbprint(certificate) === id) ??
    identities.find(({ certificate }) => certificate.serialNumber === id);
  if (!identity) throw new SigningFailure('SIGN_FAILED', 'certificate', 'The certificate was not found');

  const { validFromDate, validToDate } = identity.certificate;
  const now = new Date();
  if (now < validFromDate || now > validToDate) {
    throw new SigningFailure('SIGN_FAILED', 'certificate', 'The certificate has expired or is not valid yet');
  }
  if (!isReadable(identity.certificate.publicKey)) {
    throw new SigningFailure(
      'SIGN_FAILED',
      'certificate',
      'PDF readers cannot check this kind of certificate'
    );
  }
  return identity;
}

/** Readers of PDF documents check signatures by these keys alone. */
function isReadable({ asymmetricKeyType, asymmetricKeyDetails }: KeyObject) {
  if (asymmetricKeyType === 'rsa') return true;
  return ['prime256v1', 'secp384r1', 'secp521r1'].includes(asymmetricKeyDetails?.namedCurve ?? '');
}

async function findAll(passwords: CertificatePasswords = {}): Promise<FoundIdentities> {
  const found = await Promise.all(certificateSources.map((source) => source(passwords)));
  // People keep copies of their certificate files.
  const byThumbprint = new Map(
    found.flatMap(({ identities }) => identities).map((one) => [thumbprint(one.certificate), one])
  );
  return { identities: [...byThumbprint.values()], locked: found.flatMap(({ locked }) => locked) };
}

const thumbprint = (certificate: X509Certificate) => certificate.fingerprint.replaceAll(':', '');
