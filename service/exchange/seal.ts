import { generateKeyPairSync, randomBytes, X509Certificate } from 'node:crypto';
import forge from 'node-forge';
import { SignedXml } from 'xml-crypto';
import type { InvoiceCertificate } from '#contract/invoices.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';

const setting = 'exchange-seal';
const algorithms = {
  signature: 'http://www.w3.org/2001/04/xmldsig-more#rsa-sha256',
  canonical: 'http://www.w3.org/2001/10/xml-exc-c14n#',
  enveloped: 'http://www.w3.org/2000/09/xmldsig#enveloped-signature',
  digest: 'http://www.w3.org/2001/04/xmlenc#sha256'
} as const;

/** The only place that the invoice's schema has for a signature: before all else. */
const extensions =
  '<ext:UBLExtensions xmlns:ext="urn:oasis:names:specification:ubl:schema:xsd:CommonExtensionComponents-2">' +
  '<ext:UBLExtension><ext:ExtensionContent></ext:ExtensionContent></ext:UBLExtension></ext:UBLExtensions>';

/** The exchange vouches for each invoice that it holds by an enveloped signature. */
export function sealXml(db: Database, xml: string) {
  const { key, certificate } = findSeal(db);
  const signature = new SignedXml({
    privateKey: key,
    publicCert: certificate,
    signatureAlgorithm: algorithms.signature,
    canonicalizationAlgorithm: algorithms.canonical
  });
  signature.addReference({
    xpath: '/*',
    uri: '',
    isEmptyUri: true,
    transforms: [algorithms.enveloped, algorithms.canonical],
    digestAlgorithm: algorithms.digest
  });
  signature.computeSignature(xml.replace(/<\w[^>]*>/, `$&${extensions}`), {
    prefix: 'ds',
    location: { reference: "//*[local-name()='ExtensionContent']", action: 'append' }
  });
  return signature.getSignedXml();
}

/** Whose signatures an invoice carries. */
export function readCertificates(xml: string): InvoiceCertificate[] {
  return [...xml.matchAll(/<(?:\w+:)?X509Certificate>([^<]+)</g)].flatMap(([, content = '']) => {
    try {
      const certificate = new X509Certificate(Buffer.from(content, 'base64'));
      return [
        {
          subject: certificate.subject.replaceAll('\n', ', '),
          issuer: certificate.issuer.replaceAll('\n', ', '),
          serial_number: certificate.serialNumber,
          valid_from: new Date(certificate.validFrom).toISOString(),
          valid_to: new Date(certificate.validTo).toISOString()
        }
      ];
    } catch {
      return [];
    }
  });
}

type Seal = { key: string; certificate: string };

/**
 * Made on first use; this exchange lives in this data folder alone. Its key is itself sealed, and makes way for a new one
 * where it can't be opened or still lies there as it is.
 */
function findSeal(db: Database): Seal {
  const kept = db.one<{ value: string }>('SELECT value FROM settings WHERE name = :setting', { setting });
  const known = kept && (JSON.parse(kept.value) as Seal);
  const key = known && db.vault.open(known.key);
  if (key) return { ...known, key };
  const seal = makeSeal();
  const value = JSON.stringify({ ...seal, key: db.vault.seal(seal.key) });
  db.run('INSERT OR REPLACE INTO settings (name, value) VALUES (:setting, :value)', { setting, value });
  return seal;
}

function makeSeal(): Seal {
  const { privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
  const pem = privateKey.export({ type: 'pkcs1', format: 'pem' }) as string;
  const key = forge.pki.privateKeyFromPem(pem) as forge.pki.rsa.PrivateKey;
  const certificate = forge.pki.createCertificate();
  certificate.publicKey = forge.pki.setRsaPublicKey(key.n, key.e);
  certificate.serialNumber = `4a${randomBytes(15).toString('hex')}`;
  certificate.validity.notBefore = new Date();
  certificate.validity.notAfter = new Date(Date.now() + 5 * 365 * dayLength);
  const name = [
    { name: 'countryName', value: 'RS' },
    { name: 'commonName', value: 'Sistem e-faktura (lokalni)' }
  ];
  certificate.setSubject(name);
  certificate.setIssuer(name);
  certificate.sign(key, forge.md.sha256.create());
  return { key: pem, certificate: forge.pki.certificateToPem(certificate) };
}
