import { expect, test } from 'vitest';
import {
  adminRoles,
  assignAccountant,
  changeAccess,
  createAdminCompany,
  deleteAdminCompany,
  getAdminCompany,
  getCompanyActivity,
  getMaintenance,
  grantAccess,
  listAccountants,
  listAdminCompanies,
  listCompanyModules,
  listCompanyPeople,
  maintenanceKinds,
  removeAccess,
  startMaintenance,
  switchCompanyModule,
  toggleCompanyDisabled
} from '#contract/admin-companies.ts';
import {
  createAdminUser,
  deleteAdminUser,
  getAdminUser,
  getDeviceAnalytics,
  listAdminUsers,
  resetUserPassword,
  updateAdminUser
} from '#contract/admin-users.ts';
import { createApiKey } from '#contract/api-keys.ts';
import { listAuditLog, listSecurityEvents } from '#contract/audit.ts';
import { createSupportAccess, getSupportAccess } from '#contract/assurance-settings.ts';
import { listPortfolios } from '#contract/asset-assurance.ts';
import { createNote } from '#contract/notes.ts';
import { addCompanyUser, listRoles } from '#contract/people.ts';
import { readDeed } from '#domain/audit-deed.ts';
import { useService } from '../../core/service.double.ts';
import { keepEvent } from '../operations/events.ts';

const { person, db, companyId, stranger, lastMail, jobsDone } = useService();
const operator = async () => (await person('operator', 'Sava')).call;
const userId = (username: string) =>
  db().one<{ id: string }>('SELECT id FROM users WHERE username = :username', { username })!.id;

const newCompany = { name: 'Nova Firma', pib: '100002887', country: 'RS', city: 'Niš', knjigovodja_id: null };

test('a company is set up, gets its people and its accountant, and ends', async () => {
  const call = await operator();
  expect(await call(createAdminCompany, { body: { ...newCompany, pib: '100002888' } })).toMatchObject({
    code: 'INVALID_TAX_IDENTIFIER'
  });
  const { id } = await call(createAdminCompany, { body: newCompany });
  const params = { companyId: id };
  const { roles } = await call(adminRoles.list, { params });
  const lead = roles.find(({ permissions }) => permissions.includes('*'))!;
  const other = roles.find(({ permissions }) => !permissions.includes('*'))!;
  const petar = { company_id: id, user_id: userId('petar.ilic') };
  // A role of another company opens nothing here.
  const foreign = (await call(adminRoles.list, { params: { companyId: companyId('Sava') } })).roles[0]!;
  expect(await call(grantAccess, { body: { ...petar, role_id: foreign.id } })).toMatchObject({
    code: 'NOT_FOUND'
  });
  await call(grantAccess, { body: { ...petar, role_id: lead.id } });
  expect(await call(grantAccess, { body: { ...petar, role_id: lead.id } })).toMatchObject({
    code: 'ALREADY_MEMBER'
  });
  expect(await call(changeAccess, { body: { ...petar, role_id: other.id } })).toMatchObject({
    code: 'LAST_ADMINISTRATOR'
  });

  const { items: firms } = await call(listAccountants);
  await call(assignAccountant, { params: { accountantId: firms[0]!.id }, body: { company_id: id } });
  const { items: people } = await call(listCompanyPeople, { params });
  const inherited = people.find((entry) => entry.is_inherited)!;
  expect(people.filter((entry) => !entry.is_inherited).map((entry) => entry.role_name)).toEqual([lead.name]);
  const away = { company_id: id, user_id: inherited.user_id };
  expect(await call(removeAccess, { body: away })).toMatchObject({ code: 'INHERITED_ACCESS' });

  await call(deleteAdminCompany, { params });
  expect(await call(getAdminCompany, { params })).toMatchObject({ code: 'NOT_FOUND' });
  expect((await call(listAdminCompanies, { query: { search: 'Nova Firma' } })).items).toEqual([]);
});

test('an operator sees by what somebody would still get in, and ends it', async () => {
  const call = await operator();
  const owner = await person('milica.saric', 'Triglav');
  const limits = { rate_limit: 60, ip_allowlist: [], expires_at: null };
  await owner.call(createApiKey, {
    body: { name: 'Njen program', permissions: ['partners:read'], ...limits }
  });
  const params = { companyId: owner.companyId };
  const user_id = userId('milica.saric');
  const programs = async () => (await call(adminRoles.waysIn, { params, query: { user_id } })).programs;
  expect(await programs()).toContain('Njen program');
  await call(adminRoles.endWaysIn, { params, body: { user_id, ends_programs: true } });
  expect(await programs()).toEqual([]);
});

