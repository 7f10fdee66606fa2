import { expect, test } from 'vitest';
import { exportAuditLog, listAuditLog } from '#contract/audit.ts';
import { createPortfolio } from '#contract/asset-assurance.ts';
import { addDriveGrant } from '#contract/drive-access.ts';
import { deleteDriveNodes } from '#contract/drive-batches.ts';
import {
  createDriveFolder,
  createDriveWorkspace,
  deleteDriveNode,
  renameDriveNode
} from '#contract/drive.ts';
import { createNote } from '#contract/notes.ts';
import { addCompanyUser, createRole } from '#contract/people.ts';
import { createShareLink, withdrawShareLink } from '#contract/share.ts';
import { createShareContact } from '#contract/share-workflows.ts';
import { useService } from '../core/service.double.ts';

const { person } = useService();

test('whoever may only read the log finds names only of what he could see by himself', async () => {
  const owner = await person('milica.saric', 'Sava');
  const role = await owner.call(createRole, { body: { name: 'Ljudi', permissions: ['users-manipulation'] } });
  await owner.call(addCompanyUser, {
    body: {
      existing_user: false,
      username: 'vera.ljudi',
      email: 'vera@savaoprema.rs',
      password: 'velmora2026',
      role_id: role.id
    }
  });
  const vera = await person('vera.ljudi', 'Sava');

  const { workspace } = await owner.call(createDriveWorkspace, { body: { name: 'Zatvoreni plate' } });
  const { root_node_id: root } = workspace;
  const add = async (nodeId: string, name: string) =>
    (await owner.call(createDriveFolder, { params: { nodeId }, body: { name } })).node.id;
  const open = await add(root, 'Otvoreno za Veru');
  await owner.call(addDriveGrant, {
    params: { nodeId: open },
    body: { role_id: role.id, allow_mask: 1, applies_to_children: true }
  });
  const closed = await add(root, 'Zatvoreni ugovori');
  const inside = await add(await add(open, 'Otvoreni spisak'), 'Otvoreni dodatak');
  const form = new FormData();
  form.set('file', new Blob(['Plate']), 'Zatvoreni spisak.txt');
  const { body } = await owner.send('POST', `/drive/nodes/${closed}/upload`, form);
  const { id: node_id } = (body as { node: { id: string } }).node;
  const link = await owner.call(createShareLink, {
    body: { node_id, allow_download: true, watermark: false, expires_in: 30 }
  });
  await owner.call(withdrawShareLink, { params: { shareLinkId: link.id } });
  await owner.call(renameDriveNode, { params: { nodeId: closed }, body: { name: 'Zatvoreni otkazi' } });
  await owner.call(createShareContact, { body: { name: 'Zatvoreni advokat', email: 'a@primer.rs' } });
  await owner.call(createPortfolio, {
    body: { name: 'Zatvoreni portfolio', base_currency: 'EUR', folder_id: null }
  });
  await owner.call(createNote, { body: { title: 'Otvorena beleška', text: '', color: 'yellow' } });
  // What is thrown away has the rights of where it lay.
  await owner.call(deleteDriveNode, { params: { nodeId: inside } });
  await owner.call(deleteDriveNodes, { body: { node_ids: [await add(open, 'Otvoreni višak'), closed] } });

  const found = async ({ call }: typeof owner, search: string) =>
    (await call(listAuditLog, { query: { search, per_page: 100 } })).total_items;
  expect([await found(owner, 'zatvoren'), await found(vera, 'zatvoren')]).toEqual([8, 0]);
  expect([await found(owner, 'otvoren'), await found(vera, 'otvoren')]).toEqual([8, 6]);
  const uploads = await owner.call(listAuditLog, { query: { search: 'Zatvoreni spisak' } });
  expect(uploads.data.find(({ path }) => path.endsWith('/upload'))?.subject).toBe('Zatvoreni spisak.txt');
  const { data, total_items: all } = await vera.call(listAuditLog, { query: { per_page: 100 } });
  expect(all).toBe((await owner.call(listAuditLog)).total_items);
  for (const shown of [JSON.stringify(data), String(await vera.call(exportAuditLog))]) {
    expect(shown).not.toMatch(/zatvoren/i);
    expect(shown).toMatch(/Otvoreni dodatak/);
  }
});
