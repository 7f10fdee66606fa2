/*
 * Checks, over HTTP against the service under test, who becomes a member of a company through its
 * directory, and with which role. A key pair made at load plays Microsoft: the stubbed fetch
 * serves its public half, and the private half signs the sign-in tokens. Tests begin with connect,
 * which gives a company a tenant, role mappings and a SCIM token, and hands back helpers that act
 * as the directory or as the owner. People are then described over SCIM, come in by the mailed
 * invitation or by a sign-in, and are looked up in the company's user list.
 */
import { exportJWK, generateKeyPair, SignJWT } from 'jose';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { listAuditLog } from '#contract/audit.ts';
import {
  createScimToken,
  getMicrosoft365Identity,
  getScimSettings,
  saveMicrosoft365Identity,
  saveScimSettings
} from '#contract/microsoft365.ts';
import {
  addCompanyUser,
  createRole,
  listCompanyUsers,
  listRoles,
  withdrawInvitation
} from '#contract/people.ts';
import { useService } from '../core/service.double.ts';

const { person, address, db, stranger, lastMail, callWith } = useService();

const tenant = '7d0c2f4a-9b1e-4c3d-8f5a-6e2b1a0c9d8e';
const microsoft = await generateKeyPair('RS256');
/**
 * Taken before the stub replaces the global one. The stub hands other addresses on to it, and
 * looking up the global there would make the stub call itself; ask also uses it to reach the
 * service.
 */
const { fetch } = globalThis;

beforeAll(async () => {
  vi.stubEnv('VITE_MICROSOFT_CLIENT_ID', 'velmora-page');
  // The key id and algorithm repeat what signInWithMicrosoft writes into the token header, so a
  // lookup by key id finds this key.
  const keys = [{ ...(await exportJWK(microsoft.publicKey)), kid: 'key', alg: 'RS256' }];
  // Whatever is asked of the login host gets the key set, for any tenant. A token of a foreign
  // tenant therefore has a valid signature too, and its refusal below has to come from the claims.
  vi.stubGlobal('fetch', async (url: string | URL, options?: RequestInit) =>
    String(url).startsWith('https://login.microsoftonline.com/')
      ? Response.json({ keys })
      : fetch(url, options)
  );
});
afterAll(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
});

/**
 * Claims are spread last, so a test may replace the tenant or nonce inside the token. The issuer
 * follows the tid argument, and the nonce in the request body equals the default one in the token.
 */
async function signInWithMicrosoft(claims: object, tid = tenant) {
  const token = await new SignJWT({ tid, nonce: 'n', ...claims })
    .setProtectedHeader({ alg: 'RS256', kid: 'key' })
    .setIssuer(`https://login.microsoftonline.com/${tid}/v2.0`)
    .setAudience('velmora-page')
    .setExpirationTime('5m')
    .sign(microsoft.privateKey);
  return stranger('POST', '/user/oauth/microsoft', { id_token: token, nonce: 'n' });
}

/**
 * The number in http is the status of the response itself; SCIM errors carry a status of their own
 * in the body, as a string such as '401'. The id is typed as present, but lists, errors and empty
 * answers have none.
 */
type Answer = Record<string, unknown> & {
  http: number;
  id: string;
  Resources?: { id: string; userName: string }[];
};

/** A company that lets its directory in, and the directory. */
async function connect(login: string, company: string) {
  const owner = await person(login, company);
  const { roles } = await owner.call(listRoles);
  // Takes the first role that holds the permission and throws if there is none. The cast serves
  // the type checker alone.
  const roleId = (permission: string) =>
    roles.find(({ permissions }) => permissions.includes(permission as '*'))!.id;
  const { settings } = await owner.call(getMicrosoft365Identity);
  // The tenant is saved in capitals while tokens carry it in small letters, so the sign-ins that
  // succeed below also show that case doesn't matter. The mappings lead from the directory's role
  // names to role ids: Boss to the role with '*', Finance to the one with 'ap-audit-export'.
  await owner.call(saveMicrosoft365Identity, {
    body: {
      tenant_id: tenant.toUpperCase(),
      display_name: 'Firma',
      role_mappings: { Boss: roleId('*'), Finance: roleId('ap-audit-export') },
      version: settings.version
    }
  });
  await owner.call(saveScimSettings, { body: { enabled: true } });
  const { token } = await owner.call(createScimToken);
  const ask = async (method: string, path: string, body?: object, credential = token): Promise<Answer> => {
    const answer = await fetch(`${address()}/v1/scim/v2${path}`, {
      method,
      headers: {
        Authorization: `Bearer ${credential}`,
        'Content-Type': 'application/scim+json; charset=utf-8'
      },
      body: body && JSON.stringify(body)
    });
    // Read as text first, since a 204 has an empty body on which JSON parsing would throw. Such an
    // answer becomes { http: 204 }. As http is set after the spread, no field of the body can
    // replace it.
    const text = await answer.text();
    if (text) expect(answer.headers.get('content-type')).toContain('application/scim+json');
    return { ...(text && (JSON.parse(text) as object)), http: answer.status } as Answer;
  };
  return {
    owner,
    token,
    roleId,
    ask,
    find: (name: string) =>
      ask('GET', `/Users?${new URLSearchParams({ filter: `userName eq ${JSON.stringify(name)}` })}`),
    change: (id: string, path: string, value: unknown) =>
      ask('PATCH', `/Users/${id}`, { Operations: [{ op: 'Replace', path, value }] }),
    members: async () => (await owner.call(listCompanyUsers)).users,
    // Asks for the list anew at each call, so it shows the state after the latest change;
    // undefined means that nobody with this username is a member.
    memberOf: async (name: string) =>
      (await owner.call(listCompanyUsers)).users.find(({ username }) => username === name)
  };
}

