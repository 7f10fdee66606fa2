import type { MailPerson } from '#contract/email.ts';
import type { Database } from '../../core/database.ts';
import type { StoreFile } from '../../core/files.ts';
import type { Service } from '../../core/service.ts';
import { readFile } from '../../drive/texts.ts';
import type { AttachmentRow, MessageRow } from '../access.ts';
import { fetchAttachment } from '../attachment-handlers.ts';
import { textOf } from '../parse-mail.ts';
import type { Facts } from './matching.ts';

const written = ({ name, email }: MailPerson) => (name ? `${name} <${email}>` : email);

export const listFiles = (db: Database, messageId: string) =>
  db.all<AttachmentRow>(
    'SELECT * FROM email_attachments WHERE message_id = :messageId AND is_inline = 0 ORDER BY place',
    { messageId }
  );

export function factsOf(db: Database, message: MessageRow, documentTypes: string[] = []): Facts {
  const body = db.one<{ html: string; text: string }>(
    'SELECT html, text FROM email_bodies WHERE message_id = :id',
    {
      id: message.id
    }
  );
  const people = [message.recipients, message.copies].flatMap((list) => JSON.parse(list) as MailPerson[]);
  return {
    from: written({ name: message.from_name, email: message.from_email }),
    to: people.map(written).join(', '),
    subject: message.subject,
    body: (body?.text || textOf(body?.html ?? '')).slice(0, 100_000),
    files: listFiles(db, message.id).map(({ filename }) => filename),
    documentTypes,
    isForged: Boolean(message.is_forged)
  };
}

/** What a file is, by its name and its text. */
export async function readAttachment(service: Service, attachment: AttachmentRow, store: StoreFile) {
  const { hash, size } = await fetchAttachment(service, attachment, store);
  const { facts } = await readFile(service, { name: attachment.filename, size, hash });
  return { hash, size, facts };
}
