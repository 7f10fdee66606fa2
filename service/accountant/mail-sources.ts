import { v7 as newId } from 'uuid';
import {
  listDeliverySources,
  saveDeliverySource,
  searchSourceMessages,
  switchDeliverySource,
  type AccountantDeliverySource,
  type SourceMailMessage
} from '#contract/accountant-delivery.ts';
import { foldText } from '#domain/search-text.ts';
import { inNameOf, type Caller, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { defineJob, startJob } from '../core/jobs.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { visitOf } from '../drive/nodes.ts';
import { findOwnInbox, type AttachmentRow, type MessageRow } from '../email/access.ts';
import { fetchAttachment, noteSaved } from '../email/attachment-handlers.ts';
import { findMessages } from '../email/messages.ts';
import { fileForAccountant } from './filing.ts';
import { queueDocument, replan } from './queue.ts';
import { findRule } from './store.ts';

type Pattern = AccountantDeliverySource['attachment_patterns'][number];
type SourceRow = {
  id: string;
  rule_id: string;
  inbox_id: string;
  example_message_id: string;
  name: string;
  sender: string;
  subject_contains: string;
  attachment_patterns: string;
  is_active: number;
};
type Call = { db: Database; caller: Caller; company: CompanyAccess; now: string };

const patternsOf = (source: SourceRow) => JSON.parse(source.attachment_patterns) as Pattern[];

const listFiles = (db: Database, messageId: string) =>
  db.all<AttachmentRow>(
    'SELECT * FROM email_attachments WHERE message_id = :messageId AND is_inline = 0 ORDER BY place',
    { messageId }
  );

const fits = (patterns: Pattern[], filename: string) =>
  patterns.some(
    ({ filename_contains: part, extension }) =>
      foldText(filename).includes(foldText(part)) &&
      filename.toLowerCase().endsWith(`.${extension.toLowerCase().replace(/^\./, '')}`)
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

const show = (db: Database, row: SourceRow): AccountantDeliverySource => ({
  id: row.id,
  name: row.name,
  inbox_id: row.inbox_id,
  example_message_id: row.example_message_id,
  sender: row.sender,
  subject_contains: row.subject_contains,
  attachment_patterns: patternsOf(row),
  delivery_rule_id: row.rule_id,
  require_review: (JSON.parse(findRule(db, row.rule_id)!.destination) as { require_review: boolean })
    .require_review,
  is_active: Boolean(row.is_active)
});

handle(listDeliverySources, ({ db, company }) => ({
  data: {
    sources: db
      .all<SourceRow>(`${sourcesSql} WHERE company_id = :id`, { id: company.id })
      .map((row) => show(db, row))
  }
}));

function findSource({ db, company }: Call, id: string) {
  const row = db.one<SourceRow>(`${sourcesSql} WHERE delivery_sources.id = :id AND company_id = :companyId`, {
    id,
    companyId: company.id
  });
  if (!row) throw notFound('This source');
  return row;
}

handle(saveDeliverySource, (call) => {
  const { db, company, body } = call;
  const rule = findRule(db, body.delivery_rule_id);
  if (rule?.company_id !== company.id || rule.source_kind !== 'email') throw notFound('This rule');
  // His own mail only, whoever may change the company's settings.
  findOwnInbox(call, body.inbox_id);
  const known = db.one<SourceRow>('SELECT * FROM delivery_sources WHERE rule_id = :id', { id: rule.id });
  if (known?.is_active) throw new Refusal(409, 'SOURCE_ACTIVE', 'Pause the source before you change it');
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
  const source = findSource(call, id);

  const messages = db.all<MessageRow>(
    `SELECT * FROM email_messages WHERE inbox_id = :inboxId AND is_sent = 0
       AND (from_email = :sender COLLATE NOCASE OR id = :example) ORDER BY number DESC LIMIT 50`,
    { inboxId: body.inbox_id, sender: source.sender, example: body.example_message_id }
  );
  const entries = messages.flatMap((message) => {
    const reason = reasonAgainst(source, message);
    return listFiles(db, message.id).map(({ filename }) => {
      const matches = !reason && fits(patternsOf(source), filename);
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

handle(switchDeliverySource, (call) => {
  const { db, params, body, now } = call;
  const source = findSource(call, params.deliverySourceId);
  if (body.is_active) findOwnInbox(call, source.inbox_id);
  db.update('delivery_sources', source.id, { is_active: body.is_active });
  db.run('UPDATE delivery_rules SET is_enabled = :on, version = version + 1 WHERE id = :id', {
    on: body.is_active,
    id: source.rule_id
  });
  replan(db, source.rule_id, now);
  return { data: show(db, findSource(call, source.id)) };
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

const job = 'ACCOUNTANT_MAIL';

during('email.arrived', (db, { inboxId, messageId }) => {
  const isWatched = db.one('SELECT 1 FROM delivery_sources WHERE inbox_id = :inboxId AND is_active = 1', {
    inboxId
  });
  if (isWatched) startJob(db, job, {}, { messageId }, { key: messageId, line: inboxId });
});

defineJob<{ messageId: string }>(
  job,
  async ({ service }, { messageId }) => {
    const { db } = service;
    const message = db.one<MessageRow>('SELECT * FROM email_messages WHERE id = :messageId', { messageId });
    if (!message) return;
    const sources = db.all<SourceRow>(
      'SELECT * FROM delivery_sources WHERE inbox_id = :id AND is_active = 1',
      {
        id: message.inbox_id
      }
    );
    await service.files.storeDuring(async (store) => {
      for (const source of sources) {
        if (reasonAgainst(source, message)) continue;
        const rule = findRule(db, source.rule_id)!;
        const caller = rule.created_by ? inNameOf(db, rule.created_by) : undefined;
        if (!rule.is_enabled || !caller) continue;
        for (const file of listFiles(db, messageId)) {
          if (!fits(patternsOf(source), file.filename)) continue;
          const content = await fetchAttachment(service, file, store);
          db.transaction(() => {
            // Begun again after a crash: it is filed and queued already.
            const known = db.one(
              'SELECT 1 FROM email_attachments WHERE id = :id AND saved_node_id IS NOT NULL',
              {
                id: file.id
              }
            );
            if (known) return;
            const visit = visitOf({ db, caller, now: new Date().toISOString() });
            const { filename: name, mime_type: type } = file;
            const nodeId = fileForAccountant(visit, rule.company_id, { name, type, ...content });
            noteSaved(db, file.id, nodeId, { isAutomatic: true });
            queueDocument(db, rule, { type: 'drive_file', id: String(nodeId), name });
          });
        }
      }
    });
  },
  { atOnce: 8, retryAfter: [60, 600], title: 'notifications.jobs.accountantDelivery' }
);
