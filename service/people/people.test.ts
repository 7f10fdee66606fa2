import { expect, test } from 'vitest';
import { getDeliveryOverview, saveDeliveryRule } from '#contract/accountant-delivery.ts';
import { createApiKey, listApiKeys } from '#contract/api-keys.ts';
import { exportAuditLog, listAuditLog, listSecurityEvents } from '#contract/audit.ts';
import { createDriveFolder, fullMask, getDriveNode, listDriveWorkspaces } from '#contract/drive.ts';
import { addDriveGrant, getUserDriveAccess } from '#contract/drive-access.ts';
import {
  addCompanyUser,
  changeCompanyUser,
  changeRole,
  changeRoleDrive,
  createRole,
  deleteRole,
  endWaysIn,
  listCompanyUsers,
  listPermissions,
  listRoleDrives,
  listRoles,
  listWaysIn,
  removeCompanyUser,
  withdrawInvitation,
  type EndedWays
} from '#contract/people.ts';
import { createShareLink } from '#contract/share.ts';
import { mountSharedFolder, shareFolder } from '#contract/share-folders.ts';
import { createWebhook, listWebhooks } from '#contract/webhooks.ts';
import { useService } from '../core/service.double.ts';

const { person, companyId, db, service, signIn, stranger, lastMail } = useService();
const milica = () => person('milica.saric', 'Sava');
type Person = Awaited<ReturnType<typeof milica>>;

const memberOf = async ({ call }: Person, username: string) =>
  (await call(listCompanyUsers)).users.find((user) => user.username === username);
const roleOf = async ({ call }: Person, name: string) =>
  (await call(listRoles)).roles.find((role) => role.name === name)!;
const add = ({ call }: Person, body: object) =>
  call(addCompanyUser, { body: { existing_user: false, username: '', role_id: '', ...body } });

/** Follows the link in the last mail to this address. */
const accept = (recipient: string) => {
  const [, token] = /\/invite\?token=([\w-]+)/.exec(lastMail(recipient)) ?? [];
  return stranger('POST', `/user/invitations/${token}/accept`);
};

async function linkToFile({ call, companyId: company_id }: Person) {
  const { id: node_id } = db().one<{ id: string }>(
    `SELECT CAST(n.id AS TEXT) AS id FROM drive_nodes n JOIN drive_workspaces w ON w.id = workspace_id
     WHERE company_id = :company_id AND is_file AND NOT is_system AND origin_id IS NULL LIMIT 1`,
    { company_id }
  )!;
  const body = { node_id, allow_download: true, watermark: false, expires_in: 30 };
  return (await call(createShareLink, { body })).id;
}

const invited = { invited: true, email_status: 'sent' };

