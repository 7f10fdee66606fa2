import { v7 as newId } from 'uuid';
import {
  listDeliverySources,
  saveDeliverySource,
  searchSourceMessages,
  type AccountantDeliverySource,
  type SourceMailMessage
} from '#contract/accountant-delivery.ts';
import { drivePermission } from '#contract/drive.ts';
import { fitsPattern, type AttachmentPattern } from '#domain/attachment-pattern.ts';
import { foldText } from '#domain/search-text.ts';
import { holdsAny, type Caller, type CompanyAccess, type Maker } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { again, defineJob, growingPauses } from '../core/jobs.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { visitOf, type Visit } from '../drive/nodes.ts';
import { findOwnInbox, listOwnInboxes, type AttachmentRow, type MessageRow } from '../email/access.ts';
import { fetchAttachment, noteSaved } from '../email/attachment-handlers.ts';
import { findMessages } from '../email/messages.ts';
import { startMessageJob } from '../email/sync-job.ts';
import { fileForAccountant } from './filing.ts';
import { findMaker, pauseRule } from './pausing.ts';
import { queueDocument } from './queue.ts';
import { destinationOf, findRule } from './store.ts';

type SourceRow = {
  id: string;
  rule_id: string;
  inbox_id: string;
  example_message_id: string;
  name: string;
  sender: string;
  subject_contains: string;
  attachment_patterns: string;
};
const listFiles = (db: Database, messageId: string) =>
  db.all<AttachmentRow>(
    'SELECT * FROM email_attachments WHERE message_id = :messageId AND is_inline = 0 ORDER BY place',
    { messageId }
  );

const takes = (source: SourceRow, filename: string) =>
  (JSON.parse(source.attachment_patterns) as AttachmentPattern[]).some((pattern) =>
    fitsPattern(filename, pattern)
  );

/** Why a message isn't taken; nothing where it is. Anybody can write a known address into a forged one. */
function reasonAgainst(source: SourceRow, message: MessageRow) {
  if (message.from_email.toLowerCase() !== source.sender.toLowerCase()) return 'sender' as const;
  if (message.is_forged) return 'forged' as const;
  return foldText(message.subject).includes(foldText(source.subject_contains))
    ? undefined
    : ('subject' as const);
}

const sourcesSql = `
  SELECT delivery_sources.* FROM delivery_sources JOIN delivery_rules ON delivery_rules.id = rule_id`;

function show(db: Database, row: SourceRow): AccountantDeliverySource {
  const rule = findRule(db, row.rule_id)!;
  return {
    id: row.id,
    name: row.name,
    inbox_id: row.inbox_id,
    example_message_id: row.example_message_id,
    sender: row.sender,
    subject_contains: row.subject_contains,
    attachment_patterns: JSON.parse(row.attachment_patterns) as AttachmentPattern[],
    delivery_rule_id: rule.id,
    require_review: destinationOf(rule).require_review,
    is_active: Boolean(rule.is_enabled)
  };
}

handle(listDeliverySources, ({ db, company }) => ({
  data: {
    sources: db
      .all<SourceRow>(`${sourcesSql} WHERE company_id = :id`, { id: company.id })
      .map((row) => show(db, row))
  }
}));

export const sourceOf = (db: Database, ruleId: string) =>
  db.one<SourceRow>('SELECT * FROM delivery_sources WHERE rule_id = :ruleId', { ruleId });

/** Whether a rule reads an inbox of the caller: his own mail only, whoever may change the company's settings. */
export function takesMailOf(call: { db: Database; caller: Caller; company: CompanyAccess }, ruleId: string) {
  const source = sourceOf(call.db, ruleId);
  return listOwnInboxes(call).some(({ id }) => id === source?.inbox_id);
}

handle(saveDeliverySource, (call) => {
  const { db, company, body } = call;
  const rule = findRule(db, body.delivery_rule_id);
  if (rule?.company_id !== company.id || rule.source_kind !== 'email') throw notFound('This rule');
  findOwnInbox(call, body.inbox_id);
  if (rule.is_enabled) throw new Refusal(409, 'SOURCE_ACTIVE', 'Pause the rule before you change its source');
  const known = sourceOf(db, rule.id);
  const columns = {
    inbox_id: body.inbox_id,
    example_message_id: body.example_message_id,
    name: body.name,
    sender: body.sender.trim(),
    subject_contains: body.subject_contains.trim(),
    attachment_patterns: JSON.stringify(body.attachment_patterns)
  };
  const id = known?.id ?? newId();
  if (known) db.update('delivery_sources', id, columns);
  else db.insert('delivery_sources', { id, rule_id: rule.id, ...columns });
  const source = sourceOf(db, rule.id)!;

  const messages = db.all<MessageRow>(
    `SELECT * FROM email_messages WHERE inbox_id = :inboxId AND is_sent = 0
       AND (from_email = :sender COLLATE NOCASE OR id = :example) ORDER BY number DESC LIMIT 50`,
    { inboxId: body.inbox_id, sender: source.sender, example: body.example_message_id }
  );
  const entries = messages.flatMap((message) => {
    const reason = reasonAgainst(source, message);
    return listFiles(db, message.id).map(({ filename }) => {
      const matches = !reason && takes(source, filename);
      return {
        message_id: message.id,
        subject: message.subject,
        filename,
        matches,
        reason: matches ? ('' as const) : (reason ?? ('attachment' as const))
      };
    });
  });
  const ofExample = entries.filter(
    ({ message_id: one, matches }) => one === body.example_message_id && matches
  );
  return {
    data: {
      source_id: id,
      example_matches: ofExample.length > 0,
      attachment_count: ofExample.length,
      entries: entries.slice(0, 30)
    }
  };
});

