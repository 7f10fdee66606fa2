import { generateKeyPair, randomBytes } from 'node:crypto';
import { access, mkdir, readFile, rename, writeFile } from 'node:fs/promises';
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
const rootFileName = 'test-root.pem';

const underWay = new Map<string, Promise<void>>();

/**
 * Fills the folder on first use with certificate files of a few people, the password of each beside it, the
 * root that the signer is to trust, and the certificate of the time-stamp authority.
 */
export function prepareTestCertificates(folder: string, password = samplePassword()) {
  // The samples and the authority ask at the same time, and their certificates need the same root.
  const preparation =
    underWay.get(folder) ?? prepare(folder, password).finally(() => underWay.delete(folder));
  underWay.set(folder, preparation);
  return preparation;
}

async function prepare(folder: string, password: string) {
  // Written last, so that a start that was cut short is repeated.
  const authorityFile = join(folder, authorityFileName);
  if (await exists(authorityFile)) return;
  await mkdir(join(folder, 'trusted'), { recursive: true });

  const root = await issue({
    name: 'Velmora Test Root',
    organisation: 'Velmora',
    validFrom: -1000,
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
  await writeFile(join(folder, rootFileName), pemOf(root), { mode: 0o600 });

  const addPerson = async (person: Person) => {
    const issued = await issue({ ...person, ...validityOf(person), extensions: personExtensions }, root);
    const file = forge.pkcs12.toPkcs12Asn1(issued.key, [issued.certificate, root.certificate], password, {
      algorithm: 'aes256'
    });
    const path = join(folder, person.fileName);
    await writeFile(`${path}.p12`, forge.asn1.toDer(file).getBytes(), { encoding: 'latin1', mode: 0o600 });
    await writeFile(`${path}.password`, password, { mode: 0o600 });
  };
  const [authority] = await Promise.all([
    issue(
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
    ),
    ...people.map(addPerson)
  ]);
  await writeFile(`${authorityFile}.draft`, pemOf(authority), { mode: 0o600 });
  await rename(`${authorityFile}.draft`, authorityFile);
}

const pemOf = ({ certificate, key }: Issued) =>
  forge.pki.certificateToPem(certificate) + forge.pki.privateKeyToPem(key);

/** A certificate of the folder's root for one sample. `validFrom` and `validTo` count days from now. */
export async function issueSampleCertificate(folder: string, person: Omit<Subject, 'extensions'>) {
  const pem = await readFile(join(folder, rootFileName), 'utf8');
  const [certificate = '', key = ''] = pem.split(/(?=-----BEGIN RSA)/);
  const root = {
    certificate: forge.pki.certificateFromPem(certificate),
    key: forge.pki.privateKeyFromPem(key)
  };
  return issue({ ...person, extensions: personExtensions }, root);
}

/** What one of the people signs with. */
export async function openTestIdentity(folder: string, fileName: string): Promise<Issued> {
  const der = forge.asn1.fromDer(await readFile(join(folder, `${fileName}.p12`), 'latin1'));
  const store = forge.pkcs12.pkcs12FromAsn1(
    der,
    await readFile(join(folder, `${fileName}.password`), 'utf8')
  );
  const { pkcs8ShroudedKeyBag: keyBag, certBag } = forge.pki.oids as Record<string, string>;
  const bagsOf = (type: string) => store.getBags({ bagType: type })[type]!;
  return {
    certificate: bagsOf(certBag!)[0]!.cert!,
    key: bagsOf(keyBag!)[0]!.key as forge.pki.rsa.PrivateKey
  };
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
