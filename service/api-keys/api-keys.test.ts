/*
 * Checks by calls to the service what a program can reach with an API key. Each test creates its
 * keys as a person of the company, has them reviewed where the case needs it, and then calls with
 * the raw secret through callWith to look at status and body. States that the calls do not bring
 * about here are written into the database directly.
 */
import { expect, test } from 'vitest';
import {
  createApiKey,
  getApiUsage,
  listApiKeys,
  listApiUsageDays,
  listApiUsageEndpoints,
  reviewApiKey,
  revokeApiKey,
  type keyPermissions
} from '#contract/api-keys.ts';
import { addDriveGrant } from '#contract/drive-access.ts';
import { createDriveFolder, listDriveWorkspaces } from '#contract/drive.ts';
import { changeRoleDrive, createRole, deleteRole } from '#contract/people.ts';
import type { Sellable } from '#contract/sellables.ts';
import { writeCollected } from '../core/counting.ts';
import { useService } from '../core/service.double.ts';

type KeyPermission = (typeof keyPermissions)[number];
const { person, db, callWith } = useService();

const form = {
  name: 'Prodavnica',
  permissions: ['partners:read' as const],
  rate_limit: 4,
  ip_allowlist: [] as string[],
  expires_at: null
};
const grants = (...roleIds: string[]) => ({ role_ids: roleIds, drive_grants: [], document_grants: [] });

test('a new key reaches nothing until an administrator has looked it through, and nothing once it is revoked', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  const role = await call(createRole, { body: { name: 'Prodavnica', permissions: [] } });
  const { key, raw_key: secret } = await call(createApiKey, { body: form });
  expect(key).toMatchObject({ principal_status: 'pending_review', is_active: true });
  const program = callWith({ Authorization: `Bearer ${secret}` });
  const partners = () => program('GET', `/company/${companyId}/partners`);
  // A pending key is known but may do nothing: the answer is 403 and not 401, although is_active
  // is true. This call already counts against the limit.
  expect((await partners()).status).toBe(403);

  const params = { apiKeyId: key.id };
  const review = (roleIds: string[], changes: Partial<typeof form> = {}) => ({
    params,
    body: {
      ...form,
      ...changes,
      principal_status: 'active' as const,
      service_principal_grants: grants(...roleIds),
      version: key.version
    }
  });
  // Belonging to the same company is not enough to review a key. A role that does not exist is
  // refused as well.
  const nikola = await person('nikola.djukic', 'Sava');
  expect(await nikola.call(reviewApiKey, review([role.id]))).toMatchObject({ code: 'FORBIDDEN' });
  expect(await call(reviewApiKey, review(['strange']))).toMatchObject({ code: 'NOT_FOUND' });
  const reviewed = await call(reviewApiKey, review([role.id]));
  expect(reviewed).toMatchObject({ principal_status: 'active', service_principal_grants: grants(role.id) });
  expect((await partners()).status).toBe(200);
  // Only what its permissions name, and only to read.
  expect((await program('GET', `/company/${companyId}/items`)).status).toBe(403);
  expect((await program('POST', '/company/partner', { company_id: companyId })).status).toBe(403);
  // The limit is 4, and refused calls use it up too: 403, 200, 403 and 403 came before, so the
  // fifth call gets 429.
  expect((await partners()).status).toBe(429);

  // Calls are collected first and written by writeCollected, so it must run before the figures are
  // read. Five were made, the one with 429 among them.
  writeCollected(db());
  const today = new Date().toISOString().slice(0, 10);
  expect((await call(listApiKeys)).keys.find(({ id }) => id === key.id)?.last_used_at).toContain(today);
  expect((await call(getApiUsage)).calls_today).toBeGreaterThanOrEqual(5);
  // Both ends belong to the span, which here runs over the end of a month: three days give three
  // entries.
  const { data } = await call(listApiUsageDays, { query: { from: '2026-01-30', to: '2026-02-01' } });
  expect(data.map(({ day_bucket: day }) => day)).toEqual(['2026-01-30', '2026-01-31', '2026-02-01']);
  const { data: endpoints } = await call(listApiUsageEndpoints, {
    query: { from: '2020-01-01', to: '2099-01-01', limit: 2 }
  });
  expect(endpoints).toHaveLength(2);

  // The role cannot be deleted while a key in use holds it; revoking the key sets it free.
  const dropRole = () => call(deleteRole, { params: { roleId: role.id } });
  expect(await dropRole(), 'the key would lose its rights').toMatchObject({ code: 'ROLE_IN_USE' });
  await call(revokeApiKey, { params });
  expect(await dropRole()).not.toHaveProperty('code');
  const calls = async () => {
    writeCollected(db());
    return (await call(getApiUsage)).calls_today;
  };
  const before = await calls();
  // After revocation the answer is 401, no longer 403, yet the call is still counted, so the
  // figure rises by exactly one.
  expect(await partners()).toMatchObject({ status: 401, body: { code: 'API_KEY_INVALID' } });
  expect(await calls(), 'a program that goes on is seen').toBe(before + 1);
  expect(await call(reviewApiKey, { ...review([]), body: { ...review([]).body, version: 3 } })).toMatchObject(
    {
      code: 'KEY_REVOKED'
    }
  );
});