test('a disabled company is closed to its people until it is enabled again', async () => {
  const call = await operator();
  const owner = await person('milica.saric', 'Triglav');
  const params = { companyId: owner.companyId };
  const look = async () => (await owner.send('GET', `/company/${owner.companyId}/users`)).status;
  expect(await look()).toBe(200);
  expect(await call(toggleCompanyDisabled, { params })).toEqual({ disabled: true });
  expect(await look()).toBe(403);
  expect(await call(toggleCompanyDisabled, { params })).toEqual({ disabled: false });
  expect(await look()).toBe(200);
  await call(switchCompanyModule, { params, body: { module: 'inventory', enabled: false } });
  const { data: log } = await owner.call(listAuditLog, { query: { per_page: 3 } });
  expect(log.map((entry) => readDeed(entry).kind)).toEqual([
    'inventoryOff',
    'companyEnabled',
    'companyDisabled'
  ]);
});

test('modules are switched one by one', async () => {
  const call = await operator();
  const params = { companyId: companyId('Sava') };
  const { items } = await call(listCompanyModules, { params });
  const [first, ...others] = items;
  await call(switchCompanyModule, { params, body: { module: first!.key, enabled: !first!.enabled } });
  expect((await call(listCompanyModules, { params })).items).toEqual([
    { ...first!, enabled: !first!.enabled },
    ...others
  ]);
  await call(switchCompanyModule, { params, body: { module: first!.key, enabled: first!.enabled } });
});

test('a person is added, gets a new password that ends his sessions, and is deleted', async () => {
  const call = await operator();
  const body = {
    username: 'mira.novak',
    email: 'mira.novak@example.com',
    first_name: 'Mira',
    last_name: 'Novak',
    password: 'prva-lozinka-9',
    user_type: 'user' as const
  };
  const { id } = await call(createAdminUser, { body });
  expect(await call(createAdminUser, { body })).toMatchObject({ code: 'USERNAME_TAKEN' });
  const login = async (password: string) => {
    const { status, body: answer } = await stranger('POST', '/user/login', {
      login: body.username,
      password
    });
    return { status, token: (answer as { access_token?: string }).access_token };
  };
  expect((await login(body.password)).status).toBe(200);
  const params = { userId: id };
  await call(resetUserPassword, { params, body: { password: 'druga-lozinka-9' } });
  expect((await login(body.password)).status).toBe(401);
  const open = 'SELECT count(*) AS count FROM sessions WHERE user_id = :id AND revoked_at IS NULL';
  expect(db().one(open, { id })).toEqual({ count: 0 });

  const { password: _password, ...facts } = body;
  const wrong = { ...facts, disabled: false };
  expect(await call(updateAdminUser, { params, body: { ...wrong, username: ' ' } })).toMatchObject({
    code: 'USERNAME_INVALID'
  });
  expect(await call(updateAdminUser, { params, body: { ...wrong, email: 'mira' } })).toMatchObject({
    code: 'EMAIL_INVALID'
  });
  await call(updateAdminUser, { params, body: { disabled: true } });
  expect((await login('druga-lozinka-9')).status).toBe(403);
  expect(await call(getAdminUser, { params })).toMatchObject({ disabled: true, auth_methods: ['password'] });
  await call(deleteAdminUser, { params });
  expect((await call(listAdminUsers, { query: { search: 'mira.novak' } })).total).toBe(0);
});

const helper = {
  email: 'p@example.com',
  first_name: 'Pera',
  last_name: 'Perić',
  password: 'velmora2026',
  user_type: 'admin' as const
};

/** A new operator, for whom a company has opened one of its portfolios. */
async function letSupportIn(username: string) {
  const { id } = await (await operator())(createAdminUser, { body: { ...helper, username } });
  const owner = await person('zoran.stojic', 'Lipov');
  const portfolioId = (await owner.call(listPortfolios)).items[0]!.id;
  await owner.call(createSupportAccess, {
    params: { portfolioId },
    body: {
      support_user_id: id,
      reason: 'Pregled uvoza ugovora',
      ticket_reference: 'P-7',
      content_access: false,
      export_access: false,
      expires_at: new Date(Date.now() + 2 * 3_600_000).toISOString()
    }
  });
  return { id, owner, portfolioId };
}

