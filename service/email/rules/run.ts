import MailComposer from 'nodemailer/lib/mail-composer';
import type { EmailRuleAction } from '#contract/email-rules.ts';
import { actAs, holdsAny, type Maker } from '../../core/access.ts';
import { addDocument } from '../../archive/documents.ts';
import { requireOpenYear } from '../../archive/books/locks.ts';
import type { Database } from '../../core/database.ts';
import { dayOf } from '../../core/days.ts';
import { during } from '../../core/events.ts';
import type { StoreFile } from '../../core/files.ts';
import { afterRest, defineJob, growingPauses, startJob } from '../../core/jobs.ts';
import { Refusal } from '../../core/refusal.ts';
import type { Service } from '../../core/service.ts';
import { inThreads } from '../../core/workers.ts';
import { foldersSql, type DriveEvent } from '../../drive/events.ts';
import { visitOf } from '../../drive/nodes.ts';
import { notify } from '../../notifications/notify.ts';
import { isAdministrator, type AttachmentRow, type MessageRow } from '../access.ts';
import { fetchAttachment, fetchAttachments, fileAttachment, originalOf } from '../attachment-handlers.ts';
import { addThreadLabel } from '../label-handlers.ts';
import { ruleHeader } from '../parse-mail.ts';
import { sendFrom, type InboxRow } from '../providers.ts';
import { attachedType, tellUndelivered } from '../sending.ts';
import { findInbox, startMessageJob } from '../sync-job.ts';
import { factsOf, listFiles, readAttachment } from './facts.ts';
import type * as matching from './matching.ts';
import { actionsOf, conditionsOf, inboxesOf, pauseRule, type RuleRow } from './store.ts';

/** A pattern that takes longer holds nobody up. The wait for a thread counts, too, so a time-out is tried again. */
export const { holds, holdsFor } = inThreads<typeof matching>(new URL('./matching.ts', import.meta.url), {
  seconds: 10
});

const job = 'EMAIL_RULES';
type Direction = 'incoming' | 'outgoing';

for (const [event, direction] of [
  ['email.arrived', 'incoming'],
  ['email.sent', 'outgoing']
] as const) {
  during(event, (db, message) => {
    if (listRules(db, message.inboxId, direction).length > 0)
      startMessageJob(db, job, message, { direction });
  });
}

function listRules(db: Database, inboxId: string, direction: Direction) {
  const rules = db.all<RuleRow>(
    `SELECT email_rules.* FROM email_rules JOIN email_inboxes USING (company_id)
     WHERE email_inboxes.id = :inboxId AND (is_active = 1 OR paused_reason <> '') AND apply_to IN ('all', :direction)
     ORDER BY priority, email_rules.id`,
    { inboxId, direction }
  );
  return rules.filter((rule) => inboxesOf(rule).length === 0 || inboxesOf(rule).includes(inboxId));
}

type Work = Maker & {
  service: Service;
  db: Database;
  now: string;
  inbox: InboxRow;
  message: MessageRow;
  store: StoreFile;
};

/** For all rules that fit, or for one that was paused when the message came. */
type Input = { messageId: string; direction: Direction; ruleId?: string };

defineJob<Input>(
  job,
  async ({ service }, { messageId, direction, ruleId }) => {
    const { db } = service;
    const message = db.one<MessageRow>('SELECT * FROM email_messages WHERE id = :messageId', { messageId });
    const inbox = message && findInbox(db, message.inbox_id);
    if (!inbox) return;
    return service.files.storeDuring(async (store) => {
      const failures: unknown[] = [];
      for (const rule of listRules(db, inbox.id, direction)) {
        if (ruleId && rule.id !== ruleId) continue;
        const now = new Date().toISOString();
        const made = rule.is_active ? makerOf(db, rule, inbox, now) : undefined;
        if (made === 'rests') return afterRest();
        if (made) {
          const work = { service, db, now, ...made, inbox, message, store };
          // It is tried again with the whole job, and holds up none behind it.
          await runRule(rule, work).catch((error: unknown) => failures.push(error));
        } else if (rule.is_active) db.transaction(() => pauseRule(db, rule, 'RIGHTS_LOST'));
        keepIfPaused(db, rule, message);
      }
      // A refusal would end the job.
      if (failures.length > 0) throw failures.find((one) => !(one instanceof Refusal)) ?? failures[0];
    });
  },
  { atOnce: 50, retryAfter: growingPauses, title: 'notifications.jobs.emailRules' }
);

/** What comes while a rule is paused waits for whoever switches it on again. */
const keepIfPaused = (db: Database, { id: ruleId }: RuleRow, { id: messageId }: MessageRow) =>
  db.run(
    `INSERT OR IGNORE INTO email_rule_waiting
     SELECT id, :messageId FROM email_rules WHERE id = :ruleId AND is_active = 0 AND paused_reason <> ''`,
    { ruleId, messageId }
  );

