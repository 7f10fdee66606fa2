import { createHash } from 'node:crypto';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js';
import { afterEach, expect, test, vi } from 'vitest';
import { approveAuthorization, denyAuthorization, getAuthorization } from '#contract/assistants.ts';
import { listApiKeys, revokeApiKey } from '#contract/api-keys.ts';
import { listPortfolios } from '#contract/asset-assurance.ts';
import { createDriveFolder, listDriveChildren, listDriveWorkspaces } from '#contract/drive.ts';
import type { Body } from '#contract/endpoint.ts';
import { listSessions, revokeOtherSessions, revokeSession } from '#contract/user-security.ts';
import { endAccountant, setAccountant } from '../accountant/clients.ts';
import { writeCollected } from '../core/counting.ts';
import { useService } from '../core/service.double.ts';
import { removeMember } from '../people/members.ts';

const { person, address, db, companyId: idOf } = useService();
afterEach(() => void vi.useRealTimers());

const verifier = 'a-secret-that-only-the-program-knows-0123456789';
const redirect = 'http://127.0.0.1:3117/callback';
type Consent = Body<typeof approveAuthorization>;
type Answer = Record<string, unknown> & { result?: { content?: { text: string }[]; isError?: boolean } };

const post = (path: string, body: object | URLSearchParams, headers: Record<string, string> = {}) =>
  fetch(`${address()}${path}`, {
    method: 'POST',
    headers: {
      ...(!(body instanceof URLSearchParams) && { 'Content-Type': 'application/json' }),
      ...headers
    },
    body: body instanceof URLSearchParams ? body : JSON.stringify(body)
  });
const askTokens = async (fields: Record<string, string>) => {
  const answer = await post('/v1/oauth/token', new URLSearchParams(fields));
  return (await answer.json()) as { access_token: string; refresh_token: string; error?: string };
};

/** A program that registers, and sends its user to the page where he is asked. */
async function beginConsent(change: Record<string, string> = {}, home = redirect) {
  const registered = await post('/v1/oauth/register', { client_name: 'Pomoćnik', redirect_uris: [home] });
  const { client_id: clientId } = (await registered.json()) as { client_id: string };
  const query = new URLSearchParams({
    client_id: clientId,
    // It listens at another port each time.
    redirect_uri: home.replace('3117', '4999'),
    response_type: 'code',
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
    state: 'mine',
    ...change
  });
  const sent = await fetch(`${address()}/v1/oauth/authorize?${query}`, { redirect: 'manual' });
  const location = sent.headers.get('location');
  return {
    clientId,
    status: sent.status,
    request: location ? (new URL(location).searchParams.get('request') ?? '') : ''
  };
}

const useTool = (token: string, name: string, sent: object) =>
  callMcp(token, 'tools/call', { name, arguments: sent });
async function callMcp(token: string, method: string, params: object = {}) {
  const answer = await post(
    '/v1/mcp',
    { jsonrpc: '2.0', id: 1, method, params },
    { Authorization: `Bearer ${token}` }
  );
  return answer.status === 200 ? ((await answer.json()) as Answer) : { status: answer.status };
}
const said = (answer: object) => (answer as Answer).result?.content?.[0]?.text ?? '';