const pageLength = 20;

handle(searchSourceMessages, (call) => {
  const { db, query } = call;
  const { page = 1, search = '', example_id: exampleId } = query;
  const inbox = findOwnInbox(call, query.inbox_id);
  const numbers = search.trim()
    ? JSON.stringify(findMessages(db, [inbox.id], search, { limit: 2000 }).map(({ number }) => number))
    : null;
  const rows = db.all<MessageRow>(
    `SELECT * FROM email_messages WHERE inbox_id = :id AND is_sent = 0
       AND (:numbers IS NULL OR number IN (SELECT value FROM json_each(:numbers)))
       AND (NOT :filesOnly OR EXISTS (SELECT 1 FROM email_attachments WHERE message_id = email_messages.id AND is_inline = 0))
     ORDER BY number DESC LIMIT :limit OFFSET :skipped`,
    {
      id: inbox.id,
      numbers,
      filesOnly: query.attachments_only ?? false,
      limit: pageLength + 1,
      skipped: (page - 1) * pageLength
    }
  );
  const toMessage = (row: MessageRow): SourceMailMessage => ({
    id: row.id,
    from: row.from_name ? `${row.from_name} <${row.from_email}>` : row.from_email,
    subject: row.subject,
    date: row.sent_at,
    attachments: listFiles(db, row.id).map(({ id, filename }) => ({ attachment_id: id, filename }))
  });
  const example = db.one<MessageRow>(
    'SELECT * FROM email_messages WHERE id = :exampleId AND inbox_id = :id',
    {
      exampleId,
      id: inbox.id
    }
  );
  return {
    data: {
      messages: rows.slice(0, pageLength).map(toMessage),
      has_more: rows.length > pageLength,
      selected_message: example ? toMessage(example) : null
    }
  };
});

// ---- New mail

/** Where another rule, or this one before a crash, has filed an attachment already. */
function findSaved({ db, viewer }: Visit, attachmentId: string) {
  const { id } = db.one<{ id: number | null }>(
    'SELECT saved_node_id AS id FROM email_attachments WHERE id = :attachmentId',
    { attachmentId }
  )!;
  const rights = id === null ? undefined : viewer.rightsOn(id);
  return rights && !rights.isTrashed && rights.mask & drivePermission.read ? id : undefined;
}

const job = 'ACCOUNTANT_MAIL';

/** Mail for a rule that the service has paused waits until somebody switches that on, off, or deletes it. */
const listGathering = (db: Database, inboxId: string) =>
  db.all<SourceRow>(`${sourcesSql} WHERE inbox_id = :inboxId AND (is_enabled = 1 OR paused_reason <> '')`, {
    inboxId
  });
const inAnHour = () => new Date(Date.now() + 3_600_000).toISOString();

during('email.arrived', (db, message) => {
  if (listGathering(db, message.inboxId).length > 0) startMessageJob(db, job, message);
});

defineJob<{ messageId: string }>(
  job,
  async ({ service }, { messageId }) => {
    const { db } = service;
    const message = db.one<MessageRow>('SELECT * FROM email_messages WHERE id = :messageId', { messageId });
    if (!message) return;
    const now = new Date().toISOString();
    let waits = false;
    await service.files.storeDuring(async (store) => {
      for (const source of listGathering(db, message.inbox_id)) {
        const files = listFiles(db, messageId).filter(({ filename }) => takes(source, filename));
        if (files.length === 0 || reasonAgainst(source, message)) continue;
        const rule = findRule(db, source.rule_id)!;
        // An administrator may have given the inbox to somebody else.
        const mayDo = (one: Maker) =>
          holdsAny(one.company.permissions, ['settings-access']) && takesMailOf({ db, ...one }, rule.id);
        const maker = rule.is_enabled ? findMaker(db, rule, now, mayDo) : undefined;
        if (!maker || maker === 'rests') {
          waits = true;
          continue;
        }
        try {
          for (const file of files) {
            const content = await fetchAttachment(service, file, store);
            db.transaction(() => {
              const visit = visitOf({ db, caller: maker.caller, now });
              const { filename: name, mime_type: type } = file;
              let nodeId = findSaved(visit, file.id);
              if (!nodeId) {
                nodeId = fileForAccountant(visit, rule.company_id, { name, type, ...content });
                noteSaved(db, file.id, nodeId, { isAutomatic: true });
              }
              queueDocument(db, rule, { type: 'drive_file', id: String(nodeId), name });
            });
          }
        } catch (error) {
          // Its maker may file nothing in the drive any more, or not even see it.
          if (!(error instanceof Refusal && [403, 404].includes(error.status))) throw error;
          db.transaction(() => pauseRule(db, rule, 'RIGHTS_LOST'));
          waits = true;
        }
      }
    });
    return waits ? again(inAnHour()) : undefined;
  },
  { atOnce: 8, retryAfter: growingPauses, title: 'notifications.jobs.accountantDelivery' }
);
