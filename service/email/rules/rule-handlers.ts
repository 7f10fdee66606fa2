import { v7 as newId } from 'uuid';
import {
  createEmailRule,
  deleteEmailRule,
  isValidAction,
  isValidCondition,
  listEmailRules,
  suggestEmailRule,
  testEmailRule,
  toggleEmailRule,
  updateEmailRule,
  type EmailAutomationRule,
  type EmailRuleAction,
  type EmailRuleCondition,
  type EmailRuleForm
} from '#contract/email-rules.ts';
import { actAs, holdsAny, personSql } from '../../core/access.ts';
import type { Database } from '../../core/database.ts';
import { during } from '../../core/events.ts';
import { companyOf, handle, handleSlowly } from '../../core/handle.ts';
import { forbidden, notFound, Refusal } from '../../core/refusal.ts';
import { findTarget, visitOf } from '../../drive/nodes.ts';
import { findOwnThread, isAdministrator, listOwnInboxes, type MessageRow } from '../access.ts';
import type { Call } from '../drafts.ts';
import { pathTo } from '../thread-handlers.ts';
import { factsOf, listFiles } from './facts.ts';
import { holdsFor, settleWaiting } from './run.ts';
import { actionsOf, conditionsOf, inboxesOf, pauseRule, type RuleRow } from './store.ts';

companyOf(
  'emailRuleId',
  (db, id) =>
    db.one<{ company_id: string }>('SELECT company_id FROM email_rules WHERE id = :id', { id })?.company_id
);

type Shown = RuleRow & { created_by_name: string };

/** The user's own rules; administrators see all of the company. */
function listRules(call: Call): EmailAutomationRule[] {
  const { db, company, caller } = call;
  const rows = db.all<Shown>(
    `SELECT email_rules.*, ${personSql()} AS created_by_name
     FROM email_rules JOIN users ON users.id = created_by
     WHERE company_id = :companyId AND (:all OR created_by = :userId) ORDER BY priority, email_rules.id`,
    {
      companyId: company.id,
      all: isAdministrator(call),
      userId: caller.kind === 'person' ? caller.user.id : ''
    }
  );
  return rows.map((row) => ({
    id: row.id,
    name: row.name,
    description: row.description,
    conditions: conditionsOf(row),
    condition_logic: row.condition_logic,
    actions: actionsOf(row),
    apply_to: row.apply_to,
    inbox_ids: inboxesOf(row),
    priority: row.priority,
    is_active: Boolean(row.is_active),
    paused_reason: row.paused_reason,
    created_by_name: row.created_by_name,
    matches: row.matches,
    last_run_at: row.last_run_at,
    version: row.version
  }));
}

function findRule(call: Call, id: string) {
  const rule = listRules(call).find((one) => one.id === id);
  if (!rule) throw notFound('This rule');
  return rule;
}

handle(listEmailRules, (call) => ({
  rules: listRules(call),
  manageable_inbox_ids: listOwnInboxes(call).map(({ id }) => id),
  may_manage_company: isAdministrator(call)
}));

function refuseScope(call: Call, ids: string[]) {
  const own = new Set(listOwnInboxes(call).map(({ id }) => id));
  const known = new Set(
    call.db
      .all<{ id: string }>('SELECT id FROM email_inboxes WHERE company_id = :id', { id: call.company.id })
      .map(({ id }) => id)
  );
  const isAllowed = isAdministrator(call)
    ? ids.every((id) => known.has(id))
    : ids.length > 0 && ids.every((id) => own.has(id));
  if (!isAllowed) throw new Refusal(403, 'RULE_SCOPE', 'You may set no rules for these mailboxes');
}

function refuseConditions(conditions: EmailRuleCondition[]) {
  const fault = conditions.findIndex((condition) => !isValidCondition(condition));
  if (fault >= 0)
    throw new Refusal(422, 'PATTERN_INVALID', 'This condition can never hold', {
      details: { condition: fault }
    });
}

/** Folders, types and colleagues are the company's, and within reach of whoever makes the rule. */
function refuseActions(call: Call, actions: EmailRuleAction[]) {
  const { db, company } = call;
  for (const [place, action] of actions.entries()) {
    const details = { action: place };
    if (!isValidAction(action))
      throw new Refusal(422, 'ACTION_INVALID', 'This action lacks something', { details });
    const { folder_id: folder, subgroup_id: type } = action.config;
    const missing = () => new Refusal(422, 'TARGET_NOT_FOUND', 'What this action names is gone', { details });
    if (action.type === 'save_to_drive') {
      try {
        findTarget(visitOf(call), folder!);
      } catch (error) {
        throw error instanceof Refusal ? missing() : error;
      }
    }
    if (action.type === 'archive_document' && !holdsAny(company.permissions, ['archive-document']))
      throw forbidden();
    if (
      action.type === 'archive_document' &&
      !db.one(
        `SELECT 1 FROM document_subgroups JOIN document_groups ON document_groups.id = group_id
         WHERE document_subgroups.id = :type AND company_id = :companyId`,
        { type, companyId: company.id }
      )
    )
      throw missing();
  }
}