/**
 * The role is a name on the directory's side, such as 'Boss', and not a role id. Without one the
 * roles key is left out altogether, rather than sent empty.
 */
const newPerson = (userName: string, role?: string) => ({
  userName,
  externalId: `id-${userName}`,
  active: true,
  name: { givenName: 'Marko', familyName: 'Ilić' },
  ...(role && { roles: [{ value: role }] })
});
/**
 * Follows the link in the last mail to this address without being signed in. If the mail holds no
 * token, the word undefined goes into the path, so a missing invitation shows up as a failed
 * accept.
 */
const accept = async (recipient: string) => {
  const [, token] = /token=([\w-]+)/.exec(lastMail(recipient)) ?? [];
  return stranger('POST', `/user/invitations/${token}/accept`);
};

test('people come by an invitation, leave with their directory, and come back', async () => {
  const { owner, token, roleId, ask, find, change, memberOf } = await connect('milica.saric', 'Triglav');
  expect(await ask('GET', '/ServiceProviderConfig', undefined, 'wrong')).toMatchObject({ status: '401' });
  expect(await ask('GET', '/ServiceProviderConfig')).toMatchObject({ http: 200, patch: { supported: true } });
  expect(await ask('GET', '/Groups')).toMatchObject({ status: '404' });
  // The directory's token opens SCIM, but on a route of the company's own it counts as no sign-in,
  // even with the right company id beside it.
  const elsewhere = callWith({ Authorization: `Bearer ${token}`, company_id: owner.companyId });
  expect((await elsewhere('GET', `/company/${owner.companyId}/partners`)).status).toBe(401);

  expect(await find('marko.ilic@firma.rs')).toMatchObject({ http: 200, totalResults: 0, Resources: [] });
  const { id, http } = await ask('POST', '/Users', newPerson('marko.ilic@firma.rs', 'Finance'));
  expect(http).toBe(201);
  // Differs from the first address in capitals alone and still counts as the same person.
  expect(await ask('POST', '/Users', newPerson('Marko.Ilic@firma.rs'))).toMatchObject({
    scimType: 'uniqueness'
  });
  // Creating someone over SCIM makes an invitation; membership, with the role mapped from Finance,
  // begins when it is accepted.
  expect(await memberOf('marko.ilic')).toBeUndefined();
  expect(await accept('marko.ilic@firma.rs')).toMatchObject({ status: 200 });
  expect(await memberOf('marko.ilic')).toMatchObject({
    role_id: roleId('ap-audit-export'),
    name: 'Marko Ilić'
  });
  expect((await owner.call(getScimSettings)).settings).toMatchObject({ configured: true, people: 1 });

  await change(id, 'roles', [{ value: 'Boss' }]);
  expect(await memberOf('marko.ilic')).toMatchObject({ role_id: roleId('*') });
  // The value goes in as the string 'False' and comes back as a boolean, so both the spelling and
  // the capital have to be understood.
  expect(await change(id, 'active', 'False')).toMatchObject({ active: false });
  expect(await memberOf('marko.ilic')).toBeUndefined();
  // Deactivation ends the membership in this company and leaves the account itself enabled.
  expect(db().one("SELECT disabled_at FROM users WHERE username = 'marko.ilic'")).toEqual({
    disabled_at: null
  });
  // An inactive person stays visible to the directory under the same id. The next step needs that
  // id to bring him back, with his last role and without a second invitation.
  expect(await find('marko.ilic@firma.rs')).toMatchObject({ Resources: [{ id, active: false }] });
  await change(id, 'active', 'True');
  expect(await memberOf('marko.ilic')).toMatchObject({ role_id: roleId('*') });
  const log = await owner.call(listAuditLog, { query: { search: 'scim' } });
  expect(log.data[0]).toMatchObject({ subject: 'marko.ilic@firma.rs', username: '' });

  // toEqual allows no other field, so the deletion has to answer with an empty body.
  expect(await ask('DELETE', `/Users/${id}`)).toEqual({ http: 204 });
  expect(await ask('GET', `/Users/${id}`)).toMatchObject({ status: '404' });
  expect(await memberOf('marko.ilic')).toBeUndefined();
  // While the company is disabled its token fails as unknown, with 401. It is enabled again before
  // SCIM is switched off, because that case has to answer 403 with the same token.
  db().update('companies', owner.companyId, { disabled_at: new Date().toISOString() });
  expect(await ask('POST', '/Users', newPerson('late@firma.rs'))).toMatchObject({ status: '401' });
  db().update('companies', owner.companyId, { disabled_at: null });
  await owner.call(saveScimSettings, { body: { enabled: false } });
  expect(await find('marko.ilic@firma.rs')).toMatchObject({ status: '403' });
});