test('an assistant reaches what its user has opened to it, until somebody ends that', async () => {
  const milica = await person('milica.saric', 'Sava');
  const { call, companyId } = milica;
  const drive = (await call(listDriveWorkspaces)).find((workspace) => !workspace.is_system)!;
  const {
    node: { id: folder }
  } = await call(createDriveFolder, {
    params: { nodeId: drive.root_node_id },
    body: { name: 'Za pomoćnika' }
  });

  const { clientId, request } = await beginConsent();
  expect(await call(getAuthorization, { query: { request } })).toEqual({
    client_name: 'Pomoćnik',
    client_address: '127.0.0.1:4999'
  });
  const consent = {
    request,
    company_id: companyId,
    tools: ['find_files' as const, 'read_file' as const, 'save_file' as const],
    drive_grants: [
      { workspace_id: drive.id, node_id: folder, allow_mask: 3 as const, applies_to_children: true as const }
    ]
  };
  const { redirect_to: back } = await call(approveAuthorization, { body: consent });
  expect(await call(approveAuthorization, { body: consent })).toMatchObject({ code: 'REQUEST_GONE' });
  const code = new URL(back).searchParams.get('code')!;
  const codeFields = {
    grant_type: 'authorization_code',
    client_id: clientId,
    code,
    redirect_uri: redirect.replace('3117', '4999')
  };
  expect(await askTokens({ ...codeFields, code_verifier: 'guessed' })).toMatchObject({
    error: 'invalid_grant'
  });
  const first = await askTokens({ ...codeFields, code_verifier: verifier });

  expect(await callMcp(first.access_token, 'tools/list')).toMatchObject({
    result: { tools: [{ name: 'find_files' }, { name: 'read_file' }, { name: 'save_file' }] }
  });
  const saved = said(
    await useTool(first.access_token, 'save_file', { name: 'Beleška.txt', text: 'Ponuda važi do petka' })
  );
  const id = saved.split(' ').at(-1)!;
  await expect
    .poll(async () => said(await useTool(first.access_token, 'read_file', { id })))
    .toContain('Ponuda važi do petka');
  expect(said(await useTool(first.access_token, 'find_files', { query: 'beleška' }))).toContain(id);
  for (let count = 0; count < 26; count += 1)
    await useTool(first.access_token, 'save_file', { name: `Sertifikat ${count}.txt`, text: '' });
  const many = said(await useTool(first.access_token, 'find_files', { query: 'sertifikat' }));
  expect(many.split('\n')).toHaveLength(26);
  expect(many).toContain('There are more');
  db().run("UPDATE drive_texts SET text = printf('%.*c', 2000000, 'a') WHERE node_id = :id", {
    id: Number(id)
  });
  expect(said(await useTool(first.access_token, 'read_file', { id, from: 1_999_999 }))).toBe(
    "a\n[The file has more text, which isn't read]"
  );
  // Milica sees this one, her assistant doesn't.
  const other = db().one<{ id: number }>(
    'SELECT id FROM drive_nodes WHERE workspace_id = :drive AND is_file = 1 AND parent_id <> :folder LIMIT 1',
    { drive: Number(drive.id), folder: Number(folder) }
  )!;
  expect(await useTool(first.access_token, 'read_file', { id: other.id })).toMatchObject({
    result: { isError: true }
  });

  const renewal = { grant_type: 'refresh_token', client_id: clientId, refresh_token: first.refresh_token };
  let next = await askTokens(renewal);
  // Its answer was lost, or two windows renew at once.
  expect((await askTokens(renewal)).refresh_token).toBe(next.refresh_token);

  for (let times = 0; times < 3; times += 1)
    next = await askTokens({ ...renewal, refresh_token: next.refresh_token });
  expect((await askTokens(renewal)).refresh_token, 'a slow window').toBe(next.refresh_token);

  writeCollected(db());
  const key = (await call(listApiKeys)).keys.find(({ name }) => name === 'Pomoćnik')!;
  expect(key).toMatchObject({ kind: 'assistant', user_name: 'Milica Šarić' });
  expect(key.last_used_at).not.toBeNull();
  await call(revokeApiKey, { params: { apiKeyId: key.id } });
  expect(await callMcp(next.access_token, 'tools/list')).toEqual({ status: 401 });
  expect(await askTokens({ ...renewal, refresh_token: next.refresh_token })).toMatchObject({
    error: 'invalid_grant'
  });
});

test('a request that somebody has changed is none, nor is one that has waited too long', async () => {
  const { call } = await person('milica.saric', 'Sava');
  const { request } = await beginConsent();
  const ask = (asked: string) => call(getAuthorization, { query: { request: asked } });
  const [text = '', seal] = request.split('.');
  const changed = Buffer.from(text, 'base64url').toString().replace(':4999', ':4998');
  const forged = `${Buffer.from(changed).toString('base64url')}.${seal}`;
  expect(await ask(forged)).toMatchObject({ code: 'REQUEST_GONE' });
  expect(await ask(request)).toMatchObject({ client_name: 'Pomoćnik' });
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11 * 60_000 });
  expect(await ask(request)).toMatchObject({ code: 'REQUEST_GONE' });
});

