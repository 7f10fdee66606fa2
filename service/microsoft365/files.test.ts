/*
 * Follows a Microsoft files account from connecting it, through browsing and copying, to its end
 * when the owner leaves the company. playMicrosoft replaces the global fetch with a table of
 * answers by path, so a test decides what Microsoft says and can change its mind midway. The
 * second test plays nothing and uses the account that comes with the sample data.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { getModules } from '#contract/company.ts';
import { downloadDriveNode } from '#contract/drive-files.ts';
import { listDriveWorkspaces } from '#contract/drive.ts';
import {
  authorizeMicrosoftFiles,
  connectMicrosoftFiles,
  findMicrosoftSites,
  importMicrosoftFile,
  listMicrosoftDrives,
  listMicrosoftFilesConnections,
  listMicrosoftItems
} from '#contract/microsoft365.ts';
import { emit } from '../core/events.ts';
import { useService } from '../core/service.double.ts';

const { person, db } = useService();
// Puts the environment and fetch back, so that one test's settings and answers don't reach the
// next.
afterEach(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
});

/**
 * One part of a JSON Web Token: JSON in base64url.
 */
const encode = (part: object) => Buffer.from(JSON.stringify(part)).toString('base64url');

/** Microsoft, by the paths that it is asked for. */
function playMicrosoft(answers: Record<string, unknown>) {
  vi.stubEnv('MICROSOFT_FILES_CLIENT_ID', 'velmora');
  vi.stubEnv('MICROSOFT_FILES_CLIENT_SECRET', 'secret');
  // Token times count in seconds, whereas Date.now() gives milliseconds.
  const now = Math.floor(Date.now() / 1000);
  const issuer = 'https://login.microsoftonline.com/common/v2.0';
  const claims = { iss: issuer, aud: 'velmora', sub: '1', iat: now, exp: now + 3600 };
  const known: Record<string, unknown> = {
    '/common/v2.0/.well-known/openid-configuration': {
      issuer,
      authorization_endpoint: `${issuer}/authorize`,
      token_endpoint: `${issuer}/token`
    },
    '/common/v2.0/token': {
      access_token: 'a',
      token_type: 'Bearer',
      expires_in: 3600,
      refresh_token: 'lasting-token',
      id_token: `${encode({ alg: 'RS256' })}.${encode({ ...claims, preferred_username: 'milica@firma.rs' })}.x`
    },
    ...answers
  };
  // The query is ignored and the path decoded, so a request for /v1.0/sites/s%2C1/drives finds the
  // key with 's,1'. A number in the table stands for an error status, a string for a raw body and
  // an object for JSON; a path that is not in the table answers 404.
  vi.stubGlobal('fetch', async (address: string | URL) => {
    const answer = known[decodeURIComponent(new URL(address).pathname)];
    if (typeof answer === 'number') return Response.json({}, { status: answer });
    return typeof answer === 'string'
      ? new Response(answer)
      : Response.json(answer ?? {}, { status: answer ? 200 : 404 });
  });
}

