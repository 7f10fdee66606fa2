import { Readable } from 'node:stream';
import MailComposer from 'nodemailer/lib/mail-composer';
import { defineStep, type Database } from '../core/database.ts';
import { during, emit } from '../core/events.ts';
import { defineFileReference } from '../core/files.ts';
import { defineJob, startJob } from '../core/jobs.ts';
import { findMail } from '../core/outbox.ts';
import type { Service } from '../core/service.ts';
import type { Mailbox, RemoteFolder } from './mailbox.ts';
import { mailReader } from './mail-reader.ts';
import type { MailFile } from './parse-mail.ts';
import { reasonOfEach, type Letter, type Outcome } from './smtp.ts';

// The mail server of the sample companies. Their mailboxes are fetched from here as others are from the provider, so all
// that people do with them works without an account elsewhere.

defineStep(
  '2027-01-01 email: the sample companies’ mail server',
  `CREATE TABLE email_server (
     uid INTEGER PRIMARY KEY AUTOINCREMENT, address TEXT NOT NULL COLLATE NOCASE, folder TEXT NOT NULL,
     hash TEXT NOT NULL, size INTEGER NOT NULL, identity TEXT NOT NULL, message_id TEXT NOT NULL, files TEXT NOT NULL,
     is_read INTEGER NOT NULL, category TEXT NOT NULL DEFAULT '', arrived_at TEXT NOT NULL
   );
   CREATE INDEX email_server_by_address ON email_server (address, folder);
   CREATE INDEX email_server_by_hash ON email_server (hash)`
);
defineFileReference('email_server', 'hash');

const usualFolders: RemoteFolder[] = [
  { path: 'INBOX', name: 'INBOX', kind: 'inbox' },
  { path: 'Sent', name: 'Sent', kind: 'sent' },
  { path: 'Archive', name: 'Archive', kind: 'archive' },
  { path: 'Junk', name: 'Junk', kind: 'junk' },
  { path: 'Trash', name: 'Trash', kind: 'trash' }
];

type Row = {
  uid: number;
  hash: string;
  size: number;
  identity: string;
  files: string;
  is_read: number;
  arrived_at: string;
};
type Put = { folder: string; isRead?: boolean; category?: string; arrivedAt?: string };

declare module '../core/events.ts' {
  interface EventMap {
    /** Something has come to a sample mailbox, which needn't wait for its next round. */
    'email.sample-delivered': { address: string };
  }
}

/** Lays a message into a sample mailbox, as if its server had received it. */
export async function putMessage(
  { db, files }: Service,
  address: string,
  source: Uint8Array,
  { folder, isRead = false, category = '', arrivedAt = new Date().toISOString() }: Put
) {
  const mail = await mailReader.parseMail({ source, size: source.length });
  await files.storeDuring(async (store) => {
    const { hash, size } = await store(source);
    db.insert('email_server', {
      address,
      folder,
      hash,
      size,
      identity: mail.identity,
      message_id: mail.messageId,
      files: JSON.stringify(mail.files),
      is_read: isRead,
      category,
      arrived_at: arrivedAt
    });
  });
}

const read = async ({ files }: Service, hash: string) => {
  const chunks: Uint8Array[] = [];
  for await (const chunk of files.read(hash)) chunks.push(chunk as Uint8Array);
  return Buffer.concat(chunks);
};

