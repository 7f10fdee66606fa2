import { expect, test } from 'vitest';
import { getDriveNode, listDriveWorkspaces } from '#contract/drive.ts';
import type { Endpoint } from '#contract/endpoint.ts';
import { listInvoiceTemplates } from '#contract/invoice-templates.ts';
import { createInvoice, getInvoice } from '#contract/invoices.ts';
import { listPartners } from '#contract/partners.ts';
import { listPayableCases } from '#contract/payables.ts';
import type { FamilyAccess, PermissionKey } from '#contract/permissions.ts';
import { listReceivedShares } from '#contract/share-received.ts';
import { getUser, listCompanyAccess } from '#contract/user.ts';
import { getWorkspaceSummary } from '#contract/workspace.ts';
import { hashSecret } from './access.ts';
import { writeCollected } from './counting.ts';
import { registered } from './handle.ts';
import { useService } from './service.double.ts';

const running = useService();
const { db, companyId, callWith } = running;

type Limits = { permissions: PermissionKey[]; families: FamilyAccess[] };
const asColumns = ({ permissions, families }: Limits) => ({
  permissions: JSON.stringify(permissions),
  families: JSON.stringify(families)
});

/** A program with a key of Vršac Metal. */
function program(limits: Limits) {
  const secret = `vk_${crypto.randomUUID()}`;
  const { permissions, families } = asColumns(limits);
  const role = { id: crypto.randomUUID(), company_id: companyId('Vršac'), name: 'ERP' };
  db().insert('roles', { ...role, permissions });
  db().insert('api_keys', {
    ...role,
    key_hash: hashSecret(secret),
    created_at: '2026-01-01T00:00:00.000Z',
    role_ids: JSON.stringify([role.id]),
    is_reviewed: 1,
    rate_limit: 6000,
    families
  });
  return caller({ Authorization: `Bearer ${secret}` });
}

/** Whom Vršac Metal has asked for help; he doesn't belong to the company. */
async function supporter(limits: Limits) {
  const { headers } = await running.person('operator', 'Vršac');
  running.letIn('operator', 'Vršac', asColumns(limits));
  return caller(headers);
}

function caller(headers: Record<string, string>) {
  const company = companyId('Vršac');
  const idIn = (table: string) =>
    String(
      db().one<{ id: unknown }>(
        `SELECT ${table.split(' ')[0]}.id FROM ${table} WHERE company_id = :company`,
        { company }
      )?.id
    );
  // Records whose company the service finds by itself.
  const ids = {
    companyId: company,
    invoiceId: idIn('invoices'),
    adviceId: idIn('despatch_advices'),
    receivedId: idIn('received_shares'),
    workspaceId: idIn('drive_workspaces'),
    nodeId: idIn('drive_nodes JOIN drive_workspaces ON root_id = drive_nodes.id')
  };
  const send = callWith({ ...headers, company_id: company });
  const ask = ({ method, path }: Endpoint) =>
    send(
      method,
      path.replaceAll(/:(\w+)/g, (_, name: string) => ids[name as keyof typeof ids] ?? 'x')
    );
  /** All requests about a company that the service answers him. */
  const reached = async (method?: string) => {
    const answered: string[] = [];
    for (const { endpoint } of registered) {
      if (endpoint.access.kind !== 'company' || (method && endpoint.method !== method)) continue;
      const { status } = await ask(endpoint);
      if (status !== 403 && status !== 404) answered.push(`${endpoint.method} ${endpoint.path}`);
    }
    return answered.sort();
  };
  return { ask, reached };
}

test('a key that names no family reaches nothing, whatever its rights', async () => {
  expect(await program({ permissions: ['*'], families: [] }).reached()).toEqual([]);
});

test('a key reads and writes what its families say, as far as its rights go', async () => {
  const statusesFor = async (limits: Limits) => {
    const { ask } = program(limits);
    const asked = [
      listInvoiceTemplates,
      getInvoice,
      createInvoice,
      listPayableCases,
      listPartners,
      getDriveNode
    ];
    return (await Promise.all(asked.map(ask))).map(({ status }) => status);
  };
  expect(await statusesFor({ permissions: [], families: ['invoices:read'] })).toEqual([
    200, 200, 403, 403, 403, 404
  ]);
  // What it may create still has to be sent.
  expect(await statusesFor({ permissions: ['*'], families: ['invoices:write', 'drive:read'] })).toEqual([
    403, 404, 400, 403, 403, 200
  ]);
});

test('at a client an accountant has only the rights that he has at home, too', async () => {
  const bilans = companyId('Bilans');
  const accesses = async () => {
    const { call } = await running.person('nikola.djukic', 'Vršac');
    const found = (await call(listCompanyAccess)).accesses.find(
      ({ company_id: id }) => id === companyId('Vršac')
    );
    const drives = await call(listDriveWorkspaces);
    return { permissions: found?.permissions, drives: drives.code ?? drives.length };
  };
  db().run(
    `INSERT INTO members (id, company_id, user_id, permissions, created_at)
     SELECT 'firm', :bilans, id, '[]', '' FROM users WHERE username = 'nikola.djukic'`,
    { bilans }
  );
  expect(await accesses()).toEqual({ permissions: undefined, drives: 'FORBIDDEN' });
  const office = db().one<{ id: string }>(
    "SELECT id FROM roles WHERE company_id = :bilans AND key = 'approval'",
    { bilans }
  )!;
  db().update('members', 'firm', { role_id: office.id });
  expect(await accesses()).toEqual({ permissions: ['ap-cases-read'], drives: 0 });
  db().run(
    "UPDATE members SET role_id = (SELECT id FROM roles WHERE company_id = :bilans AND key = 'accounting') WHERE id = 'firm'",
    { bilans }
  );
  const whole = await accesses();
  expect(whole.permissions).toEqual(['archive-document', 'ap-cases-read']);
  expect(whole.drives).toBeGreaterThan(0);
});

test('support staff who were let into the settings see these, the frame around them, and no more', async () => {
  const help = await supporter({
    permissions: ['settings-access'],
    families: ['frame:read', 'settings:read']
  });
  expect(await help.reached('GET')).toEqual([
    'GET /company/:companyId',
    'GET /company/:companyId/bank-accounts',
    'GET /company/:companyId/data',
    'GET /company/:companyId/modules',
    'GET /company/:companyId/numbering',
    'GET /company/:companyId/settings/overview',
    'GET /company/:companyId/summary'
  ]);
  expect((await help.ask(listReceivedShares)).body).toMatchObject({ total: 0 });
  // By these the page knows what to offer him.
  expect((await help.ask(getWorkspaceSummary)).body).toMatchObject({ quick_actions: [] });
  expect((await help.ask(listCompanyAccess)).body).toMatchObject({
    accesses: [{ families: ['frame:read', 'settings:read'] }]
  });
});

test('a session shows its last call without a write for each', async () => {
  const { call } = await running.person('nikola.djukic', 'Sava');
  const lastCall = () => db().one<{ at: string }>('SELECT max(last_activity_at) AS at FROM sessions')!.at;
  const signedInAt = lastCall();
  await call(getUser);
  expect(lastCall()).toBe(signedInAt);
  writeCollected(db());
  expect(lastCall() > signedInAt).toBe(true);
});
