import { exportJWK, generateKeyPair, SignJWT } from 'jose';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { useVisitors } from './visitors.double.ts';

const { newBrowser, register, proveAddress } = useVisitors();
const google = await generateKeyPair('RS256');
const stranger = await generateKeyPair('RS256');

beforeAll(async () => {
  vi.stubEnv('VITE_GOOGLE_CLIENT_ID', 'velmora-page');
  const keys = [{ ...(await exportJWK(google.publicKey)), kid: 'key', alg: 'RS256' }];
  const { fetch } = globalThis;
  vi.stubGlobal('fetch', async (address: string | URL, options?: RequestInit) =>
    String(address).startsWith('https://www.googleapis.com/')
      ? Response.json({ keys })
      : fetch(address, options)
  );
});
afterAll(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
});

function idToken(claims: object, { key = google.privateKey, audience = 'velmora-page' } = {}) {
  return new SignJWT({ email_verified: true, ...claims })
    .setProtectedHeader({ alg: 'RS256', kid: 'key' })
    .setIssuer('https://accounts.google.com')
    .setAudience(audience)
    .setExpirationTime('5m')
    .sign(key);
}

const signIn = async (token: Promise<string>) =>
  newBrowser().call('POST', '/user/oauth/google', { id_token: await token });

test('Google signs in the owner of an address that has been shown to be his', async () => {
  const owner = await register();
  const { email } = owner;
  const claims = { sub: 'vera', email };
  const notLinked = { status: 403, code: 'PROVIDER_NOT_LINKED' };
  expect(await signIn(idToken(claims)), 'anybody can register with an address').toMatchObject(notLinked);

  await proveAddress(owner);
  expect(await signIn(idToken({ ...claims, email_verified: false }))).toMatchObject(notLinked);
  expect(await signIn(idToken(claims))).toMatchObject({ ok: true });
  expect(await signIn(idToken({ ...claims, email: 'druga@primer.rs' })), 'known by now').toMatchObject({
    ok: true
  });
});

test.each([
  ['signed by somebody else', { key: stranger.privateKey }],
  ['made for another application', { audience: 'other-page' }]
])('a token %s is refused', async (_case, forged) => {
  const answer = await signIn(idToken({ sub: 'vera', email: 'milica.saric@savaoprema.rs' }, forged));
  expect(answer).toMatchObject({ status: 401, code: 'PROVIDER_TOKEN_INVALID' });
});

test('a provider that is not configured says so', async () => {
  const answer = await newBrowser().call('POST', '/user/oauth/microsoft', { id_token: 'x', nonce: 'y' });
  expect(answer).toMatchObject({ status: 503, code: 'PROVIDER_NOT_CONFIGURED' });
});