test('nobody is sent to an address that the program has not registered, and a code that comes twice ends all', async () => {
  expect(await beginConsent({ redirect_uri: 'https://elsewhere.example/' })).toMatchObject({ status: 400 });
  for (const hostile of [
    'java\tscript:alert(1)',
    'DATA:text/html,x',
    'blob:https://x.example/1',
    'file:///x'
  ]) {
    const refused = await post('/v1/oauth/register', { redirect_uris: [hostile] });
    expect(await refused.json(), hostile).toMatchObject({ error: 'invalid_redirect_uri' });
  }
  for (const path of ['/.well-known/openid-configuration', '/.well-known/oauth-authorization-server/v1'])
    expect((await fetch(address() + path)).headers.get('content-type'), path).toContain('json');

  const { call, companyId } = await person('milica.saric', 'Sava');
  const denied = await beginConsent();
  const { redirect_to: back } = await call(denyAuthorization, { body: { request: denied.request } });
  expect(Object.fromEntries(new URL(back).searchParams)).toEqual({ error: 'access_denied', state: 'mine' });

  const [drive] = await call(listDriveWorkspaces);
  const { clientId, request } = await beginConsent();
  const grant = { workspace_id: drive!.id, node_id: drive!.root_node_id, applies_to_children: true as const };
  const approved = await call(approveAuthorization, {
    body: {
      request,
      company_id: companyId,
      tools: ['find_files'],
      drive_grants: [{ ...grant, allow_mask: 1 }]
    }
  });
  const fields = {
    grant_type: 'authorization_code',
    client_id: clientId,
    code: new URL(approved.redirect_to).searchParams.get('code')!,
    redirect_uri: redirect.replace('3117', '4999'),
    code_verifier: verifier
  };
  const nonsense = await post('/v1/oauth/token', { ...fields, code: { a: 1 } });
  expect(await nonsense.json()).toMatchObject({ error: 'invalid_grant' });
  const { access_token: token } = await askTokens(fields);
  expect(await callMcp(token, 'ping')).toMatchObject({ result: {} });
  expect(await askTokens(fields)).toMatchObject({ error: 'invalid_grant' });
  expect(await callMcp(token, 'ping')).toEqual({ status: 401 });
});

/** What an assistant keeps of its user's consent. */
class Keeper implements OAuthClientProvider {
  readonly redirectUrl = 'http://127.0.0.1:3118/callback';
  readonly clientMetadata = { client_name: 'Pomoćnik', redirect_uris: [this.redirectUrl] };
  client?: OAuthClientInformationMixed;
  kept?: OAuthTokens;
  verifier = '';
  page?: URL;

  clientInformation = () => this.client;
  saveClientInformation = (client: OAuthClientInformationMixed) => void (this.client = client);
  tokens = () => this.kept;
  saveTokens = (tokens: OAuthTokens) => void (this.kept = tokens);
  codeVerifier = () => this.verifier;
  saveCodeVerifier = (verifier: string) => void (this.verifier = verifier);
  redirectToAuthorization = (page: URL) => void (this.page = page);
}

test('an assistant that knows only the address finds its way, asks its user, works, and renews its access', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  const keeper = new Keeper();
  const connect = async () => {
    const client = new Client({ name: 'assistant', version: '1' });
    const transport = new StreamableHTTPClientTransport(new URL(`${address()}/v1/mcp`), {
      authProvider: keeper
    });
    return { client, transport, reason: await client.connect(transport).catch((error: Error) => error) };
  };

  const { transport, reason } = await connect();
  expect(reason).toMatchObject({ message: 'Unauthorized' });
  const asked = await fetch(keeper.page!, { redirect: 'manual' });
  const drive = (await call(listDriveWorkspaces)).find((workspace) => !workspace.is_system)!;
  const { redirect_to: back } = await call(approveAuthorization, {
    body: {
      request: new URL(asked.headers.get('location')!).searchParams.get('request')!,
      company_id: companyId,
      tools: ['find_files', 'save_file'],
      drive_grants: [
        { workspace_id: drive.id, node_id: drive.root_node_id, allow_mask: 3, applies_to_children: true }
      ]
    }
  });
  await transport.finishAuth(new URL(back).searchParams.get('code')!);

  const { client } = await connect();
  const { tools } = await client.listTools();
  expect(tools.map(({ name }) => name)).toEqual(['find_files', 'save_file']);
  await client.callTool({ name: 'save_file', arguments: { name: 'Dogovor.txt', text: 'Isporuka u petak' } });

  const before = keeper.kept!;
  // As after a quarter of an hour.
  keeper.kept = { ...before, access_token: 'va_ended' };
  expect(await client.callTool({ name: 'find_files', arguments: { query: 'dogovor' } })).toMatchObject({
    content: [{ text: expect.stringContaining('Dogovor.txt') as string }]
  });
  expect(keeper.kept!.refresh_token).not.toBe(before.refresh_token);
  await client.close();
});

