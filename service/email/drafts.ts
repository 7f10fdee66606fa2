import { v7 as newId } from 'uuid';
import { addressParser } from 'postal-mime';
import {
  createEmailDraft,
  deleteDraftAttachment,
  deleteEmailDraft,
  getEmailDraft,
  listEmailDrafts,
  mailAttachmentLimits,
  updateEmailDraft,
  uploadDraftAttachment,
  type EmailDraft,
  type ListedEmailDraft
} from '#contract/email-drafts.ts';
import type { Body } from '#contract/endpoint.ts';
import type { MailPerson } from '#contract/email.ts';
import type { Caller, CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { companyOf, handle, handleSlowly } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { findNode, visitOf } from '../drive/nodes.ts';
import { findOwnInbox, findReadableMessage, listOwnInboxes, type AttachmentRow } from './access.ts';
import { fetchAttachments, originalOf } from './attachment-handlers.ts';
import { previewOf } from './draft-tables.ts';
import { textOf } from './parse-mail.ts';

export type DraftRow = {
  id: string;
  inbox_id: string;
  recipients: string;
  copies: string;
  hidden_copies: string;
  subject: string;
  preview: string;
  template_id: string | null;
  signature_id: string | null;
  drive_node_ids: string;
  reply_message_id: string | null;
  forward_message_id: string | null;
  send_state: EmailDraft['send_state'] | 'sent';
  send_error: string;
  letter: string | null;
  envelope: string | null;
  operation_id: string | null;
  was_begun: number;
  is_unfiled: number;
  answer: string | null;
  created_at: string;
  updated_at: string;
  version: number;
};

export type DraftFile = { id: string; hash: string; filename: string; size: number; content_type: string };

companyOf(
  'emailDraftId',
  (db, id) =>
    db.one<{ company_id: string }>(
      `SELECT company_id FROM email_inboxes JOIN email_drafts ON inbox_id = email_inboxes.id
       WHERE email_drafts.id = :id`,
      { id }
    )?.company_id
);

export type Call = { db: Database; caller: Caller; company: CompanyAccess; now: string };

/** Drafts that were sent are kept for whoever has lost the answer; to everybody else they are gone. */
export function findDraft(call: Call, id: string, { sentBy }: { sentBy?: string } = {}) {
  const draft = call.db.one<DraftRow>('SELECT * FROM email_drafts WHERE id = :id', { id });
  const isOwn = draft && listOwnInboxes(call).some((inbox) => inbox.id === draft.inbox_id);
  const isGone = draft?.send_state === 'sent' && draft.operation_id !== sentBy;
  if (!isOwn || isGone) throw notFound('This draft');
  return draft;
}

export const listDraftFiles = (db: Database, draftId: string) =>
  db.all<DraftFile>('SELECT * FROM email_draft_files WHERE draft_id = :draftId ORDER BY id', { draftId });

/** The files of the drive that the writer may still see, with the content that they have now. */
export function listDriveFiles(call: Call, draft: DraftRow) {
  const visit = visitOf(call);
  return (JSON.parse(draft.drive_node_ids) as string[]).flatMap((id) => {
    try {
      const { row, isTrashed } = findNode(visit, id);
      return row.is_file && !isTrashed ? [row] : [];
    } catch (error) {
      if (error instanceof Refusal) return [];
      throw error;
    }
  });
}

export const readDraftBody = (db: Database, { id }: DraftRow) =>
  db.one<{ html: string }>('SELECT html FROM email_draft_bodies WHERE draft_id = :id', { id })!.html;

export function showDraft(call: Call, row: DraftRow): EmailDraft {
  const html = readDraftBody(call.db, row);
  return { ...showRow(call, row), body_html: html, body_text: textOf(html).trim() };
}

function showRow(call: Call, row: DraftRow): ListedEmailDraft {
  const people = (text: string) => JSON.parse(text) as MailPerson[];
  return {
    id: row.id,
    inbox_id: row.inbox_id,
    to: people(row.recipients),
    cc: people(row.copies),
    bcc: people(row.hidden_copies),
    subject: row.subject,
    body_text: row.preview,
    template_id: row.template_id,
    signature_id: row.signature_id,
    drive_node_ids: JSON.parse(row.drive_node_ids) as string[],
    drive_nodes: listDriveFiles(call, row).map(({ id, name, size, mime_type: type }) => ({
      id: String(id),
      name,
      size,
      mime_type: type
    })),
    attachments: listDraftFiles(call.db, row.id).map(({ id, filename, size, content_type: type }) => ({
      attachment_id: id,
      filename,
      size,
      content_type: type
    })),
    reply_message_id: row.reply_message_id,
    forward_message_id: row.forward_message_id,
    send_state: row.send_state === 'sent' ? 'sending' : row.send_state,
    send_error: row.send_error,
    created_at: row.created_at,
    updated_at: row.updated_at,
    version: row.version
  };
}

handle(listEmailDrafts, (call) => {
  const inboxes = call.query.inbox_id ? [findOwnInbox(call, call.query.inbox_id)] : listOwnInboxes(call);
  const rows = call.db.all<DraftRow>(
    `SELECT * FROM email_drafts WHERE inbox_id IN (SELECT value FROM json_each(:ids)) AND send_state <> 'sent'
     ORDER BY updated_at DESC LIMIT 500`,
    { ids: JSON.stringify(inboxes.map(({ id }) => id)) }
  );
  return rows.map((row) => showRow(call, row));
});

handle(getEmailDraft, (call) => showDraft(call, findDraft(call, call.params.emailDraftId)));

type Form = Omit<Body<typeof createEmailDraft>, 'operation_id'>;

const personIn = (text: string): MailPerson[] =>
  addressParser(text, { flatten: true }).flatMap((person) =>
    'address' in person && person.address ? [{ email: person.address, name: person.name }] : []
  );

function columnsOf(call: Call, form: Form) {
  findOwnInbox(call, form.inbox_id);
  const people = (list: string[]) => JSON.stringify(list.flatMap(personIn));
  const own = (table: string, id: string | null) => {
    const isOwn =
      id &&
      call.db.one(`SELECT 1 FROM ${table} WHERE id = :id AND company_id = :companyId`, {
        id,
        companyId: call.company.id
      });
    return isOwn ? id : null;
  };
  return {
    inbox_id: form.inbox_id,
    recipients: people(form.to),
    copies: people(form.cc),
    hidden_copies: people(form.bcc),
    subject: form.subject,
    preview: previewOf(form.body_html),
    template_id: own('email_templates', form.template_id),
    signature_id: own('email_signatures', form.signature_id),
    drive_node_ids: JSON.stringify([...new Set(form.drive_node_ids)]),
    updated_at: call.now
  };
}

const keepBody = (db: Database, id: string, { body_html: html }: Form) =>
  db.run('INSERT OR REPLACE INTO email_draft_bodies VALUES (:id, :html)', { id, html });

handleSlowly(createEmailDraft, async (call) => {
  const { db, service, body, now, storeFile, change } = call;
  const { reply_message_id: replyId, forward_message_id: forwardId, attach_original: withOriginal } = body;
  if (replyId) findReadableMessage(call, replyId);
  const files = forwardId ? listForwarded(call, forwardId, { withOriginal }) : [];
  const stored = await fetchAttachments(service, files, storeFile);
  return change(() => {
    const id = newId();
    db.insert('email_drafts', {
      id,
      ...columnsOf(call, body),
      reply_message_id: replyId,
      forward_message_id: forwardId,
      created_at: now
    });
    keepBody(db, id, body);
    for (const file of stored) addFetched(db, id, file);
    return showDraft(call, findDraft(call, id));
  });
});

function listForwarded(call: Call, messageId: string, { withOriginal = false }) {
  const message = findReadableMessage(call, messageId);
  const files = call.db.all<AttachmentRow>(
    // Its own text comes along without them.
    'SELECT * FROM email_attachments WHERE message_id = :id ORDER BY is_inline, place',
    { id: message.id }
  );
  if (withOriginal) files.push(originalOf(message));
  refuseTooMuch(files);
  return files;
}

function refuseTooMuch(files: { size: number }[], { mostFiles = Infinity } = {}) {
  const size = files.reduce((sum, file) => sum + file.size, 0);
  if (size > mailAttachmentLimits.bytes || files.length > mostFiles)
    throw new Refusal(413, 'ATTACHMENT_LIMIT', 'These files are more than a message may carry');
}

const addFetched = (
  db: Database,
  draftId: string,
  { hash, size, filename, mime_type: type }: Awaited<ReturnType<typeof fetchAttachments>>[number]
) => addFile(db, draftId, { hash, size, name: filename || type.replace('/', '.'), type });

function addFile(
  db: Database,
  draftId: string,
  { hash, size, name, type }: { hash: string; size: number; name: string; type: string }
) {
  db.insert('email_draft_files', {
    id: newId(),
    draft_id: draftId,
    hash,
    filename: name,
    size,
    content_type: type
  });
}

/** Only the version that the writer sees is changed, and none that is on its way or may have arrived. */
export function requireVersion(call: Call, draft: DraftRow, version: number) {
  if (draft.send_state === 'sending' || draft.send_state === 'unknown')
    throw new Refusal(409, 'DRAFT_LOCKED', 'This message may have been sent', {
      details: { draft: showDraft(call, draft) }
    });
  if (draft.version !== version)
    throw new Refusal(409, 'DRAFT_CHANGED', 'This draft was changed in another window', {
      details: { draft: showDraft(call, draft) }
    });
}

handleSlowly(updateEmailDraft, async (call) => {
  const { db, service, params, body, storeFile, change } = call;
  const draft = findDraft(call, params.emailDraftId);
  requireVersion(call, draft, body.version);
  const [original] = await fetchAttachments(
    service,
    body.attach_original ? [findOriginal(call, draft)] : [],
    storeFile
  );
  return change(() => {
    requireVersion(call, findDraft(call, draft.id), body.version);
    db.updateVersion('email_drafts', draft.id, body.version, columnsOf(call, body));
    keepBody(db, draft.id, body);
    if (original) addFetched(db, draft.id, original);
    return showDraft(call, findDraft(call, draft.id));
  });
});

function findOriginal(call: Call, draft: DraftRow) {
  if (!draft.forward_message_id) throw new Refusal(410, 'MESSAGE_GONE', 'The forwarded message was deleted');
  const original = originalOf(findReadableMessage(call, draft.forward_message_id));
  refuseTooMuch([...listDraftFiles(call.db, draft.id), ...listDriveFiles(call, draft), original]);
  return original;
}

handle(deleteEmailDraft, (call) => {
  const { db, params, query } = call;
  const draft = findDraft(call, params.emailDraftId);
  if (draft.send_state === 'sending') requireVersion(call, draft, draft.version);
  if (draft.send_state !== 'unknown' && query.version !== undefined)
    requireVersion(call, draft, query.version);
  for (const { hash } of listDraftFiles(db, draft.id)) emit(db, 'file.dropped', { hash });
  if (draft.letter) emit(db, 'file.dropped', { hash: draft.letter });
  db.run('DELETE FROM email_drafts WHERE id = :id', { id: draft.id });
});

handle(uploadDraftAttachment, (call) => {
  const { db, params, body, uploads, now } = call;
  const draft = findDraft(call, params.emailDraftId);
  requireVersion(call, draft, body.version);
  const [upload] = uploads;
  if (!upload) throw new Refusal(400, 'FILE_REQUIRED', 'Attachment is required');
  refuseTooMuch([...listDraftFiles(db, draft.id), ...listDriveFiles(call, draft), upload], {
    mostFiles: mailAttachmentLimits.count
  });
  addFile(db, draft.id, upload);
  db.updateVersion('email_drafts', draft.id, body.version, { updated_at: now });
  return showDraft(call, findDraft(call, draft.id));
});

handle(deleteDraftAttachment, (call) => {
  const { db, params, query, now } = call;
  const draft = findDraft(call, params.emailDraftId);
  requireVersion(call, draft, query.version);
  const file = listDraftFiles(db, draft.id).find(({ id }) => id === params.draftAttachmentId);
  if (file) {
    db.run('DELETE FROM email_draft_files WHERE id = :id', { id: file.id });
    emit(db, 'file.dropped', { hash: file.hash });
  }
  db.updateVersion('email_drafts', draft.id, query.version, { updated_at: now });
  return showDraft(call, findDraft(call, draft.id));
});