test('people come by account, by password or by invitation, and go again', async () => {
  const owner = await milica();
  const { companyId: company_id } = owner;
  const { id: role_id } = await roleOf(owner, 'Kancelarija');

  expect(await add(owner, { existing_user: true, username: 'ana.kovac', role_id })).toEqual(invited);
  await accept('ana.kovac@bilansplus.rs');
  expect(await add(owner, { existing_user: true, username: 'ana.kovac', role_id })).toMatchObject({
    code: 'ALREADY_MEMBER',
    field: 'username'
  });
  expect(await add(owner, { existing_user: true, username: 'niko', role_id })).toMatchObject({
    code: 'USER_NOT_FOUND'
  });
  const fresh = { username: 'nova.osoba', email: 'nova@primer.rs', role_id };
  expect(await add(owner, { ...fresh, password: 'velmora2026' })).toEqual({ invited: false });
  expect(await memberOf(owner, 'nova.osoba')).toMatchObject({
    role_id,
    name: 'nova.osoba',
    permissions: ['email-access', 'archive-document'],
    two_factor_enabled: false
  });
  expect(await (await signIn('nova.osoba'))('GET', `/company/${company_id}`)).toMatchObject({ status: 200 });
  expect(await add(owner, fresh)).toMatchObject({ code: 'USERNAME_TAKEN' });

  expect(await add(owner, { username: 'pozvana', email: 'pozvana@primer.rs', role_id })).toEqual(invited);
  const unreached = { username: 'nedostupna', email: 'refused@primer.rs', role_id };
  expect(await add(owner, unreached)).toMatchObject({ code: 'EMAIL_REFUSED' });
  expect(await add(owner, { ...unreached, email: 'dostupna@primer.rs' })).toEqual(invited);
  const [allowed, strange] = ['https://velmora.example', 'https://velmora.stranger.example'];
  service().pageOrigins.push(allowed!);
  for (const [page_origin, username] of [
    [allowed, 'javna'],
    [strange, 'tajna']
  ]) {
    await add(owner, { username, email: `${username}@primer.rs`, role_id, page_origin });
  }
  expect(lastMail('javna@primer.rs')).toContain(`${allowed}/invite?token=`);
  expect(lastMail('tajna@primer.rs'), 'no invitation leads to a stranger').not.toContain(strange);

  // Asked again, the link in the first mail is worth nothing any more.
  expect(await add(owner, { existing_user: true, username: 'pozvana', role_id })).toEqual(invited);
  const { invitations } = await owner.call(listCompanyUsers);
  const [invitation, ...others] = invitations.filter(({ username }) => username === 'pozvana');
  expect(others).toEqual([]);
  await owner.call(withdrawInvitation, { params: { invitationId: invitation!.id } });

  const { id } = (await memberOf(owner, 'nova.osoba'))!;
  await owner.call(removeCompanyUser, { body: { id, company_id } });
  expect(await (await signIn('nova.osoba'))('GET', `/company/${company_id}`)).toMatchObject({ status: 403 });
});

test('an invitation goes to the right address in the end, and brings nobody back who was removed', async () => {
  const owner = await milica();
  const { companyId: company_id } = owner;
  const { id: role_id } = await roleOf(owner, 'Kancelarija');
  const invite = (person: Person, email: string) => add(person, { username: 'mira', email, role_id });

  await invite(owner, 'mria@primer.rs');
  db().run(
    "UPDATE invitations SET expires_at = '2020-01-01T00:00:00.000Z' WHERE user_id = (SELECT id FROM users WHERE username = 'mira')"
  );
  const listed = async () =>
    (await owner.call(listCompanyUsers)).invitations.filter(({ username }) => username === 'mira');
  expect(await listed(), 'also when it has expired').toMatchObject([{ email: 'mria@primer.rs' }]);
  expect(await invite(owner, 'mira@primer.rs')).toEqual(invited);
  expect(await listed()).toMatchObject([{ email: 'mira@primer.rs' }]);
  expect((await accept('mria@primer.rs')).status).toBe(410);
  const elsewhere = await person('milica.saric', 'Triglav');
  const { id: theirRole } = await roleOf(elsewhere, 'Office');
  expect(
    await add(elsewhere, { username: 'mira', email: 'milica@primer.rs', role_id: theirRole }),
    'the account that another company has invited'
  ).toMatchObject({ code: 'USERNAME_TAKEN' });

  // She has found her way in without the mail, and is added by hand.
  db().run("UPDATE users SET password_hash = 'x' WHERE username = 'mira'");
  expect(await invite(owner, 'milica@primer.rs')).toMatchObject({ code: 'USERNAME_TAKEN' });
  await add(owner, { existing_user: true, username: 'mira', role_id });
  await accept('mira@primer.rs');
  const { id, user_id } = (await memberOf(owner, 'mira'))!;
  const [drive] = await owner.call(listDriveWorkspaces);
  await owner.call(addDriveGrant, {
    params: { nodeId: drive!.root_node_id },
    body: { user_id, allow_mask: 3, applies_to_children: true }
  });
  await owner.call(removeCompanyUser, { body: { id, company_id } });
  expect((await accept('mira@primer.rs')).status).toBe(410);
  await add(owner, { existing_user: true, username: 'mira', role_id });
  await accept('mira@primer.rs');
  expect(await owner.call(getUserDriveAccess, { params: { userId: user_id } })).toMatchObject({
    memberships: [],
    acls: []
  });
});

