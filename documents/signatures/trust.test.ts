/*
 * Sets up two separate sets of test certificates and checks that findTrustedPath accepts a
 * certificate through its own set's trusted issuers, but not a stranger's, whatever other
 * certificates come along.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import * as pki from 'pkijs';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { prepareTestCertificates } from '#service/signing/test-certificates.ts';
import { findIdentity, listCertificates } from '../../helpers/signer/certificate-sources.ts';
import { findTrustedPath, readTrustedIssuers } from './trust.ts';

const folder = mkdtempSync(join(tmpdir(), 'velmora-trust-'));
afterEach(() => vi.unstubAllEnvs());
afterAll(() => rmSync(folder, { recursive: true }));

test('a stranger gains no trust from certificates that the document brings along', async () => {
  const own = await readDesk('own');
  const stranger = await readDesk('stranger');
  const check = (certificate: pki.Certificate, others: pki.Certificate[]) =>
    findTrustedPath(certificate, others, own.trusted, new Date());

  // The same statement with a broken seal of its issuer.
  const twin = pki.Certificate.fromBER(stranger.certificate.toSchema().toBER());
  // One flipped bit spoils the signature but keeps names and key. The twin's encoding now differs,
  // so it isn't filtered out as the same certificate.
  twin.signatureValue.valueBlock.valueHexView[9]! ^= 1;

  expect(await check(own.certificate, stranger.trusted)).toHaveLength(2);
  expect(await check(stranger.certificate, stranger.trusted)).toBeUndefined();
  expect(await check(stranger.certificate, [twin, own.certificate])).toBeUndefined();
});

/**
 * Calls must run one after another: the stubbed variable is shared by the whole process, and
 * readTrustedIssuers reads it when called.
 */
async function readDesk(name: string) {
  await prepareTestCertificates(join(folder, name));
  vi.stubEnv('VELMORA_CERTIFICATES', join(folder, name));
  const [first] = await listCertificates();
  const { certificate } = await findIdentity(first!.Thumbprint);
  return {
    certificate: pki.Certificate.fromBER(new Uint8Array(certificate.raw)),
    trusted: await readTrustedIssuers()
  };
}
