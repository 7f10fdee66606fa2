import { v7 as newId } from 'uuid';
import type { DocumentKind } from '#contract/drive-search.ts';
import {
  approveSmartInboxItems,
  createSmartInboxRule,
  deleteSmartInboxRule,
  listSmartInboxItems,
  listSmartInboxRules,
  rejectSmartInboxItems,
  smartInboxStatuses,
  updateSmartInboxRule,
  type SmartInboxItem,
  type SmartInboxRule,
  type SmartInboxStatus
} from '#contract/email-rules.ts';
import { foldText } from '#domain/search-text.ts';
import { actAs, holdsAny, userIdOf } from '../../core/access.ts';
import type { Database } from '../../core/database.ts';
import { during, emit } from '../../core/events.ts';
import { companyOf, handle, handleSlowly } from '../../core/handle.ts';
import { afterRest, defineJob, growingPauses } from '../../core/jobs.ts';
import { notFound, Refusal } from '../../core/refusal.ts';
import { findTarget, visitOf, type Visit } from '../../drive/nodes.ts';
import { listOwnInboxes, type AttachmentRow, type MessageRow } from '../access.ts';
import { fetchAttachment, fileAttachment } from '../attachment-handlers.ts';
import type { Call } from '../drafts.ts';
import { findInbox, startMessageJob } from '../sync-job.ts';
import { pathTo } from '../thread-handlers.ts';
import { listFiles, readAttachment } from './facts.ts';
import './tables.ts';

companyOf(
  'smartInboxRuleId',
  (db, id) =>
    db.one<{ company_id: string }>('SELECT company_id FROM smart_inbox_rules WHERE id = :id', { id })
      ?.company_id
);

type ItemRow = {
  id: string;
  inbox_id: string;
  attachment_id: string;
  status: SmartInboxStatus;
  doc_type: DocumentKind;
  vendor: string;
  sender: string;
  confidence: number;
  suggested_folder_id: string | null;
  node_id: number | null;
  received_at: string;
};
type FilingRule = Omit<SmartInboxRule, 'auto_file' | 'is_active' | 'target_folder_path'> & {
  user_id: string;
  auto_file: number;
  is_active: number;
};

declare module '../../core/events.ts' {
  interface EventMap {
    /** The documents that a message has brought are known; those that no rule has filed wait. */
    'email.documents-recognised': { messageId: string };
  }
}

// ---- Recognising

const job = 'SMART_INBOX';

during('email.arrived', (db, message) => {
  if (listFiles(db, message.messageId).length > 0) startMessageJob(db, job, message);
});

// What was saved from the message itself, or by another rule, waits for nobody.
during('email.attachment-saved', (db, { attachmentId, nodeId, isAutomatic }) =>
  db.run(
    `UPDATE smart_inbox_items SET status = :status, node_id = :nodeId
     WHERE attachment_id = :attachmentId AND status = 'pending'`,
    { attachmentId, nodeId, status: isAutomatic ? 'auto_filed' : 'approved' }
  )
);

/** Kinds of files that can be a business document. */
const canBeDocument = ({ filename, mime_type: type }: AttachmentRow) =>
  /\.(pdf|docx?|xlsx?|odt|ods|rtf|xml|jpe?g|png|tiff?)$/i.test(filename) || type === 'application/pdf';