test('whoever is deleted stays in the histories with his name, and is gone everywhere else', async () => {
  const call = await operator();
  const id = userId('nikola.djukic');
  const nikola = await person('nikola.djukic', 'Sava');
  await nikola.call(createNote, { body: { title: 'Popis', text: '', color: 'yellow' } });
  const { owner, portfolioId, ...support } = await letSupportIn('podrska');
  const columns = db().all<{ place: string; sql: string }>(
    `SELECT tables.name || '.' || keys."from" AS place,
       'SELECT count(*) AS count FROM ' || tables.name || ' WHERE ' || keys."from" || ' = :id' AS sql
     FROM sqlite_schema AS tables JOIN pragma_foreign_key_list(tables.name) AS keys
     WHERE tables.type = 'table' AND keys."table" = 'users' AND on_delete = 'SET NULL'`
  );
  const traces = () =>
    columns
      .filter(({ sql }) => db().one<{ count: number }>(sql, { id })!.count > 0)
      .map(({ place }) => place);
  const before = traces();

  await call(deleteAdminUser, { params: { userId: id } });
  const current = ['directory_people.user_id', 'email_inboxes.user_id', 'password_links.used_for'];
  expect(traces()).toEqual(before.filter((place) => !current.includes(place)));
  expect(db().all('PRAGMA foreign_key_check')).toEqual([]);
  const milica = await person('milica.saric', 'Sava');
  const [entry] = (await milica.call(listAuditLog, { query: { search: 'popis' } })).data;
  expect(entry).toMatchObject({ username: 'Nikola Đukić' });
  expect(await call(getAdminUser, { params: { userId: id } })).toMatchObject({ code: 'NOT_FOUND' });
  expect((await nikola.send('GET', '/user/me')).status).toBe(401);
  await call(createAdminUser, { body: { ...helper, username: 'nikola.djukic', user_type: 'user' } });
  expect((await person('nikola.djukic', 'Sava')).companyId).toBeDefined();

  await call(deleteAdminUser, { params: { userId: support.id } });
  const trail = await owner.call(getSupportAccess, { params: { portfolioId } });
  expect(trail.grants[0]).toMatchObject({ support_user_name: 'Pera Perić', effective_status: 'revoked' });
  expect(trail.audit.map(({ action }) => action).slice(0, 2)).toEqual(['revoked', 'granted']);
});

test('what a company has opened to an operator is closed once he is none any more', async () => {
  const { id, owner, portfolioId } = await letSupportIn('bivsi.operater');
  const looks = async () => (await person('bivsi.operater', 'Lipov')).call(listPortfolios);
  expect(await looks()).toMatchObject({ items: [{ id: portfolioId }] });
  await (
    await operator()
  )(updateAdminUser, { params: { userId: id }, body: { user_type: 'user' } });
  expect(await looks()).toMatchObject({ code: 'FORBIDDEN' });
  const { audit } = await owner.call(getSupportAccess, { params: { portfolioId } });
  expect(audit[0]).toMatchObject({ action: 'revoked', actor_name: 'Vesna Operator' });
});

test('whoever got an invitation by a mistyped address can’t follow it once that is corrected', async () => {
  const owner = await person('milica.saric', 'Triglav');
  const { roles } = await owner.call(listRoles);
  const wrong = { username: 'greska', email: 'greska@stranac.example', existing_user: false };
  await owner.call(addCompanyUser, { body: { ...wrong, role_id: roles.at(-1)!.id } });
  const [, token] = /\/invite\?token=([\w-]+)/.exec(lastMail(wrong.email)) ?? [];
  const params = { userId: userId(wrong.username) };
  await (
    await operator()
  )(updateAdminUser, { params, body: { email: 'greska@primer.rs' } });
  expect((await stranger('POST', `/user/invitations/${token}/accept`)).status).toBe(410);
});

test('nobody takes his own console away, and no company is left without an administrator', async () => {
  const call = await operator();
  const params = { userId: userId('operator') };
  const own = await call(getAdminUser, { params });
  const { username, email, first_name, last_name } = own;
  const body = { username, email, first_name, last_name, user_type: 'user' as const, disabled: false };
  expect(await call(updateAdminUser, { params, body })).toMatchObject({ code: 'OWN_ACCOUNT' });
  expect(await call(deleteAdminUser, { params: { userId: userId('petar.ilic') } })).toMatchObject({
    code: 'LAST_ADMINISTRATOR'
  });
});

