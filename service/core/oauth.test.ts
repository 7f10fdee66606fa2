import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { Database } from './database.ts';
import { Connection, googleServer, microsoftServer } from './oauth.ts';

const folder = mkdtempSync(join(tmpdir(), 'velmora-oauth-'));
const db = new Database(folder);
db.run('CREATE TABLE mailboxes (id TEXT PRIMARY KEY, refresh_token TEXT)');
afterAll(() => {
  db.close();
  rmSync(folder, { recursive: true });
});
afterEach(() => vi.unstubAllGlobals());

const connectionTo = (server: typeof googleServer | URL) =>
  new Connection({
    name: 'Mail',
    server,
    scope: 'openid email',
    registration: () => ({ id: 'velmora', secret: 'secret' }),
    accounts: 'mailboxes',
    codes: { notConfigured: 'NOT_CONFIGURED', unreachable: 'UNREACHABLE', refused: 'REFUSED' }
  });

const formOf = (init?: RequestInit) => Object.fromEntries(new URLSearchParams(String(init?.body)));

test('a lasting token that changes with each renewal is kept, and all who wait share one renewal', async () => {
  const mail = connectionTo(googleServer);
  db.insert('mailboxes', { id: 'box', refresh_token: db.vault.seal('lasting-0') });
  let renewals = 0;
  let good = '';
  let isRevoked = false;
  vi.stubGlobal('fetch', async (address: string | URL, init?: RequestInit) => {
    if (String(address) === googleServer.token_endpoint) {
      if (formOf(init).refresh_token !== `lasting-${renewals}`) {
        return Response.json({ error: 'invalid_grant' }, { status: 400 });
      }
      renewals += 1;
      good = `Bearer access-${renewals}`;
      return Response.json({
        access_token: `access-${renewals}`,
        token_type: 'Bearer',
        expires_in: 3600,
        refresh_token: `lasting-${renewals}`
      });
    }
    const isGood = new Headers(init?.headers).get('authorization') === good;
    if (isRevoked || !isGood) return new Response('', { status: 401 });
    return Response.json({ method: init?.method, body: init?.body }, { status: 409 });
  });

  const tokens = await Promise.all([1, 2, 3].map(() => mail.accessToken(db, 'box')));
  expect(tokens).toEqual(['access-1', 'access-1', 'access-1']);
  const refused = await Promise.all([1, 2].map(() => mail.accessToken(db, 'box', 'access-1')));
  expect(refused, 'ended before its time').toEqual(['access-2', 'access-2']);

  good = 'none of those that were given';
  const answer = await mail.request(db, 'box', 'https://mail.example/drafts', {
    method: 'PUT',
    body: 'text'
  });
  expect([answer.status, await answer.json()]).toEqual([409, { method: 'PUT', body: 'text' }]);
  const kept = db.one<{ refresh_token: string }>("SELECT refresh_token FROM mailboxes WHERE id = 'box'")!;
  expect(db.vault.open(kept.refresh_token)).toBe('lasting-3');

  isRevoked = true;
  await expect(mail.read(db, 'box', 'https://mail.example/drafts')).rejects.toMatchObject({
    code: 'REFUSED'
  });
  db.run('DELETE FROM mailboxes');
  await expect(mail.accessToken(db, 'box'), 'taken away').rejects.toMatchObject({ code: 'REFUSED' });
});

test('Microsoft connects the accounts of any organisation', async () => {
  const mail = connectionTo(microsoftServer);
  const tenant = '11111111-2222-3333-4444-555555555555';
  const login = 'https://login.microsoftonline.com';
  const encode = (part: object) => Buffer.from(JSON.stringify(part)).toString('base64url');
  const seconds = Math.floor(Date.now() / 1000);
  const claims = {
    iss: `${login}/${tenant}/v2.0`,
    tid: tenant,
    aud: 'velmora',
    sub: '1',
    iat: seconds,
    exp: seconds + 3600,
    preferred_username: 'vera@firma.example'
  };
  let isDown = true;
  vi.stubGlobal('fetch', async (address: string | URL) => {
    if (isDown) throw new Error('offline');
    return Response.json(
      String(address).endsWith('/openid-configuration')
        ? {
            issuer: `${login}/{tenantid}/v2.0`,
            authorization_endpoint: `${login}/common/oauth2/v2.0/authorize`,
            token_endpoint: `${login}/common/oauth2/v2.0/token`
          }
        : {
            access_token: 'a',
            token_type: 'Bearer',
            refresh_token: 'lasting',
            id_token: `${encode({ alg: 'RS256' })}.${encode(claims)}.x`
          }
    );
  });
  const consent = { vault: db.vault, userId: 'u', redirectUri: 'http://localhost/oauth/return', state: 's' };
  await expect(mail.consentAddress(consent)).rejects.toMatchObject({ code: 'UNREACHABLE' });
  isDown = false;
  expect(await mail.consentAddress(consent)).toContain(`${login}/common/oauth2/v2.0/authorize?`);
  const { email, refreshToken } = await mail.redeem('code', consent);
  expect([email, db.vault.open(refreshToken)]).toEqual(['vera@firma.example', 'lasting']);
});