defineJob<{ messageId: string }>(
  job,
  async ({ service }, { messageId }) => {
    const { db } = service;
    const message = db.one<MessageRow>('SELECT * FROM email_messages WHERE id = :messageId', { messageId });
    const inbox = message && findInbox(db, message.inbox_id);
    if (!message || !inbox?.user_id) return;
    const ownerNow = () =>
      actAs(db, { company_id: inbox.company_id, created_by: inbox.user_id }, new Date().toISOString());
    if (ownerNow() === 'rests') return afterRest();
    await service.files.storeDuring(async (store) => {
      for (const file of listFiles(db, messageId).filter(canBeDocument)) {
        if (db.one('SELECT 1 FROM smart_inbox_items WHERE attachment_id = :id', { id: file.id })) continue;
        const { hash, size, facts } = await readAttachment(service, file, store);
        const kind = facts?.doc_type ?? 'other';
        // Pictures in signatures, price lists, letters: whoever wants them saves them himself.
        if (kind === 'other') continue;
        const item = {
          id: newId(),
          inbox_id: inbox.id,
          attachment_id: file.id,
          status: 'pending' as const,
          doc_type: kind,
          vendor: facts?.vendor ?? '',
          sender: message.from_email,
          // A number and a sum are found in the real thing only.
          confidence: [facts?.number, facts?.amount, facts?.doc_date].filter(Boolean).length / 4 + 0.25,
          received_at: message.sent_at
        };
        db.transaction(() => {
          const rule = findFilingRule(db, inbox, { ...item, name: file.filename, message });
          db.insert('smart_inbox_items', {
            ...item,
            suggested_folder_id: rule?.target_folder_id ?? suggestFolder(db, inbox.id, item)
          });
          const saved = db.one<{ nodeId: number }>(
            'SELECT saved_node_id AS nodeId FROM email_attachments WHERE id = :id AND saved_node_id IS NOT NULL',
            { id: file.id }
          );
          if (saved) db.update('smart_inbox_items', item.id, { status: 'auto_filed', node_id: saved.nodeId });
          if (!rule) return;
          db.run('UPDATE smart_inbox_rules SET match_count = match_count + 1 WHERE id = :id', {
            id: rule.id
          });
          const owner = ownerNow();
          if (!owner || owner === 'rests' || !holdsAny(owner.company.permissions, ['email-access'])) return;
          if (saved || !rule.auto_file || !rule.target_folder_id || message.is_forged) return;
          const visit = visitOf({ db, caller: owner.caller, now: new Date().toISOString() });
          try {
            const { node_id: nodeId } = fileAttachment(visit, file, { hash, size }, rule.target_folder_id);
            db.update('smart_inbox_items', item.id, { status: 'auto_filed', node_id: Number(nodeId) });
          } catch (error) {
            // The folder is gone or closed: the document waits for a person.
            if (!(error instanceof Refusal)) throw error;
          }
        });
      }
    });
    db.transaction(() => emit(db, 'email.documents-recognised', { messageId }));
  },
  // They mostly wait for servers, and read in threads.
  { atOnce: 50, retryAfter: growingPauses, title: 'notifications.jobs.smartInbox' }
);

type Recognised = Pick<ItemRow, 'doc_type' | 'vendor' | 'sender'> & { name: string; message: MessageRow };

function findFilingRule(
  db: Database,
  { company_id: companyId, user_id: userId }: { company_id: string; user_id: string | null },
  item: Recognised
) {
  const { message } = item;
  const texts: Record<SmartInboxRule['match_type'], string> = {
    vendor: `${item.vendor} ${message.from_name}`,
    sender: `${message.from_name} ${message.from_email}`,
    subject: message.subject,
    file_name: item.name,
    document_type: item.doc_type
  };
  return db
    .all<FilingRule>(
      `SELECT * FROM smart_inbox_rules WHERE company_id = :companyId AND user_id = :userId AND is_active = 1
       ORDER BY priority, id`,
      { companyId, userId }
    )
    .find(({ match_type: type, match_value: value }) => foldText(texts[type]).includes(foldText(value)));
}

/** Where such documents went before: of the same sender first, else of the same kind. */
function suggestFolder(
  db: Database,
  inboxId: string,
  { doc_type: kind, sender }: Pick<ItemRow, 'doc_type' | 'sender'>
) {
  const before = (condition: string) =>
    db.one<{ folder: number }>(
      `SELECT parent_id AS folder FROM smart_inbox_items JOIN drive_nodes ON drive_nodes.id = node_id
       WHERE inbox_id = :inboxId AND doc_type = :kind AND deleted_at IS NULL ${condition}
       ORDER BY received_at DESC LIMIT 1`,
      { inboxId, kind, sender }
    )?.folder;
  const folder = before('AND sender = :sender') ?? before('AND :sender IS NOT NULL');
  return folder ? String(folder) : null;
}

// ---- The list