test('whoever has an account joins no company unasked, and it learns nothing of her before', async () => {
  const owner = await person('milica.saric', 'Triglav');
  const { id: role_id } = await roleOf(owner, 'Office');
  await add(owner, { existing_user: true, username: 'petar.ilic', role_id });
  await signIn('petar.ilic');
  const { users, invitations } = await owner.call(listCompanyUsers);
  const { id: invitationId } = invitations.find(({ username }) => username === 'petar.ilic')!;
  await owner.call(withdrawInvitation, { params: { invitationId } });
  const logs = [await owner.call(listSecurityEvents), await owner.call(listAuditLog)];
  expect(JSON.stringify([users, invitations, logs])).not.toMatch(/Petar|vrsacmetal\.rs/);
});

test('nobody gives, takes or writes into a role more than he may do himself', async () => {
  const owner = await milica();
  const { companyId: company_id } = owner;
  const clerk = await owner.call(createRole, {
    body: { name: 'Kadrovi', permissions: ['users-manipulation', 'email-access'] }
  });
  expect(clerk).toMatchObject({ is_system: false, user_count: 0, grantable: true });
  const { user_id, role_id: known_role_id } = (await memberOf(owner, 'nikola.djukic'))!;
  await owner.call(changeCompanyUser, { body: { company_id, user_id, role_id: clerk.id } });
  const { id: late } = await roleOf(owner, 'Administrator');
  expect(
    await owner.call(changeCompanyUser, { body: { company_id, user_id, role_id: late, known_role_id } }),
    'over the head of a colleague'
  ).toMatchObject({ code: 'VERSION_CONFLICT' });

  const nikola = await person('nikola.djukic', 'Sava');
  const admin = await roleOf(nikola, 'Administrator');
  const boss = (await memberOf(nikola, 'milica.saric'))!;
  const forbidden = { code: 'ROLE_FORBIDDEN' };
  expect(admin.grantable).toBe(false);
  expect((await nikola.call(listPermissions)).grantable).toEqual(['users-manipulation', 'email-access']);
  const all = { existing_user: true, username: 'petar.ilic', role_id: admin.id, permissions: ['*'] };
  expect(await add(nikola, all)).toMatchObject(forbidden);
  expect(
    await nikola.call(changeCompanyUser, { body: { company_id, user_id: boss.user_id, role_id: clerk.id } })
  ).toMatchObject(forbidden);
  expect(await nikola.call(removeCompanyUser, { body: { company_id, id: boss.id } })).toMatchObject(
    forbidden
  );
  expect(
    await nikola.call(changeRole, { params: { roleId: clerk.id }, body: { ...clerk, permissions: ['*'] } })
  ).toMatchObject(forbidden);
  expect(
    await nikola.call(changeCompanyUser, { body: { company_id, user_id, role_id: admin.id } }),
    'his own role'
  ).toMatchObject({ code: 'OWN_ROLE' });

  expect(await owner.call(deleteRole, { params: { roleId: clerk.id } })).toMatchObject({
    code: 'ROLE_IN_USE'
  });
  expect(await owner.call(deleteRole, { params: { roleId: admin.id } })).toMatchObject({
    code: 'ROLE_FIXED'
  });
});

