import { beforeAll, expect, test } from 'vitest';
import { endAccountantAccess } from '#contract/accountant.ts';
import { createDriveFolder, listDriveWorkspaces, renameDriveNode } from '#contract/drive.ts';
import { addDriveGrant } from '#contract/drive-access.ts';
import { openEditSession, uploadDriveFile } from '#contract/drive-files.ts';
import { listEmailInboxes } from '#contract/email-inboxes.ts';
import { shareEmailThread } from '#contract/email.ts';
import { fillPath } from '#contract/endpoint.ts';
import { listCompanyUsers, removeCompanyUser } from '#contract/people.ts';
import { createShareLink } from '#contract/share.ts';
import { mountSharedFolder, shareFolder } from '#contract/share-folders.ts';
import { emit } from '../core/events.ts';
import { ownRequests, useService } from '../core/service.double.ts';
import { putMessage } from '../email/sample-server.ts';

const { person, companyId, db, service, soon, jobsDone } = useService();
type Person = Awaited<ReturnType<typeof person>>;
let milica: Person;
let root: string;

beforeAll(async () => {
  milica = await person('milica.saric', 'Sava');
  const drives = await milica.call(listDriveWorkspaces);
  root = drives.find(({ is_system: isSystem }) => !isSystem)!.root_node_id!;
});

const userId = (username: string) =>
  db().one<{ id: string }>('SELECT id FROM users WHERE username = :username', { username })!.id;

/**
 * Asks for everything that the contract lets people read, in his own company and by the ids that he knows, and answers
 * what tells the word.
 */
async function tellers(who: Person, word: string, ids: Record<string, string[]>) {
  const known: Record<string, string[]> = { ...ids, companyId: [who.companyId] };
  const found = new Set<string>();
  for (const endpoint of ownRequests) {
    const { method, path, query } = endpoint;
    // Public registers know nothing of the company, and answer slowly.
    if (path.startsWith('/public-registers/')) continue;
    const names = [...path.matchAll(/:([A-Za-z]+)/g)].map(([, name]) => name!);
    if ((method !== 'GET' && !endpoint.reads) || names.some((name) => !known[name])) continue;
    const fields = (query as { properties?: object } | undefined)?.properties ?? {};
    const questions = ['', ...('q' in fields ? [`q=${word}`] : [])];
    if ('direction' in fields) questions.push('direction=offered');
    const ways = names.reduce<Record<string, string>[]>(
      (some, name) => some.flatMap((params) => known[name]!.map((id) => ({ ...params, [name]: id }))),
      [{}]
    );
    const body = method === 'GET' ? undefined : { q: word, question: word, node_ids: known.nodeId };
    for (const params of ways)
      for (const question of questions) {
        const answer = await who.send(method, `${fillPath(path, params)}?${question}`, body);
        // Searches repeat what they were asked for.
        if (answer.status < 300 && JSON.stringify(answer.body).includes(`${word} `)) found.add(path);
      }
  }
  return [...found];
}

const makeFolder = async (name: string) =>
  (await milica.call(createDriveFolder, { params: { nodeId: root }, body: { name } })).node.id;
const rename = (nodeId: string, name: string) =>
  milica.call(renameDriveNode, { params: { nodeId }, body: { name } });