const itemSql = `
  SELECT smart_inbox_items.*, filename, mime_type, email_attachments.size, message_id, thread_id, from_name, from_email
  FROM smart_inbox_items JOIN email_attachments ON email_attachments.id = attachment_id
  JOIN email_messages ON email_messages.id = message_id
  WHERE smart_inbox_items.inbox_id IN (SELECT value FROM json_each(:ids))`;
type ShownRow = ItemRow & {
  filename: string;
  mime_type: string;
  size: number;
  thread_id: string;
  from_name: string;
  from_email: string;
};

/** Where the caller may still file something; nothing for a folder that is gone or closed to him. */
function openPath(visit: Visit, folderId: string | null) {
  if (!folderId) return '';
  try {
    findTarget(visit, folderId);
    return pathTo(visit, folderId);
  } catch (error) {
    if (error instanceof Refusal) return '';
    throw error;
  }
}

const ownIds = (call: Call) => JSON.stringify(listOwnInboxes(call).map(({ id }) => id));

function show(visit: Visit, row: ShownRow): SmartInboxItem {
  const isThere = row.node_id !== null && visit.viewer.rightsOn(row.node_id) !== undefined;
  const filed = isThere
    ? visit.db.one<{ parent_id: number }>('SELECT parent_id FROM drive_nodes WHERE id = :id', {
        id: row.node_id
      })
    : undefined;
  const suggested = openPath(visit, row.suggested_folder_id);
  return {
    id: row.id,
    status: row.status,
    name: row.filename,
    mime_type: row.mime_type,
    size: row.size,
    sender_name: row.from_name,
    sender_email: row.from_email,
    thread_id: row.thread_id,
    attachment_id: row.attachment_id,
    received_at: row.received_at,
    ai_doc_type: row.doc_type,
    confidence: row.confidence,
    suggested_folder_id: suggested ? row.suggested_folder_id : null,
    suggested_path: suggested,
    node_id: isThere ? String(row.node_id) : null,
    filed_path: filed ? pathTo(visit, String(filed.parent_id)) : ''
  };
}

handle(listSmartInboxItems, (call) => {
  const { db, query } = call;
  const { limit = 50, status, cursor = '' } = query;
  const [at = '', id = ''] = cursor.split(' ');
  const rows = db.all<ShownRow>(
    `${itemSql} ${status ? 'AND status = :status' : ''}
       AND (received_at, smart_inbox_items.id) < (:at, :id)
     ORDER BY received_at DESC, smart_inbox_items.id DESC LIMIT :limit`,
    { ids: ownIds(call), ...(status && { status }), at: at || '~', id, limit: limit + 1 }
  );
  const page = rows.slice(0, limit);
  const last = page.at(-1);
  const counts = db.all<{ status: SmartInboxStatus; count: number }>(
    `SELECT status, count(*) AS count FROM smart_inbox_items
     WHERE inbox_id IN (SELECT value FROM json_each(:ids)) GROUP BY status`,
    { ids: ownIds(call) }
  );
  const visit = visitOf(call);
  return {
    items: page.map((row) => show(visit, row)),
    next_cursor: rows.length > limit && last ? `${last.received_at} ${last.id}` : null,
    counts: Object.fromEntries(
      smartInboxStatuses.map((one) => [one, counts.find((count) => count.status === one)?.count ?? 0])
    ) as Record<SmartInboxStatus, number>
  };
});

function findItem(call: Call, id: string) {
  const row = call.db.one<ShownRow>(`${itemSql} AND smart_inbox_items.id = :id`, { ids: ownIds(call), id });
  if (!row) throw notFound('This document');
  return row;
}

const isFiled = ({ status, node_id: nodeId }: ItemRow) => status === 'approved' && nodeId !== null;