/** Whoever may answer for a rule is its maker from then on: it acts in his name. */
function refuseMaker(call: Call, { inbox_ids: ids, actions }: Pick<EmailRuleForm, 'inbox_ids' | 'actions'>) {
  refuseScope(call, ids);
  refuseActions(call, actions);
}

function columnsOf(call: Call, form: EmailRuleForm) {
  refuseMaker(call, form);
  refuseConditions(form.conditions);
  return {
    name: form.name.trim(),
    description: form.description.trim(),
    conditions: JSON.stringify(form.conditions),
    condition_logic: form.condition_logic,
    actions: JSON.stringify(form.actions),
    apply_to: form.apply_to,
    inbox_ids: JSON.stringify(form.inbox_ids),
    priority: form.priority,
    is_active: form.is_active
  };
}

handle(createEmailRule, (call) => {
  const { db, company, user, now, body } = call;
  const id = newId();
  db.insert('email_rules', {
    id,
    company_id: company.id,
    created_by: user.id,
    created_at: now,
    ...columnsOf(call, body)
  });
  return findRule(call, id);
});

handle(updateEmailRule, (call) => {
  const { db, company, user, params, body } = call;
  const { id, version, paused_reason: reason } = findRule(call, params.emailRuleId);
  db.updateVersion('email_rules', id, body.version ?? version, {
    ...columnsOf(call, body),
    created_by: user.id,
    paused_reason: ''
  });
  if (reason) settleWaiting(db, { ruleId: id, companyId: company.id, isActive: body.is_active });
  return findRule(call, id);
});

handle(toggleEmailRule, (call) => {
  const { db, company, user, params, body } = call;
  const rule = findRule(call, params.emailRuleId);
  if (body.is_active) refuseMaker(call, rule);
  db.updateVersion('email_rules', rule.id, body.version, {
    is_active: body.is_active,
    paused_reason: '',
    ...(body.is_active && { created_by: user.id })
  });
  if (rule.paused_reason)
    settleWaiting(db, { ruleId: rule.id, companyId: company.id, isActive: body.is_active });
  return findRule(call, rule.id);
});

handle(deleteEmailRule, (call) => {
  const { id } = findRule(call, call.params.emailRuleId);
  call.db.run('DELETE FROM email_rules WHERE id = :id', { id });
});

const listNaming = (db: Database, { companyId, inboxId }: { companyId: string; inboxId: string }) =>
  db
    .all<RuleRow>('SELECT * FROM email_rules WHERE company_id = :companyId', { companyId })
    .filter((rule) => inboxesOf(rule).includes(inboxId));

/** A rule whose last inbox goes would mean all mail from then on. */
during('email.inbox-deleted', (db, { companyId, inboxId }) => {
  for (const rule of listNaming(db, { companyId, inboxId })) {
    const left = inboxesOf(rule).filter((id) => id !== inboxId);
    // The name stays in a rule that rests: its list never becomes empty by itself.
    if (left.length === 0) pauseRule(db, rule, 'INBOX_DELETED');
    else db.update('email_rules', rule.id, { inbox_ids: JSON.stringify(left) });
  }
});

/** Why he can't answer for a rule; nothing where he can. */
function faultOf(db: Database, rule: RuleRow, userId: string) {
  const now = new Date().toISOString();
  const maker = actAs(db, { company_id: rule.company_id, created_by: userId }, now);
  if (maker === 'rests') return;
  if (!maker) return 'RIGHTS_LOST';
  try {
    refuseMaker({ db, now, ...maker }, { inbox_ids: inboxesOf(rule), actions: actionsOf(rule) });
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return error.status === 403 ? 'RIGHTS_LOST' : 'TARGET_DELETED';
  }
}

/**
 * What the old owner has set up goes on, and whoever gave the mailbox away answers for it. Only what leads out of it waits
 * for somebody's look: it would bring the new owner's mail to wherever the old one wanted his own.
 */
