import { beforeAll, expect, test, vi } from 'vitest';
import { useService } from '../core/service.double.ts';
import { letter } from './mail-servers.double.ts';
import type { Mailbox, OpenFolder } from './mailbox.ts';
import { identityOf } from './parse-mail.ts';
import { syncMailbox } from './sync.ts';

const { db, companyId } = useService();
const inbox = { id: 'inbox', connected_at: '2027-01-01T00:00:00.000Z' };

beforeAll(() => {
  db().insert('email_inboxes', {
    ...inbox,
    company_id: companyId('Sava'),
    email: 'ana@firma.rs',
    display_name: 'Ana',
    provider: 'imap',
    state: 'syncing'
  });
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

/** A mailbox of 30 messages that does something to whoever asks for one of them. */
function mailbox(onAsked: (uids: number[], close: () => void) => void): Mailbox {
  let isOpen = true;
  const sources = new Map(
    Array.from({ length: 30 }, (_, place) => [place + 1, Buffer.from(letter({ id: `m${place}` }))])
  );
  const folder: Partial<OpenFolder> = {
    validity: '1',
    modseq: '',
    count: 30,
    list: async () => [...sources.keys()],
    async heads(uids) {
      onAsked(uids, () => (isOpen = false));
      return uids.map((uid) => {
        const source = sources.get(uid)!;
        const identity = identityOf(source, source.length);
        return { uid, isRead: true, size: source.length, arrivedAt: '2027-01-02', files: [], identity };
      });
    },
    sources: async (uids) => new Map(uids.map((uid) => [uid, sources.get(uid)!])),
    marks: async () => []
  };
  return {
    folders: async () => [{ path: 'INBOX', name: 'INBOX', kind: 'inbox' }],
    in: (_path, work) => work(folder as OpenFolder),
    isOpen: async () => isOpen,
    close() {}
  };
}

const count = () =>
  db().one<{ count: number }>("SELECT count(*) AS count FROM email_messages WHERE inbox_id = 'inbox'")!.count;
const sync = (one: Mailbox) => syncMailbox(db(), inbox, { mailbox: one, stopped: () => false });

const forget = () => {
  db().run("DELETE FROM email_folders WHERE inbox_id = 'inbox'");
  db().run("DELETE FROM email_threads WHERE inbox_id = 'inbox'");
};

test('one that breaks the line each time comes after all others, however soon it is asked for again', async () => {
  forget();
  for (let round = 0; round < 3; round += 1) {
    const broken = mailbox((uids, close) => {
      if (!uids.includes(20)) return;
      close();
      throw new Error('Command failed');
    });
    await sync(broken).catch(() => {});
    db().run("UPDATE email_stuck SET again_at = '2027-01-01'");
  }
  expect(count()).toBe(29);
});

test.each([
  ['refuses', 1, () => {}],
  // Each time it asks anew, and gets some more.
  ['goes silent over', 3, (close: () => void) => close()]
])('a message that the server %s keeps none of the others away', async (_what, rounds, harm) => {
  forget();
  let isMended = false;
  const asked: number[][] = [];
  const open = () =>
    mailbox((uids, close) => {
      asked.push(uids);
      if (isMended || !uids.includes(20)) return;
      harm(close);
      throw new Error('Command failed');
    });
  for (let round = 0; round < rounds; round += 1) await sync(open()).catch(() => {});
  expect(count()).toBe(29);

  asked.length = 0;
  await sync(open());
  expect(asked).toEqual([]);
  isMended = true;
  db().run("UPDATE email_stuck SET again_at = '2027-01-01'");
  await sync(open());
  expect(asked).toEqual([[20]]);
  expect(count()).toBe(30);
});
