/*
 * Runs checkRevocation against a local web server that hands out lists of revoked certificates
 * made on the spot. The server starts first, since its port goes into the certificates that name a
 * list. Each case then makes a signer's certificate, puts the issuer's after it as the path, and
 * compares the answer for the given signing day.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import * as asn1 from 'asn1js';
import * as pki from 'pkijs';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { checkRevocation } from './revocation.ts';

/**
 * Months count from 0, so day(10) is 10 May 2026, midnight UTC.
 */
const day = (number: number) => new Date(Date.UTC(2026, 4, number));
const keyKind = { name: 'ECDSA', namedCurve: 'P-256' };
let lists: Record<string, ArrayBuffer>;
let issuer: pki.Certificate;
/**
 * A path without a list gets an empty body, which can't be parsed as a list, so the answer ends as
 * unknown.
 */
const server = createServer((request, response) =>
  response.end(Buffer.from(lists[request.url!] ?? new ArrayBuffer()))
);

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const [own, foreign] = await Promise.all([newKeys(), newKeys()]);
  issuer = await certificate(1, own);
  // The forged list has the same issuer name and entry as the good one; only the key differs, so
  // only checking the signature can tell them apart.
  lists = {
    '/list': await listOfRevoked(own.privateKey),
    '/forged': await listOfRevoked(foreign.privateKey),
    '/old': await listOfRevoked(own.privateKey, { nextUpdate: new pki.Time({ value: day(12) }) })
  };
});
afterAll(() => server.close());

// Number 7 is revoked on day 10: signed on day 20 it counts as revoked, on day 5 it was still
// good. Number 8 stands on no list.
test.each([
  ['revoked', 'before the signature', 7, '/list', 20],
  ['none', 'only after the signature', 7, '/list', 5],
  ['none', 'never', 8, '/list', 20],
  ['unknown', 'says a list that somebody else signed', 7, '/forged', 20],
  ['unknown', 'says a list that has long been replaced', 7, '/old', 20],
  ['unknown', 'says nobody, for want of a list', 7, '/missing', 20],
  ['none', 'says nobody, for the certificate names no list', 7, undefined, 20]
])('answers "%s" for a certificate revoked %s', async (answer, _case, serialNumber, list, signedOn) => {
  const signer = await certificate(serialNumber, await newKeys(), list);
  expect(await checkRevocation([signer, issuer], day(signedOn))).toBe(answer);
});

const newKeys = () => crypto.subtle.generateKey(keyKind, true, ['sign', 'verify']);

async function certificate(serialNumber: number, keys: CryptoKeyPair, list?: string) {
  const made = new pki.Certificate({ version: 2, serialNumber: new asn1.Integer({ value: serialNumber }) });
  made.issuer = made.subject = issuerName();
  made.notBefore.value = day(1);
  made.notAfter.value = day(30);
  await made.subjectPublicKeyInfo.importKey(keys.publicKey);
  if (list) {
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}${list}`;
    const point = new pki.DistributionPoint({
      distributionPoint: [new pki.GeneralName({ type: 6, value: address })]
    });
    const points = new pki.CRLDistributionPoints({ distributionPoints: [point] });
    made.extensions = [
      new pki.Extension({ extnID: pki.id_CRLDistributionPoints, extnValue: points.toSchema().toBER() })
    ];
  }
  await made.sign(keys.privateKey, 'SHA-256');
  return pki.Certificate.fromBER(made.toSchema(true).toBER());
}

/**
 * Without nextUpdate a list never counts as outdated; the extra fields come last so that a case
 * can add it.
 */
async function listOfRevoked(key: CryptoKey, more: object = {}) {
  const revoked = new pki.RevokedCertificate({
    userCertificate: new asn1.Integer({ value: 7 }),
    revocationDate: new pki.Time({ value: day(10) })
  });
  const list = new pki.CertificateRevocationList({
    issuer: issuerName(),
    thisUpdate: new pki.Time({ value: day(11) }),
    revokedCertificates: [revoked],
    ...more
  });
  await list.sign(key, 'SHA-256');
  return list.toSchema(true).toBER();
}

const issuerName = () =>
  new pki.RelativeDistinguishedNames({
    typesAndValues: [
      new pki.AttributeTypeAndValue({ type: '2.5.4.3', value: new asn1.Utf8String({ value: 'Izdavalac' }) })
    ]
  });
