/*
 * Signs a short text with a test identity and checks that checkSignature calls it intact for that
 * text but not for another. It then puts the signed text inside the message, which must not make a
 * different document pass.
 */
import * as asn1 from 'asn1js';
import * as pki from 'pkijs';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startTestRelay } from '#service/signing/test-relay.ts';
import {
  findIdentity,
  listCertificates,
  type SigningIdentity
} from '../../helpers/signer/certificate-sources.ts';
import { checkSignature } from './signature-check.ts';
import { createSignedMessage } from '../../helpers/signer/signed-message.ts';

let desk: Awaited<ReturnType<typeof startTestRelay>>;
let identity: SigningIdentity;
beforeAll(async () => {
  desk = await startTestRelay();
  vi.stubEnv('VELMORA_CERTIFICATES', desk.certificates);
  identity = await findIdentity((await listCertificates())[0]!.Thumbprint);
});
afterAll(() => desk.stop());

const signedText = new TextEncoder().encode('Cena: 100 dinara');
const otherText = new TextEncoder().encode('Cena: 900 dinara');

test('a signature vouches for the document, not for content that it brings along', async () => {
  const message = await createSignedMessage(signedText, identity);
  // No issuer is trusted here, because isIntact doesn't depend on trust.
  const check = (encoded: Uint8Array, text: Uint8Array) => checkSignature(encoded, text, [], new Date());
  expect(await check(message, signedText)).toMatchObject({ isIntact: true });
  expect(await check(message, otherText)).toMatchObject({ isIntact: false });
  // checkSignature answers undefined for a message with content of its own, so the test accepts
  // that as well as false.
  expect((await check(withContent(message, signedText), otherText))?.isIntact).not.toBe(true);
});

function withContent(message: Uint8Array, content: Uint8Array<ArrayBuffer>) {
  const outer = pki.ContentInfo.fromBER(new Uint8Array(message));
  const signed = new pki.SignedData({ schema: outer.content });
  // Only the content is added; the signature itself stays as it was made.
  signed.encapContentInfo.eContent = new asn1.OctetString({ valueHex: content });
  outer.content = signed.toSchema(true);
  return new Uint8Array(outer.toSchema().toBER());
}