test('of two administrators who remove each other at once, one stays; nor does a role leave the company alone', async () => {
  const owner = await milica();
  const { companyId: company_id } = owner;
  const admin = await roleOf(owner, 'Administrator');
  const own = await owner.call(createRole, { body: { name: 'Vlasnik', permissions: ['*'] } });
  await add(owner, { username: 'drugi', email: 'drugi@primer.rs', password: 'velmora2026', role_id: own.id });
  const second = await person('drugi', 'Sava');
  const [first, other] = [(await memberOf(owner, 'milica.saric'))!, (await memberOf(owner, 'drugi'))!];

  const office = await roleOf(owner, 'Kancelarija');
  const answers = await Promise.all([
    owner.call(changeCompanyUser, { body: { company_id, user_id: other.user_id, role_id: office.id } }),
    second.call(removeCompanyUser, { body: { company_id, id: first.id } })
  ]);
  expect(answers.filter((answer) => 'code' in answer)).toHaveLength(1);
  const admins = (await Promise.all([owner, second].map(({ call }) => call(listCompanyUsers))))
    .flatMap(({ users = [] }) => users)
    .filter(({ permissions }) => permissions.includes('*'));
  expect(new Set(admins.map(({ id }) => id)).size).toBe(1);

  // Whoever is left has his rights from a role of the company's own.
  const left = admins[0]!;
  const boss = left.username === 'drugi' ? second : owner;
  db().run('UPDATE members SET role_id = :role WHERE id = :id', { role: own.id, id: left.id });
  expect(
    await boss.call(changeRole, { params: { roleId: own.id }, body: { ...own, permissions: [] } })
  ).toMatchObject({ code: 'LAST_ADMINISTRATOR' });
  db().run('UPDATE members SET role_id = :role WHERE id = :id', { role: admin.id, id: left.id });
});

test('a role reaches the drives that administrators open for it, and nobody else can open one', async () => {
  const owner = await milica();
  const role = await owner.call(createRole, {
    body: { name: 'Arhivar', permissions: ['users-manipulation'] }
  });
  const roleId = role.id;
  const drives = await owner.call(listRoleDrives, { params: { roleId } });
  const { workspace_id: workspaceId } = drives.at(-1)!;
  const give = ({ call }: Person, allow_mask: number, known_mask?: number) =>
    call(changeRoleDrive, { params: { roleId, workspaceId }, body: { allow_mask, known_mask } });
  expect((await give(owner, 3)).at(-1)).toMatchObject({ workspace_id: workspaceId, allow_mask: 3 });
  expect(await give(owner, 15, 0)).toMatchObject({ code: 'VERSION_CONFLICT' });

  await add(owner, { username: 'arhivar', email: 'a@primer.rs', password: 'velmora2026', role_id: roleId });
  const clerk = await person('arhivar', 'Sava');
  const { user_id: userId } = (await memberOf(owner, 'arhivar'))!;
  expect(await owner.call(getUserDriveAccess, { params: { userId } })).toMatchObject({
    company_admin: false,
    role_acls: [{ role_id: roleId, allow_mask: 3 }]
  });
  const [folder] = db().all<{ id: string }>(
    `SELECT CAST(id AS TEXT) AS id FROM drive_nodes
     WHERE workspace_id = :workspaceId AND parent_id IS NOT NULL AND NOT is_file`,
    { workspaceId }
  );
  for (const to of [{ role_id: roleId }, { user_id: userId }])
    await owner.call(addDriveGrant, {
      params: { nodeId: folder!.id },
      body: { ...to, allow_mask: 1, applies_to_children: false }
    });
  expect(await owner.call(getUserDriveAccess, { params: { userId } })).toMatchObject({
    acls: [{ node_id: folder!.id, node_name: expect.stringMatching(/./) }],
    role_acls: [{ role_id: roleId }]
  });
  await add(owner, {
    username: 'kadrovska',
    email: 'k@primer.rs',
    password: 'velmora2026',
    role_id: (
      await owner.call(createRole, { body: { name: 'Kadrovska', permissions: ['users-manipulation'] } })
    ).id
  });
  const stranger = await person('kadrovska', 'Sava');
  expect(await stranger.call(getUserDriveAccess, { params: { userId } }), 'of a closed drive').toMatchObject({
    acls: [{ node_id: folder!.id, node_name: '' }]
  });
  expect(await owner.call(getUserDriveAccess, { params: { userId: 'nobody' } })).toMatchObject({
    code: 'NOT_FOUND'
  });
  expect(await give(clerk, 15)).toMatchObject({ code: 'FORBIDDEN' });
  expect((await give(owner, 0)).at(-1)).toMatchObject({ allow_mask: 0 });
});

