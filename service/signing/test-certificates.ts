import { generateKeyPair, randomBytes } from 'node:crypto';
import { access, mkdir, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import forge from 'node-forge';

type Person = { name: string; organisation?: string; fileName: string; isExpired?: boolean };
type Issued = { certificate: forge.pki.Certificate; key: forge.pki.rsa.PrivateKey };
type Subject = {
  name: string;
  organisation?: string;
  validFrom: number;
  validTo: number;
  extensions: object[];
};

const people: Person[] = [
  { name: 'Đorđe Čurčić', organisation: 'Ćilim i sinovi d.o.o.', fileName: 'djordje-curcic' },
  { name: 'Milica Šćepanović', fileName: 'milica-scepanovic' },
  { name: 'Žarko Đukić', organisation: 'Ćilim i sinovi d.o.o.', fileName: 'zarko-djukic', isExpired: true }
];

export const authorityFileName = 'time-stamp-authority.pem';

/**
 * Fills the folder on first use with certificate files of a few people, the password of each beside it, the
 * root that the signer is to trust, and the certificate of the time-stamp authority.
 */
export async function prepareTestCertificates(folder: string, password = samplePassword()) {
  // Written last, so that a start that was cut short is repeated.
  const authorityFile = join(folder, authorityFileName);
  if (await exists(authorityFile)) return;
  await mkdir(join(folder, 'trusted'), { recursive: true });

  const root = await issue({
    name: 'Velmora Test Root',
    organisation: 'Velmora',
    validFrom: -1,
    validTo: 3650,
    extensions: [
      { name: 'basicConstraints', cA: true, critical: true },
      { name: 'keyUsage', keyCertSign: true, cRLSign: true, critical: true }
    ]
  });
  await writeFile(
    join(folder, 'trusted', 'velmora-test-root.pem'),
    forge.pki.certificateToPem(root.certificate)
  );

  for (const person of people) {
    const issued = await issue({ ...person, ...validityOf(person), extensions: personExtensions }, root);
    const file = forge.pkcs12.toPkcs12Asn1(issued.key, [issued.certificate, root.certificate], password, {
      algorithm: 'aes256'
    });
    const path = join(folder, person.fileName);
    await writeFile(`${path}.p12`, forge.asn1.toDer(file).getBytes(), { encoding: 'latin1', mode: 0o600 });
    await writeFile(`${path}.password`, password, { mode: 0o600 });
  }

  const authority = await issue(
    {
      name: 'Velmora Test Time-Stamp Authority',
      organisation: 'Velmora',
      validFrom: -1,
      validTo: 1825,
      extensions: [
        { name: 'keyUsage', digitalSignature: true, critical: true },
        { name: 'extKeyUsage', timeStamping: true, critical: true }
      ]
    },
    root
  );
  const pem = forge.pki.certificateToPem(authority.certificate) + forge.pki.privateKeyToPem(authority.key);
  await writeFile(`${authorityFile}.draft`, pem, { mode: 0o600 });
  await rename(`${authorityFile}.draft`, authorityFile);
}

const samplePassword = () => process.env.VELMORA_CERTIFICATE_PASSWORD ?? 'velmora';

const validityOf = ({ isExpired }: Person) =>
  isExpired ? { validFrom: -400, validTo: -35 } : { validFrom: -1, validTo: 1095 };

const { Class, Type, create, oidToDer } = forge.asn1;
const sequence = (...values: forge.asn1.Asn1[]) => create(Class.UNIVERSAL, Type.SEQUENCE, true, values);

/** The statement by which an issuer declares a certificate as qualified. */
const qualified = sequence(
  sequence(create(Class.UNIVERSAL, Type.OID, false, oidToDer('0.4.0.1862.1.1').getBytes()))
);

const personExtensions = [
  { name: 'keyUsage', digitalSignature: true, nonRepudiation: true, critical: true },
  { id: '1.3.6.1.5.5.7.1.3', value: qualified }
];

/** `validFrom` and `validTo` count days from now. Without an issuer the certificate vouches for itself. */
async function issue(subject: Subject, issuer?: Issued): Promise<Issued> {
  const keys = await promisify(generateKeyPair)('rsa', { modulusLength: 2048 });
  const key = forge.pki.privateKeyFromPem(
    keys.privateKey.export({ type: 'pkcs1', format: 'pem' }) as string
  ) as forge.pki.rsa.PrivateKey;

  const certificate = forge.pki.createCertificate();
  certificate.publicKey = forge.pki.setRsaPublicKey(key.n, key.e);
  // A leading byte below 0x80 keeps the number positive.
  certificate.serialNumber = `4a${randomBytes(15).toString('hex')}`;
  certificate.validity.notBefore = daysFromNow(subject.validFrom);
  certificate.validity.notAfter = daysFromNow(subject.validTo);
  certificate.setSubject([
    { name: 'countryName', value: 'RS' },
    ...(subject.organisation ? [utf8('organizationName', subject.organisation)] : []),
    utf8('commonName', subject.name)
  ]);
  certificate.setIssuer((issuer?.certificate ?? certificate).subject.attributes);
  certificate.setExtensions([...subject.extensions, { name: 'subjectKeyIdentifier' }]);
  certificate.sign(issuer?.key ?? key, forge.md.sha256.create());
  return { certificate, key };
}

const utf8 = (name: string, value: string) => ({
  name,
  value,
  valueTagClass: Type.UTF8 as unknown as forge.asn1.Class
});

const daysFromNow = (days: number) => new Date(Date.now() + days * 24 * 60 * 60 * 1000);

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false
  );