test('files are found on OneDrive and copied, as long as their owner works here', async () => {
  const { call, companyId } = await person('milica.saric', 'Triglav');
  // Asked before playMicrosoft sets the client id and secret, since afterwards the connection
  // counts as configured.
  expect(await call(authorizeMicrosoftFiles, { query: { state: 's' } })).toMatchObject({
    code: 'MICROSOFT_FILES_NOT_CONFIGURED'
  });
  const drive = '/v1.0/drives/b!1';
  // The second child is a notebook, with neither folder nor file, and must be missing from the
  // list. The link to the next page should be cut down to its token, 'more'.
  const answers: Record<string, unknown> = {
    '/v1.0/me/drives': { value: [{ id: 'b!1', name: 'OneDrive', driveType: 'business' }] },
    '/v1.0/sites/s,1/drives': 403,
    [`${drive}/root/children`]: {
      value: [
        { id: 'f', name: 'Ugovori', folder: {} },
        { id: 'n', name: 'Beležnica', package: { type: 'oneNote' } }
      ],
      '@odata.nextLink': 'https://graph.microsoft.com/v1.0/x?$skiptoken=more'
    },
    [`${drive}/items/u`]: { id: 'u', name: 'Ugovor.txt', size: 12, file: { mimeType: 'text/plain' } },
    [`${drive}/items/u/content`]: 'Ugovor važi.'
  };
  playMicrosoft(answers);
  const { id } = await call(connectMicrosoftFiles, { body: { code: 'c', state: 's' } });
  const params = { microsoftConnectionId: id };
  expect((await call(listMicrosoftFilesConnections)).connections).toMatchObject([
    { google_email: 'milica@firma.rs', owner_name: 'Milica Šarić', is_signed_out: false }
  ]);
  expect((await call(listMicrosoftDrives, { params })).drives).toHaveLength(1);
  expect(await call(listMicrosoftItems, { params, query: { drive_id: 'b!1', parent_id: '' } })).toMatchObject(
    {
      items: [{ id: 'f', name: 'Ugovori', is_folder: true }],
      next: 'more'
    }
  );

  const [workspace] = await call(listDriveWorkspaces);
  // The operation id is the same in both calls, so the second has to return the node of the first
  // instead of making another copy.
  const copy = () =>
    call(importMicrosoftFile, {
      params,
      body: { drive_id: 'b!1', item_id: 'u', parent_node_id: workspace!.root_node_id, operation_id: 'one' }
    });
  const { node_id: nodeId, name } = await copy();
  expect(name).toBe('Ugovor.txt');
  expect(await copy(), 'asked again after a lost answer').toEqual({ node_id: nodeId, name });
  expect(await call(downloadDriveNode, { params: { nodeId } })).toBe('Ugovor važi.');

  const site = () => call(listMicrosoftDrives, { params, query: { site_id: 's,1' } });
  // The site answers 403 while the account's own drives still open, so the place is to blame and
  // not the account.
  expect(await site()).toMatchObject({ code: 'MICROSOFT_PLACE_FORBIDDEN' });
  // Now the account's own drives fail as well, which turns the same request into a signed-out
  // account. playMicrosoft has to run again because it copied the answers when it was first
  // called.
  answers['/v1.0/me/drives'] = 401;
  playMicrosoft(answers);
  expect(await site()).toMatchObject({ code: 'MICROSOFT_FILES_REFUSED' });
  // Gives one state per Microsoft integration and leaves out other providers, so an empty list
  // means that no account is left.
  const states = async () =>
    (await call(getModules)).integrations.flatMap(({ provider, state }) =>
      provider === 'microsoft_365' ? state : []
    );
  expect(await states()).toEqual(['signed_out']);

  // Read before the event, which deletes the row that holds it.
  const { user_id: userId } = db().one<{ user_id: string }>(
    'SELECT user_id FROM microsoft_files_accounts WHERE id = :id',
    { id }
  )!;
  // Emitted directly, without removing the member, to check what the listener does by itself.
  emit(db(), 'member.removed', { companyId, userId });
  expect(await states()).toEqual([]);
  expect(await call(listMicrosoftDrives, { params })).toMatchObject({ code: 'NOT_FOUND' });
});

test('the sample account has files to copy, for administrators of its company alone', async () => {
  const { call } = await person('milica.saric', 'Sava');
  // No fetch is stubbed here: an account without a refresh token is answered from the sample
  // library.
  const [account] = (await call(listMicrosoftFilesConnections)).connections;
  const params = { microsoftConnectionId: account!.id };
  const { sites } = await call(findMicrosoftSites, { params, query: { q: 'prod' } });
  const { drives } = await call(listMicrosoftDrives, { params, query: { site_id: sites[0]!.id } });
  const { items } = await call(listMicrosoftItems, {
    params,
    query: { drive_id: drives[0]!.id, parent_id: '' }
  });
  expect(items.map(({ name }) => name)).toEqual(['Ugovori', 'Plan prodaje 2026.xlsx']);
  const nikola = await person('nikola.djukic', 'Sava');
  // Nikola belongs to the same company, so it is his role that keeps him out.
  expect(await nikola.call(listMicrosoftDrives, { params })).toMatchObject({ code: 'FORBIDDEN' });
});
