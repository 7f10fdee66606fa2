import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTimestampAuthority, type TimestampAuthority } from './authority.ts';

// Queries and verdicts come from OpenSSL, so that the authority isn't measured by its own understanding.
const folder = mkdtempSync(join(tmpdir(), 'velmora-authority-'));
const file = (name: string) => join(folder, name);
const openssl = (...args: string[]) => execFileSync('openssl', args, { encoding: 'utf8', stdio: 'pipe' });
let authority: TimestampAuthority;

beforeAll(async () => {
  authority = await openTimestampAuthority(file('certificates'));
  writeFileSync(file('data'), 'Ugovor o zakupu');
});
afterAll(() => rmSync(folder, { recursive: true }));

test.each([
  ['with its certificate', ['-cert'], []],
  [
    'without certificate and nonce',
    ['-no_nonce'],
    ['-untrusted', file('certificates/time-stamp-authority.pem')]
  ]
])('stamps %s', async (_case, queryOptions, verifyOptions) => {
  openssl('ts', '-query', '-data', file('data'), '-sha512', ...queryOptions, '-out', file('query'));
  writeFileSync(file('answer'), await authority(readFileSync(file('query'))));

  const root = file('certificates/trusted/velmora-test-root.pem');
  const verified = ['-queryfile', file('query'), '-in', file('answer'), '-CAfile', root, ...verifyOptions];
  expect(openssl('ts', '-verify', ...verified)).toContain('Verification: OK');
});

test('refuses what it does not understand, with the reason', async () => {
  openssl('ts', '-query', '-data', file('data'), '-sha1', '-out', file('old'));
  writeFileSync(file('refused'), await authority(readFileSync(file('old'))));
  writeFileSync(file('broken'), await authority(new Uint8Array([1, 2, 3])));

  expect(openssl('ts', '-reply', '-in', file('refused'), '-text')).toContain('algorithm identifier');
  expect(openssl('ts', '-reply', '-in', file('broken'), '-text')).toContain('wrong format');
});

test('keeps its certificates from one start to the next', async () => {
  const before = readFileSync(file('certificates/djordje-curcic.p12'));
  await openTimestampAuthority(file('certificates'));
  expect(readFileSync(file('certificates/djordje-curcic.p12')).equals(before)).toBe(true);
});