/** A rule that was paused goes on with what has come meanwhile; whoever switches it off lets that be. */
export function settleWaiting(
  db: Database,
  { ruleId, companyId, isActive }: { ruleId: string; companyId: string; isActive: boolean }
) {
  const waiting = db.all<{ messageId: string; line: string; is_sent: number }>(
    `SELECT message_id AS messageId, inbox_id AS line, is_sent
     FROM email_rule_waiting JOIN email_messages ON email_messages.id = message_id
     WHERE rule_id = :ruleId ORDER BY sent_at`,
    { ruleId }
  );
  db.run('DELETE FROM email_rule_waiting WHERE rule_id = :ruleId', { ruleId });
  if (!isActive) return;
  for (const { messageId, line, is_sent: isSent } of waiting) {
    const input: Input = { messageId, direction: isSent ? 'outgoing' : 'incoming', ruleId };
    startJob(db, job, { companyId }, input, { line });
  }
}

/** The rules that rest since a folder of theirs lies in the trash, where that is this one or lies inside it. */
const listTrashed = (db: Database, { companyId, nodeId: id }: DriveEvent) =>
  db.all<RuleRow>(
    `${foldersSql} SELECT * FROM email_rules
     WHERE company_id = :companyId AND paused_reason = 'TARGET_TRASHED' AND EXISTS (
       SELECT 1 FROM json_each(actions)
       WHERE CAST(value ->> '$.config.folder_id' AS INTEGER) IN (SELECT id FROM folders))`,
    { companyId, id }
  );

during('drive.restored', (db, event) => {
  for (const { id, version } of listTrashed(db, event)) {
    db.update('email_rules', id, { is_active: 1, paused_reason: '', version: version + 1 });
    settleWaiting(db, { ruleId: id, companyId: event.companyId, isActive: true });
  }
});
during('drive.deleted', (db, event) => {
  for (const { id } of listTrashed(db, event))
    db.update('email_rules', id, { paused_reason: 'TARGET_DELETED' });
});

/** A rule has the rights that its maker has now: in his own mailboxes, and in all with the right to everything. */
function makerOf(db: Database, rule: RuleRow, inbox: InboxRow, now: string) {
  const maker = actAs(db, rule, now);
  if (!maker || maker === 'rests') return maker;
  const mayRead =
    inbox.user_id === rule.created_by &&
    inboxesOf(rule).length > 0 &&
    holdsAny(maker.company.permissions, ['email-access']);
  return isAdministrator(maker) || mayRead ? maker : undefined;
}

const timeOuts = new Map<string, number>();

async function runRule(rule: RuleRow, work: Work) {
  const { db, message, service, store } = work;
  const conditions = conditionsOf(rule);
  const types: string[] = [];
  if (conditions.some(({ field }) => field === 'document_type')) {
    for (const file of listFiles(db, message.id)) {
      const { facts } = await readAttachment(service, file, store);
      if (facts) types.push(facts.doc_type);
    }
  }
  let isMatch: boolean;
  try {
    isMatch = await holds({ conditions, logic: rule.condition_logic, facts: factsOf(db, message, types) });
    timeOuts.delete(rule.id);
  } catch (error) {
    const tries = (timeOuts.get(rule.id) ?? 0) + 1;
    timeOuts.set(rule.id, tries);
    if (tries < 3) throw error;
    return db.transaction(() => pauseRule(db, rule, 'PATTERN_TOO_SLOW'));
  }
  if (!isMatch) return;

  let isNew = false;
  for (const [place, action] of actionsOf(rule).entries()) {
    const deed = { ruleId: rule.id, messageId: message.id, place };
    const isDone = db.one(
      'SELECT 1 FROM email_rule_deeds WHERE rule_id = :ruleId AND message_id = :messageId AND action = :place',
      deed
    );
    if (isDone) continue;
    isNew = true;
    const record: Record = {
      note: () =>
        db.run('INSERT INTO email_rule_deeds VALUES (:ruleId, :messageId, :place, :now)', {
          ...deed,
          now: work.now
        }),
      forget: () =>
        db.run(
          'DELETE FROM email_rule_deeds WHERE rule_id = :ruleId AND message_id = :messageId AND action = :place',
          deed
        )
    };
    try {
      await act(action, rule, work, record);
    } catch (error) {
      // A folder that is gone, a right that was taken away: only people can mend that.
      if (!(error instanceof Refusal) || error.status >= 500) throw error;
      const isTrashed = error.code === 'IN_TRASH';
      const reason = error.status === 403 ? 'RIGHTS_LOST' : isTrashed ? 'TARGET_TRASHED' : 'TARGET_DELETED';
      return db.transaction(() => pauseRule(db, rule, reason));
    }
  }
  // Done before, when another rule has failed.
  if (!isNew) return;
  db.run('UPDATE email_rules SET matches = matches + 1, last_run_at = :now WHERE id = :id', {
    id: rule.id,
    now: work.now
  });
}

/** Says, in one change with the deed itself, that it is done. */
type Record = { note: () => void; forget: () => void };