test('nobody opens drives to others by a role that reaches further than he does', async () => {
  const owner = await milica();
  const { companyId: company_id } = owner;
  const permissions = ['users-manipulation' as const];
  const [closed, clerks] = [
    await owner.call(createRole, { body: { name: 'Uprava', permissions } }),
    await owner.call(createRole, { body: { name: 'Kadrovska služba', permissions } })
  ];
  const drive = (await owner.call(listDriveWorkspaces)).find(({ is_system: isSystem }) => !isSystem)!;
  const open = (roleId: string, allow_mask: number) =>
    owner.call(changeRoleDrive, { params: { roleId, workspaceId: drive.id }, body: { allow_mask } });
  await open(closed.id, 3);
  await add(owner, { username: 'vesna', email: 'v@primer.rs', password: 'velmora2026', role_id: clerks.id });
  const clerk = await person('vesna', 'Sava');
  const second = { username: 'vesna.2', email: 'v2@primer.rs', password: 'velmora2026' };
  const forbidden = { code: 'ROLE_FORBIDDEN' };
  expect(await add(clerk, { ...second, role_id: closed.id })).toMatchObject(forbidden);
  await add(clerk, { ...second, role_id: clerks.id });
  const { user_id } = (await memberOf(clerk, 'vesna.2'))!;
  const give = () => clerk.call(changeCompanyUser, { body: { company_id, user_id, role_id: closed.id } });
  expect(await give()).toMatchObject(forbidden);
  expect((await roleOf(clerk, 'Uprava')).grantable).toBe(false);

  await open(clerks.id, 3);
  expect(await give()).not.toMatchObject(forbidden);
  expect(await memberOf(clerk, 'vesna.2')).toMatchObject({ role_id: closed.id });
});