handleSlowly(approveSmartInboxItems, async (call) => {
  const { db, service, body, storeFile, change } = call;
  const failed: { id: string; code: string }[] = [];
  const ready: {
    id: string;
    file: AttachmentRow;
    content: { hash: string; size: number };
    folder: string;
  }[] = [];
  for (const id of new Set(body.ids)) {
    try {
      const item = findItem(call, id);
      // Filed before the answer was lost.
      if (isFiled(item)) continue;
      const folder = body.folder_id ?? item.suggested_folder_id;
      if (!folder) throw new Refusal(422, 'FOLDER_REQUIRED', 'Choose a folder');
      findTarget(visitOf(call), folder);
      const file = db.one<AttachmentRow>('SELECT * FROM email_attachments WHERE id = :id', {
        id: item.attachment_id
      })!;
      ready.push({ id, file, content: await fetchAttachment(service, file, storeFile), folder });
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      failed.push({ id, code: error.code });
    }
  }
  return change(() => {
    const visit = visitOf(call);
    for (const { id, file, content, folder } of ready) {
      // Another window may have filed it while it was fetched.
      if (isFiled(findItem(call, id))) continue;
      const { node_id: nodeId } = fileAttachment(visit, file, content, folder);
      db.update('smart_inbox_items', id, {
        status: 'approved',
        node_id: Number(nodeId),
        suggested_folder_id: folder
      });
    }
    const missed = new Set(failed.map(({ id }) => id));
    return {
      items: [...new Set(body.ids)]
        .filter((id) => !missed.has(id))
        .map((id) => show(visit, findItem(call, id))),
      failed
    };
  });
});

handle(rejectSmartInboxItems, (call) => {
  const ids = [...new Set(call.body.ids)];
  for (const id of ids) {
    const item = findItem(call, id);
    if (item.status === 'pending') call.db.update('smart_inbox_items', id, { status: 'rejected' });
  }
  return { items: ids.map((id) => show(visitOf(call), findItem(call, id))), failed: [] };
});

// ---- Filing rules

function listFilingRules(call: Call): SmartInboxRule[] {
  const visit = visitOf(call);
  return call.db
    .all<FilingRule>(
      `SELECT * FROM smart_inbox_rules WHERE company_id = :companyId AND user_id = :userId ORDER BY priority, id`,
      { companyId: call.company.id, userId: userIdOf(call.caller) }
    )
    .map((row) => ({
      id: row.id,
      name: row.name,
      match_type: row.match_type,
      match_value: row.match_value,
      auto_file: Boolean(row.auto_file),
      priority: row.priority,
      is_active: Boolean(row.is_active),
      target_folder_id: row.target_folder_id,
      target_folder_path: openPath(visit, row.target_folder_id),
      match_count: row.match_count,
      version: row.version
    }));
}

function findFilingRuleById(call: Call, id: string) {
  const rule = listFilingRules(call).find((one) => one.id === id);
  if (!rule) throw notFound('This rule');
  return rule;
}

type FilingForm = Pick<
  SmartInboxRule,
  'name' | 'match_type' | 'match_value' | 'auto_file' | 'priority' | 'is_active' | 'target_folder_id'
>;

function columnsOf(call: Call, form: FilingForm) {
  const target = form.auto_file ? form.target_folder_id : null;
  if (form.auto_file && !target) throw new Refusal(422, 'FOLDER_REQUIRED', 'Choose a folder');
  if (target) findTarget(visitOf(call), target);
  return {
    name: form.name.trim(),
    match_type: form.match_type,
    match_value: form.match_value.trim(),
    auto_file: form.auto_file,
    priority: form.priority,
    is_active: form.is_active,
    target_folder_id: target
  };
}

handle(listSmartInboxRules, (call) => listFilingRules(call));

handle(createSmartInboxRule, (call) => {
  const id = newId();
  call.db.insert('smart_inbox_rules', {
    id,
    company_id: call.company.id,
    user_id: call.user.id,
    ...columnsOf(call, call.body)
  });
  return findFilingRuleById(call, id);
});

handle(updateSmartInboxRule, (call) => {
  const { id, version } = findFilingRuleById(call, call.params.smartInboxRuleId);
  call.db.updateVersion('smart_inbox_rules', id, call.body.version ?? version, columnsOf(call, call.body));
  return findFilingRuleById(call, id);
});

handle(deleteSmartInboxRule, (call) => {
  const { id } = findFilingRuleById(call, call.params.smartInboxRuleId);
  call.db.run('DELETE FROM smart_inbox_rules WHERE id = :id', { id });
});
