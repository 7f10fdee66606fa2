import { createPrivateKey, sign, X509Certificate } from 'node:crypto';
import forge from 'node-forge';
import type { SigningIdentity } from './certificate-sources.ts';

const { oids } = forge.pki;

/** Reads a PKCS#12 file. */
export function openCertificateFile(file: Uint8Array, password: string): SigningIdentity[] {
  const bags = decrypt(file, password).safeContents.flatMap((contents) => contents.safeBags);
  const certificates = bags.flatMap((bag) => (bag.type === oids.certBag ? [readCertificate(bag)] : []));
  const keys = bags.flatMap((bag) =>
    bag.type === oids.pkcs8ShroudedKeyBag || bag.type === oids.keyBag ? [readKey(bag)] : []
  );

  return keys.flatMap((key) => {
    const certificate = certificates.find((candidate) => candidate.checkPrivateKey(key));
    if (!certificate) return [];
    return {
      certificate,
      issuers: certificates.filter((other) => other !== certificate),
      sign: async (data) => sign('sha256', data, key)
    };
  });
}

/** Whether it is one at all, whatever its password. */
export function isCertificateFile(file: Uint8Array): boolean {
  try {
    const [version, contents] = forge.asn1.fromDer(toBinary(file)).value as forge.asn1.Asn1[];
    return version?.value === '\x03' && Array.isArray(contents?.value);
  } catch {
    return false;
  }
}

function decrypt(file: Uint8Array, password: string) {
  const content = forge.asn1.fromDer(toBinary(file));
  try {
    return forge.pkcs12.pkcs12FromAsn1(content, password);
  } catch (error) {
    const encoded = forge.util.encodeUtf8(password);
    if (encoded === password) throw error;
    // Files of today encrypt with the password's UTF-8 form but compute their check sum with another one,
    // and the library knows one form for both. Without the check sum, the decryption itself must tell.
    (content.value as forge.asn1.Asn1[]).splice(2);
    return forge.pkcs12.pkcs12FromAsn1(content, encoded);
  }
}

// The library understands RSA alone; of anything else it leaves the encoded form.
function readCertificate(bag: forge.pkcs12.Bag) {
  const encoded = bag.cert ? forge.pki.certificateToAsn1(bag.cert) : bag.asn1;
  return new X509Certificate(toBytes(encoded));
}

function readKey(bag: forge.pkcs12.Bag) {
  const encoded = bag.key ? forge.pki.wrapRsaPrivateKey(forge.pki.privateKeyToAsn1(bag.key)) : bag.asn1;
  return createPrivateKey({ key: toBytes(encoded), format: 'der', type: 'pkcs8' });
}

const toBinary = (bytes: Uint8Array) => Buffer.from(bytes).toString('latin1');
const toBytes = (encoded: forge.asn1.Asn1) => Buffer.from(forge.asn1.toDer(encoded).getBytes(), 'latin1');