test('a key for articles learns no stock, and one for the archive nothing of other files and invoices', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  const role = await call(createRole, { body: { name: 'Izvoz', permissions: ['archive-document'] } });
  // Makes a key with these permissions and has it reviewed with the same role each time, so that
  // two programs differ in nothing but the permissions of their keys.
  const open = async (permissions: KeyPermission[]) => {
    const limits = { ...form, permissions, rate_limit: 60 };
    const { key, raw_key: secret } = await call(createApiKey, { body: limits });
    await call(reviewApiKey, {
      params: { apiKeyId: key.id },
      body: {
        ...limits,
        principal_status: 'active',
        service_principal_grants: grants(role.id),
        version: key.version
      }
    });
    return callWith({ Authorization: `Bearer ${secret}`, company_id: companyId });
  };
  const stocked = async (permissions: KeyPermission[]) => {
    const { body } = await (await open(permissions))('GET', `/company/${companyId}/items`);
    return (body as Sellable[]).some(({ stock_quantity: quantity }) => quantity !== null);
  };
  // The second key proves that there is stock to tell of, so the false of the first comes from its
  // permissions and not from empty data.
  expect(await stocked(['articles:read'])).toBe(false);
  expect(await stocked(['articles:read', 'stock:read'])).toBe(true);

  // Two files of equal content, one of them archived.
  const { node_id: archived, id: documentId } = db().one<{ node_id: number; id: string }>(
    'SELECT node_id, id FROM archive_documents WHERE company_id = :companyId AND node_id IS NOT NULL LIMIT 1',
    { companyId }
  )!;
  const drive = (await call(listDriveWorkspaces)).find(({ is_system: isSystem }) => !isSystem)!;
  const { id: copy } = db().one<{ id: number }>(
    'SELECT id FROM drive_nodes WHERE workspace_id = :id AND is_file = 1 AND origin_id IS NULL LIMIT 1',
    { id: Number(drive.id) }
  )!;
  // The copy takes over the hash of the archived file, which makes the two equal in content. The
  // finding that names them is then put in by hand, not found by a search.
  db().run(
    `UPDATE drive_versions SET hash = (SELECT hash FROM drive_versions WHERE node_id = :archived LIMIT 1)
     WHERE node_id = :copy`,
    { archived, copy }
  );
  db().insert('duplicate_findings', { company_id: companyId, document_id: documentId, node_id: copy });
  // This gives the role its right in the drive, so what the narrower key misses there is due to
  // its own permissions.
  await call(changeRoleDrive, {
    params: { roleId: role.id, workspaceId: drive.id },
    body: { allow_mask: 1 }
  });
  // It is about an invoice of the company, too.
  const { number } = db().one<{ number: string }>(
    "SELECT invoice_number AS number FROM invoices WHERE company_id = :companyId AND invoice_number <> '' LIMIT 1",
    { companyId }
  )!;
  // The number is that of an invoice the company has, which ties the file to it. Facts the file
  // has already are kept but for the number.
  db().run(
    `INSERT INTO drive_facts VALUES (:archived, 'invoice', :number, NULL, '', '', '', '', '', '{}')
     ON CONFLICT DO UPDATE SET number = :number`,
    { archived, number }
  );
  // Parts one signed file from its document, so that a signature with document_id null turns up.
  // It must not be the archived file, whose relations are asked for below.
  db().run(
    `UPDATE drive_nodes SET document_id = NULL WHERE id =
       (SELECT node_id FROM signed_files JOIN archive_documents USING (node_id)
        WHERE company_id = :companyId AND node_id <> :archived LIMIT 1)`,
    { companyId, archived }
  );
  const named = async (permissions: KeyPermission[]) => {
    const program = await open(permissions);
    const ask = async <Body>(path: string) => (await program('GET', path)).body as Body;
    const { findings } = await ask<{ findings: unknown[] }>('/archive/duplicates');
    const { deadlines } = await ask<{ deadlines: { node_name?: string }[] }>(
      `/company/${companyId}/deadlines`
    );
    const signatures = await ask<{ document_id: string | null }[]>('/document/expiring-signatures');
    const relations = await ask<{ kind: string }[]>(`/archive/library/${documentId}/relations`);
    // Each answer is boiled down to whether it tells of the other files or invoices; relations of
    // the kind book_entry are not compared.
    return {
      duplicates: findings.length > 0,
      deadlines: deadlines.some(({ node_name: name }) => name),
      signatures: signatures.some(({ document_id: id }) => id === null),
      relations: [...new Set(relations.map(({ kind }) => kind))].filter((kind) => kind !== 'book_entry')
    };
  };
  // The wide key comes first: it shows that all four are there to be found, without which the
  // empty answers of the narrow one would prove nothing.
  expect(await named(['archive:read', 'drive:read', 'invoices:read'])).toEqual({
    duplicates: true,
    deadlines: true,
    signatures: true,
    relations: ['drive_file', 'invoice']
  });
  expect(await named(['archive:read'])).toEqual({
    duplicates: false,
    deadlines: false,
    signatures: false,
    relations: []
  });
});