test('whoever loses his rights, is removed or comes back reads nothing new by what he has known', async () => {
  const nikola = await person('nikola.djukic', 'Sava');
  const id = userId('nikola.djukic');
  const folder = await makeFolder('Zajedno');
  const rights = { user_id: id, allow_mask: 15, applies_to_children: true };
  await milica.call(addDriveGrant, { params: { nodeId: folder }, body: rights });
  const form = new FormData();
  form.set('file', new Blob(['plan']), 'Plan.txt');
  const { body: uploaded } = await nikola.send(
    'POST',
    fillPath(uploadDriveFile.path, { nodeId: folder }),
    form
  );
  const file = (uploaded as { node: { id: string } }).node.id;
  const link = { node_id: file, expires_in: 30, allow_download: true, watermark: false };
  await nikola.call(createShareLink, { body: link });

  // He works in another company, too, which has the folder from him.
  const member = { company_id: companyId('Vršac'), user_id: id, permissions: '["*"]' };
  db().insert('members', { id: 'drugde', ...member, created_at: new Date().toISOString() });
  const elsewhere = await person('nikola.djukic', 'Vršac');
  const offer = { node_id: folder, email: 'kancelarija@vrsacmetal.rs', allow_mask: 1 };
  const { share_id: folderShareId } = await nikola.call(shareFolder, { body: offer });
  const place = { params: { folderShareId }, body: { company_id: elsewhere.companyId } };
  const { node: mount } = await elsewhere.call(mountSharedFolder, place);

  const { inboxes } = await milica.call(listEmailInboxes);
  const arrives = async (subject: string) => {
    const address = inboxes[0]!.email;
    const head = [`Message-ID: <${subject.replace(/\W/g, '')}@primer.rs>`, 'References: <Dogovor@primer.rs>'];
    const source = [
      ...head,
      'From: neko@primer.rs',
      `To: ${address}`,
      `Subject: ${subject}`,
      '',
      subject
    ].join('\r\n');
    await putMessage(service(), address, Buffer.from(source), { folder: 'INBOX' });
    db().transaction(() => emit(db(), 'email.sample-delivered', { address }));
    return soon(() => {
      const message = db().one<{ id: string; thread_id: string }>(
        'SELECT id, thread_id FROM email_messages WHERE subject = :subject',
        { subject }
      );
      expect(message).toBeDefined();
      return message!;
    });
  };
  const { thread_id: threadId } = await arrives('Dogovor');
  await milica.call(shareEmailThread, { params: { threadId }, body: { user_id: id } });

  const word = 'Kriptonit';
  let round = 0;
  const news = async () => {
    round += 1;
    const { content_revision: revision } = await milica.call(openEditSession, { params: { nodeId: file } });
    const content = new FormData();
    content.set('file', new Blob([`${word} ${round}`]), 'Plan.txt');
    content.set('expected_revision', revision);
    content.set('operation_id', String(round));
    await milica.send('PUT', `/drive/nodes/${file}/content`, content);
    await rename(file, `${word} ${round}.txt`);
    await rename(folder, `${word} ${round}`);
    const { id: messageId } = await arrives(`${word} ${round}`);
    await jobsDone();
    const known = {
      ...{ nodeId: [file, folder, mount.id], threadId: [threadId], messageId: [messageId], userId: [id] },
      folderShareId: [folderShareId]
    };
    return [
      ...new Set([...(await tellers(nikola, word, known)), ...(await tellers(elsewhere, word, known))])
    ];
  };
  const setRights = () =>
    db().run("UPDATE members SET role_id = NULL, permissions = '[]' WHERE user_id = :id AND id <> 'drugde'", {
      id
    });

  expect((await news()).length).toBeGreaterThan(15);
  db().run('DELETE FROM drive_grants WHERE user_id = :id', { id });
  setRights();
  // What colleagues share with him stays open.
  expect((await news()).filter((path) => !path.startsWith('/email/'))).toEqual([]);

  const { users } = await milica.call(listCompanyUsers);
  const { id: membership } = users.find((user) => user.user_id === id)!;
  await milica.call(removeCompanyUser, { body: { id: membership, company_id: milica.companyId } });
  expect(await news()).toEqual([]);
  db().insert('members', { ...member, id: membership, company_id: milica.companyId, created_at: '' });
  setRights();
  expect(await news()).toEqual([]);
});

test('a dismissed accountant’s firm and the partners of a disabled company see nothing more of its folders', async () => {
  const share = async (name: string, sharer: string, guest: Person, recipient: string) => {
    const nodeId = await makeFolder(name);
    const [now, target] = [new Date().toISOString(), guest.companyId];
    const people = { shared_by: userId(sharer), recipient_id: userId(recipient) };
    const offer = { id: name, node_id: Number(nodeId), company_id: target, mask: 1, ...people };
    db().insert('drive_folder_shares', { ...offer, created_at: now, updated_at: now });
    await guest.call(mountSharedFolder, { params: { folderShareId: name }, body: { company_id: target } });
    return nodeId;
  };
  const see = async (who: Person, nodeId: string, name: string) => {
    await rename(nodeId, `Titan ${name}`);
    return tellers(who, 'Titan', { nodeId: [nodeId] });
  };
  const member = { company_id: companyId('Bilans'), user_id: userId('zoran.stojic'), permissions: '["*"]' };
  db().insert('members', { id: 'kolega', ...member, created_at: new Date().toISOString() });
  const colleague = await person('zoran.stojic', 'Bilans');
  const books = await share('Knjige', 'ana.kovac', colleague, 'zoran.stojic');
  expect((await see(colleague, books, 'Knjige')).length).toBeGreaterThan(3);
  await milica.call(endAccountantAccess);
  expect(await see(colleague, books, 'Nove knjige')).toEqual([]);

  const partner = await person('vrsac.prodaja', 'Vršac');
  const prices = await share('Cene', 'milica.saric', partner, 'vrsac.prodaja');
  expect((await see(partner, prices, 'Cene')).length).toBeGreaterThan(3);
  const disable = (at: string | null) => db().update('companies', milica.companyId, { disabled_at: at });
  disable(new Date().toISOString());
  expect(await tellers(partner, 'Titan', { nodeId: [prices] })).toEqual([]);
  disable(null);
  expect(await tellers(partner, 'Titan', { nodeId: [prices] })).not.toEqual([]);
});