test.each(maintenanceKinds)(
  'the job "%s" over all documents of a company tells how far it is',
  async (kind) => {
    const call = await operator();
    const params = { companyId: companyId('Sava'), kind };
    expect(await call(getMaintenance, { params })).toEqual({ progress: null });
    await call(startMaintenance, { params });
    await jobsDone();
    const { progress } = await call(getMaintenance, { params });
    expect(progress).toMatchObject({ done: true, errors: [], fatal_error: '' });
    expect(progress!.total).toBeGreaterThan(0);
    expect(progress!.processed).toBe(progress!.total);
  }
);

test('re-filing brings files to their year and back to their documents, and leaves receipts alone', async () => {
  const call = await operator();
  const params = { companyId: companyId('Sava'), kind: 'refiling' };
  const [away, lost, receipt] = db().all<{ id: string; node_id: number; hash: string }>(
    `SELECT documents.id, documents.node_id, hash FROM archive_documents documents
     JOIN drive_versions versions ON versions.node_id = documents.node_id
     WHERE company_id = :companyId AND type_id IS NOT NULL GROUP BY hash ORDER BY documents.id LIMIT 3`,
    { companyId: params.companyId }
  );
  db().update('archive_documents', away!.id, { date: '2019-05-11' });
  db().run('UPDATE drive_nodes SET document_id = NULL WHERE id = :id', { id: lost!.node_id });
  db().run(
    'UPDATE fiscal_receipts SET picture_hash = :hash WHERE id = (SELECT id FROM fiscal_receipts WHERE company_id = :companyId)',
    { hash: receipt!.hash, companyId: params.companyId }
  );
  await call(startMaintenance, { params });
  await jobsDone();
  const { progress } = await call(getMaintenance, { params });
  expect(progress).toMatchObject({ refiled: 1, healed: 1, skipped_fiscal: 1 });
});

test('what fails in a busy company stays in sight, and the logs name what an operator has done for people', async () => {
  const call = await operator();
  const params = { companyId: companyId('Sava') };
  const event = { companyId: params.companyId, path: '/x', status: 503, action: 'POST /x' };
  const at = new Date(Date.now() - 3_600_000).toISOString();
  keepEvent(db(), { ...event, id: 'failed', at, outcome: 'failure', code: 'BROKEN' });
  for (let count = 0; count < 120; count += 1)
    keepEvent(db(), { ...event, id: `done-${count}`, at: new Date().toISOString(), outcome: 'success' });
  const { items } = await call(getCompanyActivity, { params });
  expect(items.map(({ id }) => id)).toContain('failed');

  const { roles } = await call(adminRoles.list, { params });
  const body = { company_id: params.companyId, user_id: userId('iva.ilic'), role_id: roles.at(-1)!.id };
  await call(grantAccess, { body });
  const last =
    'SELECT subject FROM audit_log WHERE company_id = :companyId ORDER BY at DESC, id DESC LIMIT 1';
  expect(db().one(last, params)).toEqual({ subject: `Iva Ilić; Kancelarija` });

  await call(resetUserPassword, { params: { userId: body.user_id }, body: { password: 'velmora2026' } });
  const { data } = await (await person('milica.saric', 'Sava')).call(listSecurityEvents);
  // Her own sign-in is the newest.
  expect(data[1]).toMatchObject({ action: 'password_reset', username: 'Iva Ilić' });
});

test('a device that is used from several companies counts once, as it was seen last', async () => {
  const call = await operator();
  const before = await call(getDeviceAnalytics);
  const device = { user_id: userId('milica.saric'), device_id: 'phone', facts: '{"cpu_cores":12}' };
  const add = (company_id: string, app_version: string, seen_at: string) =>
    db().run(
      `INSERT INTO devices (user_id, device_id, company_id, platform, app_version, facts, seen_at)
       VALUES (:user_id, :device_id, :company_id, 'android', :app_version, :facts, :seen_at)`,
      { ...device, company_id, app_version, seen_at }
    );
  add('a', '9.1.0', new Date().toISOString());
  add('b', '9.0.0', '2020-01-01T00:00:00.000Z');
  const { groups, ...counts } = await call(getDeviceAnalytics);
  expect(counts).toEqual({
    ...counts,
    total_users: before.total_users,
    total_devices: before.total_devices + 1,
    mobile_count: before.mobile_count + 1,
    active_last_7d: before.active_last_7d + 1
  });
  expect(groups[1]!.buckets).toContainEqual({ key: '9.1.0', count: 1 });
  expect(groups[1]!.buckets).not.toContainEqual({ key: '9.0.0', count: 1 });
  expect(groups[3]!.buckets).toContainEqual({ key: '12', count: 1 });
});