async function act({ type, config }: EmailRuleAction, rule: RuleRow, work: Work, record: Record) {
  const { service, db, now, caller, company, inbox, message, store } = work;
  if (type === 'forward_to') return forward(config.email!.trim(), work, record);
  const files: { file: ReturnType<typeof listFiles>[number]; content: { hash: string; size: number } }[] = [];
  if (type === 'save_to_drive' || type === 'archive_document') {
    for (const file of listFiles(db, message.id))
      files.push({ file, content: await fetchAttachment(service, file, store) });
  }
  db.transaction(() => {
    record.note();
    const visit = visitOf({ db, caller, now });
    for (const { file, content } of files) {
      if (type === 'save_to_drive')
        fileAttachment(visit, file, content, config.folder_id!, { isAutomatic: true });
      else
        archive(
          { db, caller, company, now },
          { ...content, name: file.filename, type: file.mime_type },
          config
        );
    }
    if (type === 'apply_label' && inbox.user_id) {
      const owner = { companyId: inbox.company_id, userId: inbox.user_id };
      addThreadLabel(db, owner, message.thread_id, config.label!.trim());
    }
    if (type === 'notify') {
      const wanted = config.user_ids?.length ? config.user_ids : [rule.created_by];
      const members = new Set(
        db
          .all<{ user_id: string }>('SELECT user_id FROM members WHERE company_id = :id', { id: company.id })
          .map(({ user_id }) => user_id)
      );
      notify(
        db,
        {
          type: 'email_rule_notice',
          title: 'notifications.events.emailRuleNotice',
          company: () => company.id,
          receivers: () => wanted.filter((id) => members.has(id)),
          groupKey: () => `email-rule:${rule.id}:${message.id}`,
          content: () => ({
            subtitle: message.subject,
            body: config.message ?? '',
            data: { path: `/company/email?thread=${message.thread_id}` }
          })
        },
        undefined,
        now
      );
    }
  });
}

type Archiving = Parameters<typeof addDocument>[0] & Maker;

/** What belongs to a year that was handed over waits in the review, as does a type that is gone. */
function archive(
  call: Archiving,
  file: { hash: string; size: number; name: string; type: string },
  { subgroup_id: typeId }: EmailRuleAction['config']
) {
  const { db, company, now } = call;
  if (!holdsAny(company.permissions, ['archive-document']))
    throw new Refusal(403, 'FORBIDDEN', 'The maker of this rule may not archive documents');
  const date = dayOf(now);
  const isKnown = db.one('SELECT 1 FROM document_subgroups WHERE id = :typeId', { typeId });
  const status = isKnown && isOpen(db, company.id, Number(date.slice(0, 4))) ? 'archived' : 'review';
  addDocument(call, file, {
    name: file.name.replace(/\.[^./]+$/, '') || file.name,
    type_id: status === 'archived' ? typeId! : null,
    date,
    status
  });
}

function isOpen(db: Database, companyId: string, year: number) {
  try {
    requireOpenYear(db, companyId, year);
    return true;
  } catch (error) {
    if (error instanceof Refusal) return false;
    throw error;
  }
}

/** The message goes on from the same mailbox. What may have left is never sent again. */
async function forward(to: string, { service, db, inbox, message, store }: Work, { note, forget }: Record) {
  if (message.by_rule) return note();
  const body = db.one<{ html: string; text: string; truncated: number; size: number }>(
    'SELECT html, text, truncated, size FROM email_bodies WHERE message_id = :id',
    { id: message.id }
  )!;
  const files = db.all<AttachmentRow>(
    'SELECT * FROM email_attachments WHERE message_id = :id ORDER BY place',
    { id: message.id }
  );
  // Of a long message only the beginning is kept here, and of one that nobody can read nothing but its size.
  if (body.truncated || (body.size > 0 && !body.html && !body.text)) files.push(originalOf(message));
  const attachments = [];
  for (const file of await fetchAttachments(service, files, store)) {
    attachments.push({
      filename: file.filename,
      contentType: attachedType(file.mime_type),
      content: service.files.read(file.hash),
      // The text shows it.
      ...(file.is_inline && { cid: file.content_id })
    });
  }
  const letter = new MailComposer({
    from: { name: inbox.display_name, address: inbox.email },
    replyTo: message.reply_to || message.from_email,
    to,
    subject: `Fwd: ${message.subject}`,
    html: body.html || undefined,
    text: body.text,
    headers: { [ruleHeader]: '1', 'Auto-Submitted': 'auto-forwarded' },
    attachments,
    disableFileAccess: true,
    disableUrlAccess: true
  }).compile();
  const { hash, size } = await store(letter.createReadStream() as AsyncIterable<Uint8Array>);
  let isNoted = false;
  const result = await sendFrom(
    service,
    inbox,
    {
      from: inbox.email,
      to: [to],
      size,
      messageId: letter.messageId(),
      read: () => service.files.read(hash)
    },
    () => {
      note();
      isNoted = true;
    }
  );
  if (result.outcome === 'later') {
    forget();
    throw new Error(`The mail server is busy: ${result.reason}`);
  }
  db.transaction(() => {
    if (!isNoted) note();
    const outcome = result.outcome === 'unknown' ? 'unknown' : 'refused';
    if (result.outcome !== 'sent') tellUndelivered(db, inbox, message.subject, [to], outcome);
  });
}
