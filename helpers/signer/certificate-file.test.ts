import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { openCertificateFile } from './certificate-file.ts';

const folder = mkdtempSync(join(tmpdir(), 'velmora-certificates-'));
const file = (name: string) => join(folder, name);
const openssl = (...args: string[]) => execFileSync('openssl', args, { stdio: 'pipe' });
afterAll(() => rmSync(folder, { recursive: true }));

const rsa = ['-newkey', 'rsa:2048'];
const ellipticCurve = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-384'];

test.each([
  ["today's encryption", rsa, [], 'tajna'],
  ["today's encryption and letters beyond ASCII", rsa, [], 'žaba'],
  ['an elliptic curve', ellipticCurve, [], 'žaba'],
  ['the encryption of old exports', rsa, ['-legacy'], 'žaba']
])('opens a file with %s, and only with its password', (_case, keyKind, form, password) => {
  const [key, certificate] = [file('key.pem'), file('certificate.pem')];
  const subject = ['-utf8', '-subj', '/C=RS/CN=Đorđe Čurčić'];
  openssl('req', '-x509', '-nodes', ...keyKind, ...subject, '-keyout', key, '-out', certificate);
  const source = ['-inkey', key, '-in', certificate];
  openssl('pkcs12', '-export', ...form, ...source, '-passout', `pass:${password}`, '-out', file('own.p12'));

  const identities = openCertificateFile(readFileSync(file('own.p12')), password);
  expect(identities.map((identity) => identity.certificate.subject)).toEqual(['C=RS\nCN=Đorđe Čurčić']);
  expect(() => openCertificateFile(readFileSync(file('own.p12')), 'šala')).toThrow();
});