/** The access of an assistant whose user has agreed. */
async function connect(
  { call, companyId }: Awaited<ReturnType<typeof person>>,
  consent: Partial<Consent>,
  home = redirect
) {
  const { clientId, request } = await beginConsent({}, home);
  const { redirect_to: back } = await call(approveAuthorization, {
    body: { request, company_id: companyId, tools: [], drive_grants: [], ...consent }
  });
  const { access_token: token } = await askTokens({
    ...{ grant_type: 'authorization_code', client_id: clientId, code_verifier: verifier },
    ...{
      code: new URL(back).searchParams.get('code')!,
      redirect_uri: home.replace('3117', '4999')
    }
  });
  return token;
}

test('a refresh token that comes back long after it was replaced ends the access of both who have it', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  const { clientId, request } = await beginConsent();
  const { redirect_to: back } = await call(approveAuthorization, {
    body: { request, company_id: companyId, tools: ['find_files'], drive_grants: [] }
  });
  const first = await askTokens({
    grant_type: 'authorization_code',
    client_id: clientId,
    code: new URL(back).searchParams.get('code')!,
    redirect_uri: redirect.replace('3117', '4999'),
    code_verifier: verifier
  });
  const renew = ({ refresh_token }: typeof first) =>
    askTokens({ grant_type: 'refresh_token', client_id: clientId, refresh_token });
  let stolen = await renew(first);
  for (let times = 0; times < 3; times += 1) stolen = await renew(stolen);
  db().run("UPDATE assistant_connections SET replaced_at = '2026-01-01T00:00:00.000Z'");
  expect(await renew(first)).toMatchObject({ error: 'invalid_grant' });
  expect(await renew(stolen)).toMatchObject({ error: 'invalid_grant' });
  expect(await callMcp(stolen.access_token, 'ping')).toEqual({ status: 401 });
});

test('an assistant works in a folder that another company shares, and finds nothing beside it', async () => {
  const milica = await person('milica.saric', 'Sava');
  const drive = (await milica.call(listDriveWorkspaces)).find((workspace) => !workspace.is_system)!;
  const nodes = await milica.call(listDriveChildren, { params: { nodeId: drive.root_node_id } });
  const shared = nodes.find((node) => node.is_shared_mount)!;
  const token = await connect(milica, {
    tools: ['find_files', 'save_file'],
    drive_grants: [{ workspace_id: drive.id, node_id: shared.id, allow_mask: 3, applies_to_children: true }]
  });
  expect(said(await useTool(token, 'save_file', { name: 'Uputstvo za DN65.txt', text: 'DN65' }))).toContain(
    'Saved'
  );
  const found = said(await useTool(token, 'find_files', { query: 'uputstvo' }));
  expect(found).toContain('Uputstvo za DN65.txt');
  expect(found).not.toContain('Uputstvo za prijem robe');
  const log =
    "SELECT user_id, details FROM audit_log WHERE action LIKE 'POST /drive/%/upload' ORDER BY id DESC";
  expect(db().one(log)).toEqual({
    user_id: expect.any(String) as string,
    details: '{"name":"Uputstvo za DN65.txt"}'
  });
});

test('an assistant that works in all drives finds there what its user sees, and saves where he may', async () => {
  const nikola = await person('nikola.djukic', 'Sava');
  const drives = (await nikola.call(listDriveWorkspaces)).filter((drive) => !drive.is_system).reverse();
  // Of the first he sees one folder.
  expect(drives.map(({ name, allow_mask: mask }) => [name, mask & 2])).toEqual([
    ['Uprava', 0],
    ['Disk firme', 2]
  ]);
  const token = await connect(nikola, {
    tools: ['find_files', 'save_file'],
    drive_grants: drives.map(({ id, root_node_id }) => ({
      ...{ workspace_id: id, node_id: root_node_id, allow_mask: 3, applies_to_children: true }
    }))
  });
  const found = said(await useTool(token, 'find_files', { query: 'zapisnik' }));
  expect(found).toContain('Zapisnik o prodaji.docx');
  expect(said(await useTool(token, 'save_file', { name: 'Podsetnik.txt', text: 'Petak' }))).toContain(
    'Saved'
  );
});

