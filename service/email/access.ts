import type { Caller, CompanyAccess } from '../core/access.ts';
import { holdsAny, userIdOf } from '../core/access.ts';
import { folded } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { companyOf } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import type { InboxRow } from './providers.ts';

// An inbox belongs to one user, who alone reads and writes in it. To everybody else its mail doesn't exist, but for the
// threads that he has shared with them.

const companyOfInbox = (find: string) => (db: Database, id: string) =>
  db.one<{ company_id: string }>(`SELECT company_id FROM email_inboxes WHERE id = (${find})`, { id })
    ?.company_id;

companyOf('inboxId', companyOfInbox(':id'));
companyOf('threadId', companyOfInbox('SELECT inbox_id FROM email_threads WHERE id = :id'));
companyOf('messageId', companyOfInbox('SELECT inbox_id FROM email_messages WHERE id = :id'));
companyOf(
  'emailAttachmentId',
  companyOfInbox(`SELECT inbox_id FROM email_messages WHERE id =
    (SELECT message_id FROM email_attachments WHERE id = :id)`)
);

type Call = { db: Database; caller: Caller; company: CompanyAccess };

/** Decides who reads a mailbox, and may set rules for everybody's mail, though he reads only his own. */
export const isAdministrator = ({ company }: Pick<Call, 'company'>) => company.permissions.includes('*');

/** None while he may not use e-mail, whatever would look into them. */
export const listOwnInboxes = ({ db, caller, company }: Call) =>
  holdsAny(company.permissions, ['email-access'])
    ? db.all<InboxRow>(
        `SELECT * FROM email_inboxes WHERE company_id = :companyId AND user_id = :userId
         ORDER BY ${folded('display_name')}, email`,
        { companyId: company.id, userId: userIdOf(caller) }
      )
    : [];

export function findOwnInbox(call: Call, id: string) {
  const inbox = listOwnInboxes(call).find((own) => own.id === id);
  if (!inbox) throw notFound('This inbox');
  return inbox;
}

export type ThreadRow = {
  id: string;
  inbox_id: string;
  subject: string;
  participants: string;
  last_message_from: string;
  last_message_at: string;
  last_message_preview: string;
  unread_count: number;
  message_count: number;
  has_attachments: number;
  has_document: number;
  has_meeting: number;
};

/** For what only its owner may do. */
export function findOwnThread(call: Call, id: string) {
  const thread = call.db.one<ThreadRow>('SELECT * FROM email_threads WHERE id = :id', { id });
  if (!thread || !listOwnInboxes(call).some((inbox) => inbox.id === thread.inbox_id)) {
    throw notFound('This thread');
  }
  return thread;
}

/** For reading: its owner's, or shared with the caller. */
export function findReadableThread(call: Call, id: string) {
  const { db, caller } = call;
  const isShared = db.one('SELECT 1 FROM email_shares WHERE thread_id = :id AND user_id = :userId', {
    id,
    userId: userIdOf(caller)
  });
  if (!isShared) return findOwnThread(call, id);
  return db.one<ThreadRow>('SELECT * FROM email_threads WHERE id = :id', { id })!;
}

export type MessageRow = {
  id: string;
  inbox_id: string;
  thread_id: string;
  header_id: string;
  from_email: string;
  from_name: string;
  reply_to: string;
  recipients: string;
  copies: string;
  subject: string;
  preview: string;
  sent_at: string;
  is_sent: number;
  is_read: number;
  is_forged: number;
  by_rule: number;
  size: number;
};

export function findReadableMessage(call: Call, id: string) {
  const message = call.db.one<MessageRow>('SELECT * FROM email_messages WHERE id = :id', { id });
  if (!message) throw notFound('This message');
  findReadableThread(call, message.thread_id);
  return message;
}

export type AttachmentRow = {
  id: string;
  message_id: string;
  part: string;
  filename: string;
  mime_type: string;
  size: number;
  content_id: string;
  is_inline: number;
  hash: string | null;
  saved_node_id: number | null;
};

export function findReadableAttachment(call: Call, id: string) {
  const attachment = call.db.one<AttachmentRow>('SELECT * FROM email_attachments WHERE id = :id', { id });
  if (!attachment) throw notFound('This attachment');
  findReadableMessage(call, attachment.message_id);
  return attachment;
}