test('whoever is removed leaves no invitation by which he comes back, and nothing shared by which he reads on', async () => {
  const owner = await milica();
  const { companyId: company_id } = owner;
  const { id: role_id } = await roleOf(owner, 'Administrator');
  await add(owner, { username: 'odlazi', email: 'o@primer.rs', password: 'velmora2026', role_id });
  await add(await person('odlazi', 'Sava'), { username: 'vraca.se', email: 'vs@primer.rs', role_id });
  const { id, user_id: userId } = (await memberOf(owner, 'odlazi'))!;
  const leaving = await person('odlazi', 'Sava');
  await linkToFile(leaving);
  const limits = { rate_limit: 60, ip_allowlist: [], expires_at: null };
  const { key } = await leaving.call(createApiKey, {
    body: { name: 'Moj program', permissions: ['partners:read'], ...limits }
  });
  const webhook = await leaving.call(createWebhook, {
    body: {
      url: 'https://odlazi.example/novosti',
      description: '',
      events: ['invoice.issued'],
      is_active: true
    }
  });
  const recipients = { send_to_linked: false, extra_emails: ['o@primer.rs', 'knjige@primer.rs'] };
  const { data: rule } = await owner.call(saveDeliveryRule, {
    body: {
      ...{
        name: 'Za knjige',
        source_kind: 'manual',
        doc_types: ['drive_file'],
        folder_id: null,
        is_enabled: true
      },
      ...{ preferences_version: 0, require_review: true, ...recipients },
      schedule: { type: 'monthly', weekdays: [], day_of_month: 1, hour: 8 }
    }
  });
  const ofRule = await linkToFile(leaving);
  db().update('share_links', ofRule, { is_handmade: 0 });

  const elsewhere = { company_id: companyId('Vršac'), user_id: userId, permissions: '["*"]' };
  db().insert('members', { id: 'odlazi', ...elsewhere, created_at: new Date().toISOString() });
  const atHome = await person('odlazi', 'Vršac');
  const drive = (await leaving.call(listDriveWorkspaces)).find(({ is_system: isSystem }) => !isSystem);
  const { node: folder } = await leaving.call(createDriveFolder, {
    params: { nodeId: drive!.root_node_id! },
    body: { name: 'Poneto' }
  });
  const offer = { node_id: folder.id, email: 'kancelarija@vrsacmetal.rs', allow_mask: 1 };
  const { share_id: folderShareId } = await leaving.call(shareFolder, { body: offer });
  const place = { params: { folderShareId }, body: { company_id: atHome.companyId } };
  const { node: mount } = await atHome.call(mountSharedFolder, place);
  const open = (nodeId: string) => atHome.call(getDriveNode, { params: { nodeId } });
  expect(await open(folder.id)).toMatchObject({ node: { id: folder.id } });
  const weak = await owner.call(createRole, { body: { name: 'Bez diska', permissions: [] } });
  await owner.call(changeCompanyUser, { body: { company_id, user_id: userId, role_id: weak.id } });
  expect(await open(folder.id)).toMatchObject({ code: 'FORBIDDEN' });

  // Programs are for those who manage them.
  const permissions = ['users-manipulation' as const];
  const clerks = await owner.call(createRole, { body: { name: 'Samo ljudi', permissions } });
  await add(owner, { username: 'ljudi', email: 'lj@primer.rs', password: 'velmora2026', role_id: clerks.id });
  const clerk = await person('ljudi', 'Sava');
  expect(await clerk.call(listWaysIn, { query: { user_id: userId } })).toEqual({
    links: 3,
    partners: [],
    programs: [],
    locked_programs: 2
  });
  const refused = await clerk.call(removeCompanyUser, { body: { id, company_id, ends_programs: true } });
  expect(refused).toMatchObject({ code: 'FORBIDDEN' });

  expect(await owner.call(listWaysIn, { query: { user_id: userId } })).toEqual({
    links: 3,
    partners: [],
    programs: ['Moj program', 'https://odlazi.example/novosti'],
    locked_programs: 0
  });
  await owner.call(removeCompanyUser, { body: { id, company_id, ends_links: true, ends_programs: true } });
  const { rules } = (await owner.call(getDeliveryOverview)).data;
  expect(rules.find((known) => known.id === rule.id)?.recipients).toEqual(['knjige@primer.rs']);
  const { keys } = await owner.call(listApiKeys);
  expect(keys.find((known) => known.id === key.id)).toMatchObject({ is_active: false });
  const { webhooks } = await owner.call(listWebhooks);
  expect(webhooks.find((known) => known.id === webhook.id)).toMatchObject({ is_active: false });
  expect(
    db().all('SELECT id FROM share_links WHERE created_by = :userId AND withdrawn_at IS NULL', { userId })
  ).toEqual([{ id: ofRule }]);
  expect(await open(mount.id)).toMatchObject({ code: 'NOT_FOUND' });
  expect((await accept('vs@primer.rs')).status).toBe(410);
});