during('email.inbox-given', (db, { companyId, inboxId, from, by }) => {
  const wereHis = db
    .all<{ id: string }>('SELECT id FROM email_inboxes WHERE user_id = :from OR id = :inboxId', {
      from,
      inboxId
    })
    .map(({ id }) => id);
  for (const rule of listNaming(db, { companyId, inboxId })) {
    // An administrator has rules for everybody's mail, too, and those for his own.
    const isForHis = rule.created_by === from && inboxesOf(rule).every((id) => wereHis.includes(id));
    if (!rule.is_active || !(isForHis || faultOf(db, rule, rule.created_by))) continue;
    const staysThere = actionsOf(rule).every(({ type }) => type === 'apply_label');
    const fault = staysThere ? faultOf(db, rule, by) : 'INBOX_GIVEN';
    if (fault) pauseRule(db, rule, fault);
    else db.update('email_rules', rule.id, { created_by: by });
  }
});

const testedMessages = 200;

handleSlowly(testEmailRule, async (call) => {
  const { db, body } = call;
  refuseConditions(body.conditions);
  // Whoever may set rules for all still reads his own mail only.
  const own = listOwnInboxes(call).map(({ id }) => id);
  const ids = body.inbox_ids.length > 0 ? own.filter((id) => body.inbox_ids.includes(id)) : own;
  const messages = db.all<MessageRow>(
    `SELECT * FROM email_messages WHERE inbox_id IN (SELECT value FROM json_each(:ids))
       AND (:apply = 'all' OR is_sent = (:apply = 'outgoing'))
     ORDER BY number DESC LIMIT ${testedMessages}`,
    { ids: JSON.stringify(ids), apply: body.apply_to }
  );
  const facts = messages.map((message) => factsOf(db, message, kindsOf(db, message.id)));
  const results = await holdsFor({
    conditions: body.conditions,
    logic: body.condition_logic,
    messages: facts
  }).catch(() => {
    throw new Refusal(422, 'PATTERN_INVALID', 'This pattern takes too long');
  });
  const matches = messages.filter((_message, place) => results[place]);
  return {
    match_count: matches.length,
    tested_count: messages.length,
    examples: matches.slice(0, 5).map(({ from_name: name, from_email: email, subject, sent_at: at }) => ({
      from: name || email,
      subject,
      sent_at: at
    }))
  };
});

/** As the smart inbox has recognised the files of a message. */
const kindsOf = (db: Database, messageId: string) =>
  db
    .all<{ doc_type: string }>(
      `SELECT doc_type FROM smart_inbox_items JOIN email_attachments ON email_attachments.id = attachment_id
       WHERE message_id = :messageId`,
      { messageId }
    )
    .map(({ doc_type: type }) => type);

handle(suggestEmailRule, (call) => {
  const { db, params } = call;
  const thread = findOwnThread(call, params.threadId);
  const message = db.one<MessageRow>(
    'SELECT * FROM email_messages WHERE thread_id = :id AND is_sent = 0 ORDER BY number DESC LIMIT 1',
    { id: thread.id }
  );
  if (!message) throw new Refusal(409, 'NO_SUGGESTION', 'Nobody has written in this conversation');
  const [file] = listFiles(db, message.id);
  const labels = db.all<{ name: string }>(
    `SELECT name FROM email_thread_labels JOIN email_labels ON email_labels.id = label_id WHERE thread_id = :id`,
    { id: thread.id }
  );
  const folder = db.one<{ folder: string | null }>(
    `SELECT suggested_folder_id AS folder FROM smart_inbox_items
     JOIN email_attachments ON email_attachments.id = attachment_id WHERE message_id = :id LIMIT 1`,
    { id: message.id }
  )?.folder;
  const actions: EmailRuleAction[] = [];
  const path = folder && pathTo(visitOf(call), folder);
  if (file) {
    const config = path ? { folder_id: folder, folder_path: path } : {};
    actions.push({ type: 'save_to_drive', config });
  }
  if (labels[0] || !file) {
    const label = labels[0]?.name ?? (message.from_name || message.from_email).slice(0, 100);
    actions.push({ type: 'apply_label', config: { label } });
  }
  const conditions: EmailRuleCondition[] = [
    { field: 'from', operator: 'contains', value: message.from_email }
  ];
  if (file) conditions.push({ field: 'has_attachment', operator: 'equals', value: 'true' });
  return {
    suggestion: {
      name: (message.from_name || message.from_email).slice(0, 200),
      description: '',
      conditions,
      condition_logic: 'all' as const,
      actions,
      apply_to: 'incoming' as const,
      inbox_ids: [thread.inbox_id],
      priority: 10,
      source: 'thread',
      rationale: '',
      warning: '',
      confidence: file ? 0.8 : 0.6
    }
  };
});