test('an address alone opens no company: neither to who has registered with it, nor to its owner unasked', async () => {
  const { owner, ask, members, memberOf } = await connect('milica.saric', 'Triglav');
  await stranger('POST', '/user/register', {
    username: 'uljez',
    email: 'direktor@firma.rs',
    first_name: 'U',
    last_name: 'Ljez',
    password: 'velmora2026'
  });
  // Kept to show that describing two people over SCIM adds no member, whether or not their address
  // belongs to an account.
  const before = await members();
  await ask('POST', '/Users', newPerson('direktor@firma.rs', 'Boss'));
  await ask('POST', '/Users', newPerson('ana.kovac@bilansplus.rs'));
  expect(await members()).toEqual(before);
  const { invitations } = await owner.call(listCompanyUsers);
  // The latest two invitations look alike: one address was registered by uljez, the other belongs
  // to an existing user, and the owner sees the address he already knew in both.
  expect(invitations.slice(-2), 'nor does it tell who has an account').toMatchObject([
    { username: 'direktor@firma.rs', email: '' },
    { username: 'ana.kovac@bilansplus.rs', email: '' }
  ]);
  await accept('direktor@firma.rs');
  await accept('ana.kovac@bilansplus.rs');
  expect(await memberOf('uljez')).toBeUndefined();
  expect(await memberOf('direktor')).toBeDefined();
  expect(await memberOf('ana.kovac'), 'her own account').toBeDefined();
});

test('who works here already is found, and the last administrator can’t be taken away', async () => {
  const { find, change, memberOf, roleId } = await connect('ana.kovac', 'Bilans');
  const { Resources: [ana] = [] } = await find('ANA.kovac@bilansplus.rs');
  // Either change would leave the company without a holder of '*': the first ends her membership,
  // the second maps Finance to the audit role. Both are refused, and her role is read again after
  // each.
  for (const [path, value] of [
    ['active', 'False'],
    ['roles', [{ value: 'Finance' }]]
  ] as const) {
    expect(await change(ana!.id, path, value)).toMatchObject({ http: 400, scimType: 'mutability' });
    expect(await memberOf('ana.kovac')).toMatchObject({ role_id: roleId('*') });
  }
  // The token names Finance, which would lower her role as well. The sign-in itself succeeds, and
  // just the change of role is left out.
  expect(
    (
      await signInWithMicrosoft({
        sub: 'p',
        oid: 'o',
        email: 'ana.kovac@bilansplus.rs',
        xms_edov: true,
        roles: ['Finance']
      })
    ).status
  ).toBe(200);
  expect(await memberOf('ana.kovac'), 'also by signing in').toMatchObject({ role_id: roleId('*') });
});

