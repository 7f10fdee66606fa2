import { generateKeyPair, randomBytes, X509Certificate, type KeyObject } from 'node:crypto';
import { promisify } from 'node:util';
import forge from 'node-forge';
import type { InvoiceCertificate } from '#contract/invoices.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { inThreads } from '../core/workers.ts';
import type * as sealing from './sealing.ts';
import { seal, type Seal } from './sealing.ts';

const setting = 'exchange-seal';
/** A thousand lines take a third of a second. */
const longXml = 100_000;
const { seal: sealElsewhere } = inThreads<typeof sealing>(new URL('./sealing.ts', import.meta.url));

/** The exchange vouches for each invoice that it holds by an enveloped signature. */
export async function sealXml(db: Database, xml: string) {
  const order = { xml, ...(findSeal(db) ?? (await addSeal(db))) };
  return xml.length < longXml ? seal(order) : sealElsewhere(order);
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

/** Its key is itself sealed, and makes way for a new one where it can't be opened or still lies there as it is. */
function findSeal(db: Database): Seal | undefined {
  const kept = db.one<{ value: string }>('SELECT value FROM settings WHERE name = :setting', { setting });
  const known = kept && (JSON.parse(kept.value) as Seal);
  const key = known && db.vault.open(known.key);
  return key ? { ...known, key } : undefined;
}

/** On first use; this exchange lives in this data folder alone. */
async function addSeal(db: Database) {
  // Its numbers are found by chance, sometimes after seconds, for which nobody else waits.
  const { privateKey } = await makeKeys('rsa', { modulusLength: 2048 });
  const known = findSeal(db);
  if (known) return known;
  const seal = certify(privateKey);
  const value = JSON.stringify({ ...seal, key: db.vault.seal(seal.key) });
  db.run('INSERT OR REPLACE INTO settings (name, value) VALUES (:setting, :value)', { setting, value });
  return seal;
}

const makeKeys = promisify(generateKeyPair);

function certify(privateKey: KeyObject): Seal {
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