test('a key is used from its own addresses only', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  expect(await call(createApiKey, { body: { ...form, ip_allowlist: ['10.0.0'] } })).toMatchObject({
    code: 'IP_INVALID'
  });
  // Neither key has been reviewed. The first list lacks the caller's address and is refused for
  // that. The second has the loopback range, so the call gets past the address and fails as
  // pending with FORBIDDEN: the address is judged first.
  for (const [addresses, code] of [
    [['203.0.113.18'], 'ADDRESS_FORBIDDEN'],
    [['203.0.113.18', '127.0.0.0/8'], 'FORBIDDEN']
  ] as const) {
    const { raw_key: secret } = await call(createApiKey, { body: { ...form, ip_allowlist: [...addresses] } });
    const answer = await callWith({ Authorization: `Bearer ${secret}` })(
      'GET',
      `/company/${companyId}/partners`
    );
    expect(answer.body).toMatchObject({ code });
  }
});

test('in the drives a key has the rights of its roles, and without a role only those of its own', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  const drive = (await call(listDriveWorkspaces)).find(({ is_system: isSystem }) => !isSystem)!;
  const role = await call(createRole, { body: { name: 'Skener', permissions: [] } });
  const addFolder = async (name: string) =>
    (await call(createDriveFolder, { params: { nodeId: drive.root_node_id }, body: { name } })).node.id;
  const folders = { own: await addFolder('Skenirano'), ofRole: await addFolder('Za skenere') };
  const limits = { ...form, permissions: ['drive:read' as const, 'partners:read' as const], rate_limit: 60 };
  const { key, raw_key: secret } = await call(createApiKey, { body: limits });
  const give = (nodeId: string, holder: { key_id: string } | { role_id: string }) =>
    call(addDriveGrant, {
      params: { nodeId },
      body: { ...holder, allow_mask: 1, applies_to_children: true }
    });
  const file = db().one<{ id: number }>(
    'SELECT id FROM drive_nodes WHERE workspace_id = :id AND is_file = 1 AND deleted_at IS NULL LIMIT 1',
    { id: Number(drive.id) }
  )!;
  await give(String(file.id), { key_id: key.id });
  await give(folders.own, { key_id: key.id });
  await give(folders.ofRole, { role_id: role.id });

  const program = callWith({ Authorization: `Bearer ${secret}`, company_id: companyId });
  // The statuses stand in the order own folder, role's folder, root, partners; Promise.all keeps
  // it, whichever answer comes first.
  const reached = async () => {
    const paths = [...Object.values(folders), drive.root_node_id].map((id) => `/drive/nodes/${id}/children`);
    const answers = [...paths, `/company/${companyId}/partners`].map((path) => program('GET', path));
    return (await Promise.all(answers)).map(({ status }) => status);
  };
  const review = (version: number, ...roleIds: string[]) =>
    call(reviewApiKey, {
      params: { apiKeyId: key.id },
      body: { ...limits, principal_status: 'active', service_principal_grants: grants(...roleIds), version }
    });
  // Before the review the drive answers 404, as though the folders were not there, while partners
  // answers 403.
  expect(await reached()).toEqual([404, 404, 404, 403]);
  // The review sends empty lists of grants, yet the key keeps those given to it before: the folder
  // comes back under drive_grants, the file under document_grants.
  const { service_principal_grants: kept, version } = await review(1);
  expect(kept).toMatchObject({
    drive_grants: [{ node_id: folders.own, allow_mask: 1 }],
    document_grants: [{ node_id: String(file.id) }]
  });
  // Without a role only the key's own folder opens; partners stays shut although partners:read is
  // among its permissions.
  expect(await reached()).toEqual([200, 403, 403, 403]);
  // Takes the version that the first review gave back. The role adds its folder and opens
  // partners, while the root, granted to neither, stays at 403.
  await review(version, role.id);
  expect(await reached()).toEqual([200, 200, 403, 200]);
});