test('a sign-in with Microsoft from the company’s own organisation stands for the invitation', async () => {
  const { ask, change, memberOf, roleId, owner } = await connect('milica.saric', 'Triglav');
  const { id } = await ask('POST', '/Users', newPerson('vera@firma.rs'));
  // The oid equals the externalId that newPerson builds, 'id-' and the address. Of the three
  // roles, Else has no mapping and Finance stands before Boss, so the role expected at the end is
  // the one for Finance.
  const claims = {
    sub: 'vera',
    oid: 'id-vera@firma.rs',
    preferred_username: 'vera@firma.rs',
    roles: ['Else', 'Finance', 'Boss']
  };
  const foreign = '11111111-2222-4333-8444-555555555555';
  expect((await signInWithMicrosoft(claims, foreign)).status, 'of another organisation').toBe(403);
  // The oid fits the invited person but the address doesn't, which is not enough.
  expect((await signInWithMicrosoft({ ...claims, preferred_username: 'other@firma.rs' })).status).toBe(403);
  expect((await signInWithMicrosoft(claims)).status, 'anybody can name an organisation').toBe(403);
  const milica = { sub: 'milica', oid: 'm', email: 'milica.saric@savaoprema.rs', xms_edov: true };
  // The owner's own sign-in from this tenant confirms it for the company. The very claims refused
  // just before are accepted afterwards, so the order of these steps is the point of the test.
  expect((await signInWithMicrosoft(milica)).status).toBe(200);
  expect((await owner.call(getMicrosoft365Identity)).settings.tenant_confirmed).toBe(true);
  expect(await signInWithMicrosoft(claims)).toMatchObject({ status: 200 });
  expect(await memberOf('vera')).toMatchObject({ role_id: roleId('ap-audit-export') });
  // Her sign-in has used up the invitation, so the mailed link answers 410.
  expect((await accept('vera@firma.rs')).status, 'nobody else comes in by it').toBe(410);

  // New mappings reach whom the directory has described.
  await change(id, 'roles', [{ value: 'Warehouse' }]);
  // Warehouse has no mapping yet when the directory names it. Saving one is enough to change her
  // role, with no further SCIM request or sign-in. The settings are read afresh so that their
  // current version goes back with them.
  const { settings } = await owner.call(getMicrosoft365Identity);
  await owner.call(saveMicrosoft365Identity, {
    body: { ...settings, role_mappings: { Warehouse: roleId('email-access') } }
  });
  expect(await memberOf('vera')).toMatchObject({ role_id: roleId('email-access') });

  // It is her account from now on, and no company's.
  await ask('DELETE', `/Users/${id}`);
  // Deletion over SCIM ends the membership, while the account lives on: its username stays taken,
  // and she can still sign in.
  const taken = { existing_user: false, username: 'vera', email: 'x@primer.rs', password: 'velmora2026' };
  expect(
    await owner.call(addCompanyUser, { body: { ...taken, role_id: roleId('email-access') } })
  ).toMatchObject({ code: 'USERNAME_TAKEN' });
  expect(await signInWithMicrosoft(claims)).toMatchObject({ status: 200 });
});

test('an open invitation is changed only by who could have made it, and nobody inherits what it was for', async () => {
  const { ask, owner, memberOf } = await connect('milica.saric', 'Triglav');
  await ask('POST', '/Users', newPerson('sef@firma.rs', 'Boss'));
  const clerkRole = await owner.call(createRole, {
    body: { name: 'Kadrovska', permissions: ['users-manipulation', 'email-access'] }
  });
  // Needs nothing but a call function, so the same request can be made by the owner and by the
  // clerk.
  const add = (
    { call }: Pick<typeof owner, 'call'>,
    { username, role_id }: { username: string; role_id: string }
  ) =>
    call(addCompanyUser, {
      body: { existing_user: false, username, email: 'x@primer.rs', password: 'velmora2026', role_id }
    });
  await add(owner, { username: 'kadrovik', role_id: clerkRole.id });
  const clerk = await person('kadrovik', 'Triglav');
  const { invitations } = await clerk.call(listCompanyUsers);
  const { id: invitationId } = invitations.find(({ username }) => username === 'sef@firma.rs')!;
  const forbidden = { code: 'ROLE_FORBIDDEN' };
  expect(await add(clerk, { username: 'sef', role_id: clerkRole.id })).toMatchObject(forbidden);
  expect(await clerk.call(withdrawInvitation, { params: { invitationId } })).toMatchObject(forbidden);

  await owner.call(withdrawInvitation, { params: { invitationId } });
  // Once the owner has withdrawn the invitation, the name is free for the clerk. The new member
  // gets the role that the clerk gave, not the '*' that the directory had named.
  expect(await add(clerk, { username: 'sef', role_id: clerkRole.id })).toEqual({ invited: false });
  expect(await memberOf('sef'), 'not what the directory has meant for another').toMatchObject({
    role_id: clerkRole.id
  });
});
