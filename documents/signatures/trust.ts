import { X509Certificate } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import * as pki from 'pkijs';

/** The accepted issuers that a trusted list names, in PEM form, where such a list was put beside the program. */
const trustedListPath = join(import.meta.dirname, 'eu-trusted-list-cache.txt');

/** Certificates whose word is taken: those in the folder "trusted" beside the user's own, and the trusted list's. */
export async function readTrustedIssuers(
  certificates = process.env.VELMORA_CERTIFICATES
): Promise<pki.Certificate[]> {
  const folder = certificates && join(certificates, 'trusted');
  const names = folder ? await readdir(folder).catch(() => []) : [];
  const paths = [trustedListPath, ...names.map((name) => join(folder!, name))];
  const files = await Promise.all(paths.map((path) => readFile(path).catch(() => Buffer.alloc(0))));
  return files.flatMap(readCertificates);
}

function readCertificates(file: Buffer) {
  const texts = file.toString('latin1').match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g);
  return (texts ?? [file]).flatMap((encoded) => {
    try {
      return [pki.Certificate.fromBER(new Uint8Array(new X509Certificate(encoded).raw))];
    } catch {
      // Other files may lie in the folder; a certificate that can't be read vouches for nobody.
      return [];
    }
  });
}

/** The way from a certificate up to a trusted issuer as it stood at the given time, or nothing. */
export async function findTrustedPath(
  certificate: pki.Certificate,
  others: pki.Certificate[],
  trusted: pki.Certificate[],
  at: Date
): Promise<pki.Certificate[] | undefined> {
  const own = encode(certificate);
  const isSame = (other: pki.Certificate) => encode(other).equals(own);
  // Somebody may trust a certificate that no issuer stands behind.
  if (trusted.some(isSame)) {
    return certificate.notBefore.value <= at && at <= certificate.notAfter.value ? [certificate] : undefined;
  }
  const engine = new pki.CertificateChainValidationEngine({
    trustedCerts: trusted,
    // The last one is the one that gets checked, and it must not stand in the list twice.
    certs: [...others.filter((other) => !isSame(other)), certificate],
    checkDate: at
  });
  const { result, certificatePath } = await engine.verify();
  // The list comes with the document. A forged twin in it can make the library drop the last one and check another.
  return result && certificatePath?.[0] === certificate ? certificatePath : undefined;
}

const encode = (certificate: pki.Certificate) => Buffer.from(certificate.toSchema().toBER());