test('whoever gets a smaller role is asked about for the programs by which he would read on, old ones too', async () => {
  const owner = await milica();
  const { companyId: company_id } = owner;
  const [all, few] = [await roleOf(owner, 'Administrator'), await roleOf(owner, 'Kancelarija')];
  await add(owner, { username: 'manje', email: 'manje@primer.rs', password: 'velmora2026', role_id: all.id });
  const { user_id } = (await memberOf(owner, 'manje'))!;
  const member = await person('manje', 'Sava');
  const limits = {
    permissions: ['partners:read' as const],
    rate_limit: 60,
    ip_allowlist: [],
    expires_at: null
  };
  for (const [who, name] of [
    [member, 'Njegov'],
    [member, 'Stari'],
    [owner, 'Tuđ']
  ] as const)
    await who.call(createApiKey, { body: { name, ...limits } });
  db().run("UPDATE api_keys SET created_by = NULL WHERE name = 'Stari'");
  const ways = async (role_id: string) =>
    (await owner.call(listWaysIn, { query: { user_id, next_role_id: role_id } })).programs;
  expect(await ways(few.id)).toEqual(['Njegov', 'Stari']);
  expect(await ways(all.id)).toEqual([]);

  const body = { company_id, user_id, role_id: few.id, ends_programs: true };
  await owner.call(changeCompanyUser, { body });
  const { keys } = await owner.call(listApiKeys);
  const active = keys.filter(({ name, is_active: isActive }) => isActive && /Njegov|Stari|Tuđ/.test(name));
  expect(active.map(({ name }) => name)).toEqual(['Tuđ']);
});

test('whoever made a role smaller is asked about for all by which its people would read on', async () => {
  const owner = await milica();
  const permissions = ['integrations-manage' as const, 'users-manipulation' as const];
  const role = await owner.call(createRole, { body: { name: 'Integratori', permissions } });
  const join = async (username: string, role_id: string) => {
    await add(owner, { username, email: `${username}@primer.rs`, password: 'velmora2026', role_id });
    return person(username, 'Sava');
  };
  const [first, second] = [await join('integrator', role.id), await join('integratorka', role.id)];
  const other = await join('izvan', (await roleOf(owner, 'Administrator')).id);
  const limits = { rate_limit: 60, ip_allowlist: [], expires_at: null };
  for (const [who, name] of [
    [first, 'Magacin'],
    [other, 'Tuđi program']
  ] as const)
    await who.call(createApiKey, { body: { name, permissions: ['partners:read'], ...limits } });
  const url = 'https://integratorka.example/novosti';
  await second.call(createWebhook, {
    body: { url, description: '', events: ['invoice.issued'], is_active: true }
  });

  const drive = (await owner.call(listDriveWorkspaces)).find(({ is_system: isSystem }) => !isSystem)!;
  const open = (allow_mask: number) =>
    owner.call(changeRoleDrive, { params: { roleId: role.id, workspaceId: drive.id }, body: { allow_mask } });
  await open(fullMask);
  await linkToFile(second);
  await open(0);

  const less = { ...role, permissions: ['users-manipulation' as const] };
  await owner.call(changeRole, { params: { roleId: role.id }, body: less });
  const waysFor = ({ call }: Person) => call(listWaysIn, { query: { role_id: role.id } });
  const ways = { links: 1, partners: [], programs: ['Magacin', url], locked_programs: 0 };
  expect(await waysFor(owner)).toEqual(ways);
  // Programs are for those who manage them.
  expect(await waysFor(first)).toEqual({ ...ways, programs: [], locked_programs: 2 });
  const end = ({ call }: Person, body: EndedWays) => call(endWaysIn, { body: { role_id: role.id, ...body } });
  expect(await end(first, { ends_programs: true })).toMatchObject({ code: 'FORBIDDEN' });

  await end(owner, { ends_links: true });
  expect(await waysFor(owner)).toEqual({ ...ways, links: 0 });
  await end(owner, { ends_programs: true });
  expect(await waysFor(owner)).toEqual({ ...ways, links: 0, programs: [] });
  const { keys } = await owner.call(listApiKeys);
  const active = keys.filter(({ name, is_active: isActive }) => isActive && /Magacin|Tuđi/.test(name));
  expect(active.map(({ name }) => name)).toEqual(['Tuđi program']);
});