test('an assistant sees of portfolios what its user has opened to it', async () => {
  const zoran = await person('zoran.stojic', 'Lipov');
  const portfolio = (await zoran.call(listPortfolios)).items[0]!;
  const token = await connect(zoran, {
    tools: ['see_portfolios'],
    portfolios: { portfolio_ids: [portfolio.id], parts: ['places', 'values'] }
  });
  expect(said(await useTool(token, 'see_portfolios', {}))).toBe(`${portfolio.id}: ${portfolio.name}`);
  const told = said(await useTool(token, 'see_portfolios', { portfolio_id: portfolio.id }));
  expect(told).toContain('building Bulevar 12');
  expect(told).toMatch(/Knjižara Čigra, Zakupnina: .*EUR/);
  expect(told).not.toContain('tasks:');
  expect(await useTool(token, 'see_portfolios', { portfolio_id: zoran.companyId })).toMatchObject({
    result: { isError: true }
  });
});

test('an assistant ends when its user no longer keeps the company’s books', async () => {
  const ana = await person('ana.kovac', 'Sava');
  const [clientId, firmId, now] = [ana.companyId, idOf('Bilans Plus'), new Date().toISOString()];
  // Somebody has to stay there.
  db().run(
    `INSERT INTO members (id, company_id, user_id, permissions, created_at)
     SELECT 'other', :firmId, id, '["*"]', :now FROM users WHERE username = 'milica.saric'`,
    { firmId, now }
  );
  const { userId } = db().one<{ userId: string }>(
    "SELECT id AS userId FROM users WHERE username = 'ana.kovac'"
  )!;
  const ends = [
    () => {
      endAccountant(db(), clientId, now);
      setAccountant(db(), { clientId, firmId }, now);
    },
    () => removeMember(db(), { companyId: firmId, userId }, now)
  ];
  for (const end of ends) {
    const token = await connect(ana, { tools: ['find_files'] });
    expect(await callMcp(token, 'ping')).toMatchObject({ result: {} });
    db().transaction(end);
    expect(await callMcp(token, 'ping')).toEqual({ status: 401 });
  }
});

test.each([
  ['on the web keeps its newest access alone', 'https://assistant.example/callback', [401, 200]],
  ['works on several machines of its user', redirect, [200, 200]]
])('an assistant that %s', async (_promise, home, wanted) => {
  const milica = await person('milica.saric', 'Triglav');
  const tokens = [];
  for (let count = 0; count < 2; count += 1)
    tokens.push(await connect(milica, { tools: ['find_files'] }, home));
  const answers = await Promise.all(tokens.map((token) => callMcp(token, 'ping')));
  expect(answers.map((answer) => ('status' in answer ? answer.status : 200))).toEqual(wanted);
});

test('an assistant that runs in circles is held up, and one that sends nonsense is told', async () => {
  const token = await connect(await person('milica.saric', 'Triglav'), { tools: ['find_files'] }, redirect);
  expect(await callMcp(token, 'tools/call', { name: 'find_files', arguments: null })).toMatchObject({
    result: { isError: true }
  });
  db().run('UPDATE api_keys SET rate_limit = 2');
  const answers = [await callMcp(token, 'ping'), await callMcp(token, 'ping')];
  expect(answers).toMatchObject([{ result: {} }, { status: 429 }]);
});

test('its user ends an assistant where he ends his sessions, and nobody else’s', async () => {
  const milica = await person('milica.saric', 'Triglav');
  const nikola = await person('nikola.djukic', 'Sava');
  const tokens = [await connect(milica, { tools: ['find_files'] }, redirect)];
  const { sessions } = await milica.call(listSessions, { query: { per_page: 100 } });
  const assistant = sessions.find(({ user_agent: name }) => name.startsWith('Pomoćnik, Triglav'))!;
  const params = { sessionId: assistant.family_id };
  expect(await nikola.call(revokeSession, { params })).toMatchObject({ code: 'NOT_FOUND' });
  expect(await callMcp(tokens[0]!, 'ping')).toMatchObject({ result: {} });
  for (const { family_id: sessionId, user_agent: name } of sessions)
    if (name.startsWith('Pomoćnik')) await milica.call(revokeSession, { params: { sessionId } });
  tokens.push(await connect(milica, { tools: ['find_files'] }, redirect));
  await milica.call(revokeOtherSessions);
  for (const token of tokens) expect(await callMcp(token, 'ping')).toEqual({ status: 401 });
});