export function openSampleMailbox(service: Service, address: string, categories: string[] = []): Mailbox {
  const { db } = service;
  const rows = (folder: string, uids?: number[]) =>
    db.all<Row>(
      `SELECT * FROM email_server WHERE address = :address AND folder = :folder
       AND (:uids IS NULL OR uid IN (SELECT value FROM json_each(:uids)))
       AND (:categories = '[]' OR category = '' OR category IN (SELECT value FROM json_each(:categories)))`,
      {
        address,
        folder,
        uids: uids && JSON.stringify(uids),
        categories: JSON.stringify(folder === 'INBOX' ? categories : [])
      }
    );

  return {
    async folders() {
      const own = db.all<{ folder: string }>(
        'SELECT DISTINCT folder FROM email_server WHERE address = :address',
        { address }
      );
      const others = own.filter(({ folder }) => !usualFolders.some(({ path }) => path === folder));
      return [
        ...usualFolders,
        ...others.map(({ folder }) => ({ path: folder, name: folder, kind: 'other' as const }))
      ];
    },
    in: (folder, work) =>
      work({
        validity: '1',
        modseq: '',
        count: 0,
        list: async () => rows(folder).map(({ uid }) => uid),
        heads: async (uids) =>
          rows(folder, uids).map((row) => ({
            uid: row.uid,
            isRead: Boolean(row.is_read),
            size: row.size,
            arrivedAt: row.arrived_at,
            files: JSON.parse(row.files) as MailFile[],
            identity: row.identity
          })),
        async sources(uids, maxLength) {
          const sources = new Map<number, Uint8Array>();
          for (const { uid, hash } of rows(folder, uids)) {
            sources.set(uid, (await read(service, hash)).subarray(0, maxLength));
          }
          return sources;
        },
        marks: async () => rows(folder).map(({ uid, is_read }) => ({ uid, isRead: Boolean(is_read) })),
        async setRead(uid, isRead) {
          db.run('UPDATE email_server SET is_read = :isRead WHERE uid = :uid', { uid, isRead });
        },
        async move(uids, target) {
          // A message gets another number in its new folder.
          for (const uid of uids) {
            db.run(
              `INSERT INTO email_server (address, folder, hash, size, identity, message_id, files, is_read, arrived_at)
               SELECT address, :target, hash, size, identity, message_id, files, is_read, arrived_at
               FROM email_server WHERE uid = :uid`,
              { uid, target }
            );
            db.run('DELETE FROM email_server WHERE uid = :uid', { uid });
          }
        },
        async file(uid, part) {
          const [row] = rows(folder, [uid]);
          const source = row && (await read(service, row.hash));
          const content = part && source ? await mailReader.readMailFile({ source, part }) : source;
          if (!content) throw new Error(`Message ${uid} has no part ${part} any more`);
          return Readable.from([content]);
        },
        has: async (messageId) =>
          Boolean(
            db.one(
              'SELECT 1 FROM email_server WHERE address = :address AND message_id = :messageId AND folder = :folder',
              {
                address,
                messageId,
                folder
              }
            )
          ),
        add: (source) => putMessage(service, address, source, { folder, isRead: true })
      }),
    isOpen: async () => true,
    close() {}
  };
}

export const isSampleAddress = (db: Database, address: string) =>
  Boolean(db.one('SELECT 1 FROM email_inboxes WHERE email = :address AND is_sample = 1', { address }));

async function deliverToSample(service: Service, address: string, source: Uint8Array) {
  const { db } = service;
  if (!isSampleAddress(db, address)) return;
  await putMessage(service, address, source, { folder: 'INBOX' });
  db.transaction(() => emit(db, 'email.sample-delivered', { address }));
}

// The system's own mails reach these mailboxes, too.
during('mail.sent', (db, { id, to }) => {
  if (isSampleAddress(db, to)) startJob(db, 'EMAIL_SAMPLE_DELIVERY', {}, { id, to });
});
defineJob<{ id: string; to: string }>('EMAIL_SAMPLE_DELIVERY', async ({ service }, { id, to }) => {
  const mail = findMail(service.db, id);
  if (!mail) return;
  const message = new MailComposer({
    from: { name: 'Velmora', address: 'no-reply@velmora.example' },
    to,
    subject: mail.subject,
    text: mail.text,
    date: new Date(mail.at),
    messageId: `<${id}@velmora.example>`,
    attachments: mail.attachments.map(({ name, type, hash }) => ({
      filename: name,
      contentType: type,
      content: service.files.read(hash)
    }))
  });
  await deliverToSample(service, to, await message.compile().build());
});

const startsWith = (word: string) => (address: string) => address.toLowerCase().startsWith(`${word}@`);

/**
 * Hands a letter over as a server would. Who writes to "refused@…", "busy@…" or "silent@…" sees how that goes wrong;
 * letters to sample mailboxes arrive there, and all others end here.
 */
export async function sendBySample(service: Service, letter: Letter, onBegin: () => void): Promise<Outcome> {
  const refused = letter.to.filter(startsWith('refused'));
  const busy = letter.to.filter(startsWith('busy'));
  const reached = letter.to.filter((address) => !refused.includes(address) && !busy.includes(address));
  const unreached = [
    ...refused.map((email) => ({ email, reason: '550 No such mailbox', can_retry: false })),
    ...busy.map((email) => ({ email, reason: '451 Try again later', can_retry: true }))
  ];
  if (reached.length === 0) {
    return { outcome: busy.length > 0 ? 'later' : 'refused', reason: reasonOfEach(unreached) };
  }
  onBegin();
  const chunks: Uint8Array[] = [];
  for await (const chunk of letter.read()) chunks.push(chunk as Uint8Array);
  const source = Buffer.concat(chunks);
  for (const address of reached) {
    await deliverToSample(service, address, source);
  }
  if (reached.some(startsWith('silent'))) return { outcome: 'unknown', reason: 'The server never answered' };
  return { outcome: 'sent', unreached, messageId: letter.messageId };
}