test('an invitation gives nobody more than whoever has made it may do by then', async () => {
  const owner = await milica();
  const { companyId: company_id } = owner;
  const [lead, office] = [await roleOf(owner, 'Administrator'), await roleOf(owner, 'Kancelarija')];
  await add(owner, { username: 'slabi', email: 's@primer.rs', password: 'velmora2026', role_id: lead.id });
  const inviter = await person('slabi', 'Sava');
  for (const [username, role] of [
    ['slabi.vodi', lead],
    ['slabi.radi', office]
  ] as const)
    await add(inviter, { username, email: `${username}@primer.rs`, role_id: role.id });
  const { user_id } = (await memberOf(owner, 'slabi'))!;
  await owner.call(changeCompanyUser, { body: { company_id, user_id, role_id: office.id } });
  expect((await accept('slabi.vodi@primer.rs')).status).toBe(410);
  const disable = (disabled_at: string | null) => db().update('companies', company_id, { disabled_at });
  disable(new Date().toISOString());
  expect(await accept('slabi.radi@primer.rs')).toMatchObject({ body: { code: 'COMPANY_RESTS' } });
  disable(null);
  expect((await accept('slabi.radi@primer.rs')).status).toBe(200);
});

test('the logs tell who did what: filtered, page by page, and as one table', async () => {
  const owner = await person('milica.saric', 'Triglav');
  const role = await owner.call(createRole, { body: { name: 'Hyperion', permissions: [] } });
  await owner.call(deleteRole, { params: { roleId: role.id } });

  const created = await owner.call(listAuditLog, { query: { action: 'created', search: 'hyper' } });
  expect(created).toMatchObject({
    data: [{ action: 'created', username: expect.any(String), details: { name: role.name } }],
    total_items: 1,
    start_item: 1,
    end_item: 1
  });
  const pages = await owner.call(listAuditLog, { query: { page: 99, per_page: 1 } });
  expect(pages.page).toBe(pages.total_pages);
  expect(await owner.call(listAuditLog, { query: { search: '100%_' } })).toMatchObject({ total_items: 0 });
  const { id: roleId } = await owner.call(createRole, { body: { name: 'Šumadija Đorđe', permissions: [] } });
  await owner.call(deleteRole, { params: { roleId } });
  for (const [log, search] of [
    [listAuditLog, 'sumadija djordje'],
    [listSecurityEvents, 'Шумадија'],
    [listAuditLog, 'milica saric']
  ] as const)
    expect((await owner.call(log, { query: { search } })).total_items).toBeGreaterThan(1);

  const events = await owner.call(listSecurityEvents, { query: { search: 'hyper' } });
  expect(events.data.map(({ action }) => action)).toEqual(['role_deleted', 'role_created']);
  const { data: signIns } = await owner.call(listSecurityEvents, { query: { action: 'signed_in' } });
  expect(new Set(signIns.map(({ username: name }) => name))).toEqual(new Set(['Milica Šarić']));

  const role_id = (await roleOf(owner, 'Office')).id;
  await add(owner, { username: 'hyper.pozvana', email: 'hp@primer.rs', role_id });
  const { invitations } = await owner.call(listCompanyUsers);
  await owner.call(withdrawInvitation, { params: { invitationId: invitations[0]!.id } });
  await add(owner, { username: 'hyper.otisla', email: 'ho@primer.rs', password: 'velmora2026', role_id });
  const { id } = (await memberOf(owner, 'hyper.otisla'))!;
  await owner.call(removeCompanyUser, { body: { id, company_id: owner.companyId } });
  const deleted = await owner.call(listAuditLog, { query: { action: 'deleted', search: 'hyper' } });
  expect(deleted.data.map(({ subject }) => subject)).toEqual(['hyper.otisla', 'hyper.pozvana', 'Hyperion']);

  const table = String(await owner.call(exportAuditLog));
  expect(table).toMatch(/;Milica Šarić;obrisano;Uloga: Hyperion;/);
  const { total_items: all } = await owner.call(listAuditLog);
  expect(table.split('\r\n').length).toBe(all + 2);
});
