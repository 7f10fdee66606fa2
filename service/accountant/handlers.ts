import { v7 as newId } from 'uuid';
import {
  actOnDeliveryItem,
  addDeliveryDocument,
  deleteDeliveryRule,
  getDeliveryDefaults,
  getDeliveryOverview,
  listDeliveries,
  listDeliveryDocuments,
  listDeliveryItems,
  listLinkedEmails,
  reviewStatuses,
  saveDeliveryDefaults,
  saveDeliveryRule,
  sendDeliveryItems,
  settleDelivery,
  switchDeliveryRule,
  type AccountantReviewItem,
  type AccountantReviewStatus,
  type DeliveryHistoryRecord
} from '#contract/accountant-delivery.ts';
import type { Body } from '#contract/endpoint.ts';
import { userIdOf } from '../core/access.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { handle, handleSlowly } from '../core/handle.ts';
import { notFound, Refusal, versionConflict } from '../core/refusal.ts';
import { visitOf } from '../drive/nodes.ts';
import { money } from '../invoices/records.ts';
import './clients.ts';
import { documentsOf, sendDeliveries, type DeliveryRow } from './deliveries.ts';
import { fileForAccountant } from './filing.ts';
import { mayAnswerFor, refuseSource, type Call } from './makers.ts';
import { catchUp, planDelivery, queueDocument, redirect, replan, takeOver } from './queue.ts';
import { deliverItems } from './sending.ts';
import {
  addressesOf,
  agreement,
  areSame,
  changeOf,
  destinationOf,
  dueTime,
  findRule,
  linkedAddresses,
  listRules,
  nameOfDocument,
  recipientsOf,
  showRule,
  usualDestination,
  type Destination,
  type ItemRow,
  type RuleRow
} from './store.ts';

// ---- Setup and rules

const readSetup = (db: Database, companyId: string) =>
  db.one<{ destination: string; version: number }>(
    'SELECT destination, version FROM delivery_setup WHERE company_id = :companyId',
    { companyId }
  );
const setupOf = (db: Database, companyId: string) => {
  const setup = readSetup(db, companyId);
  return {
    ...(setup ? destinationOf(setup) : usualDestination),
    configured: setup !== undefined,
    version: setup?.version ?? 0
  };
};

const pickDestination = ({
  require_review,
  send_to_linked,
  extra_emails,
  schedule
}: Destination): Destination => ({
  require_review,
  send_to_linked,
  extra_emails: [...new Set(extra_emails.map((email) => email.trim()))],
  schedule
});

function refuseDestination(
  db: Database,
  companyId: string,
  { send_to_linked, extra_emails, schedule }: Destination
) {
  const hasLinked = send_to_linked && linkedAddresses(db, companyId).linked.length > 0;
  if (!hasLinked && extra_emails.length === 0)
    throw new Refusal(422, 'RECIPIENT_REQUIRED', 'The documents need a recipient');
  if (schedule.type === 'weekly' && schedule.weekdays.length === 0)
    throw new Refusal(422, 'WEEKDAY_REQUIRED', 'Choose a day');
}

handle(getDeliveryOverview, (call) => {
  const { db, company } = call;
  const counts = db.all<{ status: AccountantReviewStatus; count: number }>(
    'SELECT status, count(*) AS count FROM delivery_items WHERE company_id = :id GROUP BY status',
    { id: company.id }
  );
  return {
    data: {
      rules: listRules(db, company.id).map((rule) => showRule(call, rule)),
      counts: Object.fromEntries(
        reviewStatuses.map((one) => [one, counts.find(({ status }) => status === one)?.count ?? 0])
      ) as Record<AccountantReviewStatus, number>
    }
  };
});

handle(getDeliveryDefaults, ({ db, company }) => ({ data: setupOf(db, company.id) }));

handle(saveDeliveryDefaults, (call) => {
  const { db, company, caller, body, now } = call;
  const destination = pickDestination(body);
  refuseDestination(db, company.id, destination);
  const { version } = setupOf(db, company.id);
  if (body.version !== undefined && body.version !== version) throw versionConflict();
  const text = JSON.stringify(destination);
  db.run(
    `INSERT INTO delivery_setup (company_id, destination) VALUES (:id, :text)
     ON CONFLICT DO UPDATE SET destination = :text, version = version + 1`,
    { id: company.id, text }
  );
  // Others go on as their makers want them to: in the name of somebody else they would send what he may not see.
  const rules = Map.groupBy(body.apply_to_rules ? listRules(db, company.id) : [], (rule) =>
    mayAnswerFor(call, rule)
  );
  for (const rule of rules.get(true) ?? []) {
    db.updateVersion('delivery_rules', rule.id, rule.version, {
      destination: text,
      created_by: userIdOf(caller),
      ...agreement(db, company.id)
    });
    replan(db, rule, now);
  }
  return {
    data: { ...setupOf(db, company.id), kept_rules: (rules.get(false) ?? []).map(({ name }) => name) }
  };
});

handle(listLinkedEmails, ({ db, company }) => {
  const { linked, firm_name } = linkedAddresses(db, company.id);
  return { data: { linked, firm_name } };
});

function findOwnRule(db: Database, companyId: string, id: string) {
  const rule = findRule(db, id);
  if (rule?.company_id !== companyId) throw notFound('This rule');
  return rule;
}

handle(saveDeliveryRule, (call) => {
  const { db, company, caller, body, now } = call;
  const destination = pickDestination(body);
  refuseDestination(db, company.id, destination);
  refuseSource(call, body, body.is_enabled);
  const rule = body.id ? findOwnRule(db, company.id, body.id) : undefined;
  // Which mail a rule takes can only be changed while it rests, and what comes meanwhile must not be lost.
  const isBeingChanged =
    body.source_kind === 'email' && !body.is_enabled && (rule?.is_enabled || rule?.paused_reason);
  const columns = {
    name: body.name.trim(),
    source_kind: body.source_kind,
    doc_types: JSON.stringify([...new Set(body.doc_types)]),
    folder_id: body.source_kind === 'drive_folder' ? body.folder_id : null,
    is_enabled: body.is_enabled,
    paused_reason: isBeingChanged ? 'BEING_CHANGED' : '',
    preferences_version: body.preferences_version,
    destination: JSON.stringify(destination),
    // It sends in the name of whoever has decided where to.
    created_by: userIdOf(caller),
    ...agreement(db, company.id)
  };
  const id = rule?.id ?? newId();
  if (rule) {
    const isAgreed = body.is_enabled && waitsForConsent(db, rule);
    db.updateVersion('delivery_rules', id, body.version ?? rule.version, columns);
    if (isAgreed) redirect(db, rule.id);
    replan(db, rule, now);
  } else {
    db.insert('delivery_rules', { id, company_id: company.id, ...columns });
    const made = findRule(db, id)!;
    takeOver(visitOf(call), made);
    catchUp(db, made);
  }
  return { data: showRule(call, findRule(db, id)!) };
});

/** Whether a rule has stopped since nobody has agreed yet to where it would lead. */
const waitsForConsent = (db: Database, rule: RuleRow) =>
  ['NO_RECIPIENT', 'ADDRESS_CHANGED'].includes(changeOf(db, rule) || rule.paused_reason);

handle(switchDeliveryRule, (call) => {
  const { db, company, caller, params, body, now } = call;
  const rule = findOwnRule(db, company.id, params.deliveryRuleId);
  if (body.is_enabled) {
    refuseSource(call, rule, true);
    refuseDestination(db, company.id, destinationOf(rule));
    if (waitsForConsent(db, rule)) redirect(db, rule.id);
  }
  db.updateVersion('delivery_rules', rule.id, rule.version, {
    is_enabled: body.is_enabled,
    paused_reason: '',
    // Its maker may have left: whoever starts it again answers for it.
    ...(body.is_enabled && { created_by: userIdOf(caller), ...agreement(db, company.id) })
  });
  replan(db, rule, now);
  return { data: showRule(call, findRule(db, rule.id)!) };
});

handle(deleteDeliveryRule, ({ db, company, params }) => {
  const { id } = findOwnRule(db, company.id, params.deliveryRuleId);
  db.run('DELETE FROM delivery_rules WHERE id = :id', { id });
});

// ---- The queue

const hashOf = (db: Database, { doc_type: type, doc_id: id }: ItemRow) =>
  type === 'drive_file'
    ? db.one<{ hash: string }>(
        `SELECT hash FROM drive_nodes n JOIN drive_versions v ON v.node_id = n.id AND v.number = n.content
         WHERE n.id = :id`,
        { id: Number(id) }
      )?.hash
    : undefined;

function showItem(call: Call, item: ItemRow): AccountantReviewItem {
  const { db, now } = call;
  const rule = findRule(db, item.rule_id)!;
  const recipients = addressesOf(item);
  const waits = item.status === 'ready' || item.status === 'needs_review';
  const hash = hashOf(db, item);
  const name = nameOfDocument(call, item.company_id, item);
  return {
    id: item.id,
    rule_id: item.rule_id,
    name,
    doc_type: item.doc_type,
    doc_id: item.doc_id,
    status: item.status,
    recipients,
    recipients_changed: waits && !areSame(recipients, recipientsOf(db, rule)),
    changed_since_review:
      item.reason === 'CHANGED' || (item.reviewed_hash !== null && hash !== item.reviewed_hash),
    // Of a short text, its fingerprint would tell whoever guesses.
    revision: (name && hash) || '',
    reason: item.reason,
    created_at: item.created_at,
    due_at: item.status === 'ready' && rule.is_enabled ? dueTime(rule, now) : null
  };
}

handle(listDeliveryItems, (call) => {
  const { db, company, query } = call;
  const { page = 1, per_page: limit = 25, status } = query;
  const conditions = new Conditions({ companyId: company.id })
    .add('company_id = :companyId')
    .add('status = ?', status)
    .add("status <> 'sent'", !status);
  const found = `FROM delivery_items WHERE ${conditions.sql}`;
  const items = db.all<ItemRow>(
    `SELECT * ${found} ORDER BY created_at DESC, id DESC LIMIT :limit OFFSET :skipped`,
    { ...conditions.values, limit, skipped: (page - 1) * limit }
  );
  return {
    data: {
      items: items.map((item) => showItem(call, item)),
      total: db.one<{ total: number }>(`SELECT count(*) AS total ${found}`, conditions.values)!.total
    }
  };
});

function findItem({ db, company }: Call, id: string) {
  const item = db.one<ItemRow>('SELECT * FROM delivery_items WHERE id = :id AND company_id = :companyId', {
    id,
    companyId: company.id
  });
  if (!item) throw notFound('This document');
  return item;
}

/** What can still be decided of a document: a colleague may have decided otherwise since the caller has seen it. */
const decidable: Record<Body<typeof actOnDeliveryItem>['action'], AccountantReviewStatus[]> = {
  approve: ['needs_review', 'ready'],
  update_recipients: ['needs_review', 'ready'],
  exclude: ['needs_review', 'ready', 'failed', 'excluded'],
  include: ['excluded'],
  retry: ['failed']
};

/** Nobody sends to the accountant what he can't open himself. */
function refuseUnseen(call: Call, item: ItemRow) {
  if (nameOfDocument(call, item.company_id, item) === '')
    throw new Refusal(403, 'FILE_HIDDEN', 'This is for those who may open the file');
}

const changedDestination = () =>
  new Refusal(409, 'DESTINATION_CHANGED', 'The documents go to other addresses now');

handle(actOnDeliveryItem, (call) => {
  const { db, params, body, now } = call;
  const item = findItem(call, params.deliveryItemId);
  const rule = findRule(db, item.rule_id)!;
  // Anybody may keep it here.
  if (body.action !== 'exclude') refuseUnseen(call, item);
  if (!decidable[body.action].includes(item.status))
    throw new Refusal(409, 'ITEM_CHANGED', 'Somebody has decided otherwise, or it was sent already');
  const isUnseen = body.recipients && !areSame(body.recipients, addressesOf(item));
  switch (body.action) {
    case 'approve':
      if (isUnseen) throw changedDestination();
      if (body.revision && body.revision !== hashOf(db, item))
        throw new Refusal(409, 'FILE_CHANGED', 'The file has changed since it was looked through');
      db.update('delivery_items', item.id, {
        status: 'ready',
        reason: '',
        reviewed_hash: (destinationOf(rule).require_review && hashOf(db, item)) || null
      });
      break;
    case 'update_recipients':
      if (body.rule_version !== undefined && body.rule_version !== rule.version) throw changedDestination();
      db.update('delivery_items', item.id, { recipients: JSON.stringify(recipientsOf(db, rule)) });
      break;
    case 'exclude':
      db.update('delivery_items', item.id, { status: 'excluded', reason: '' });
      break;
    default: {
      const status = destinationOf(rule).require_review ? 'needs_review' : 'ready';
      db.update('delivery_items', item.id, {
        status,
        reason: '',
        recipients: JSON.stringify(recipientsOf(db, rule))
      });
    }
  }
  if (findItem(call, item.id).status === 'ready' && rule.is_enabled) planDelivery(db, rule, now);
  return { data: showItem(call, findItem(call, item.id)) };
});

handleSlowly(sendDeliveryItems, async (call) => {
  const { service, db, company, caller, body, change } = call;
  const items = [...new Set(body.ids)].map((id) => findItem(call, id));
  // Asked again after a lost answer: what went out then isn't ready any more.
  const waiting = items.filter(({ status }) => status !== 'sent');
  if (waiting.some(({ status }) => status !== 'ready'))
    throw new Refusal(409, 'ITEM_CHANGED', 'Only what is ready can be sent');
  const active = listRules(db, company.id).filter((rule) => rule.is_enabled && !changeOf(db, rule));
  const present = new Map(active.map((rule) => [rule.id, recipientsOf(db, rule)]));
  for (const item of waiting) {
    refuseUnseen(call, item);
    const recipients = present.get(item.rule_id);
    if (!recipients) throw new Refusal(409, 'ITEM_CHANGED', 'Its rule rests');
    const known = addressesOf(item);
    if (!areSame(body.recipients[item.id] ?? known, known) || !areSame(recipients, known))
      throw changedDestination();
  }
  const sent = await deliverItems(service, waiting, { caller, company });
  return change(() => ({ data: { queued: items.length - waiting.length + sent } }));
});

handle(addDeliveryDocument, (call) => {
  const { db, company, caller, body, uploads, actedFor } = call;
  const rule = findOwnRule(db, company.id, body.rule_id);
  if (rule.source_kind !== 'manual' || !rule.is_enabled)
    throw new Refusal(409, 'RULE_CLOSED', 'This rule takes no files now');
  const [upload] = uploads;
  if (!upload) throw new Refusal(400, 'FILE_REQUIRED', 'There is no file');
  const nodeId = fileForAccountant(visitOf(call), company.id, upload);
  const id = queueDocument(db, rule, { type: 'drive_file', id: String(nodeId), name: upload.name });
  actedFor(userIdOf(caller), company.id, upload.name, nodeId);
  return { data: showItem(call, findItem(call, id!)) };
});

// ---- History

const showDelivery = (row: DeliveryRow): DeliveryHistoryRecord => ({
  id: row.id,
  created_at: row.created_at,
  rule_name: row.rule_name,
  recipients: [row.recipient],
  document_count: documentsOf(row).length,
  status: row.status,
  reason: row.reason,
  sent_at: row.sent_at,
  next_attempt_at: row.next_attempt_at
});

handle(listDeliveries, ({ db, company, query }) => {
  const { page = 1 } = query;
  return {
    data: {
      deliveries: db
        .all<DeliveryRow>(
          `SELECT * FROM deliveries WHERE company_id = :id ORDER BY created_at DESC, id DESC LIMIT 25 OFFSET :skipped`,
          { id: company.id, skipped: (page - 1) * 25 }
        )
        .map(showDelivery),
      total: db.one<{ total: number }>('SELECT count(*) AS total FROM deliveries WHERE company_id = :id', {
        id: company.id
      })!.total
    }
  };
});

function findDelivery({ db, company }: Call, id: string) {
  const row = db.one<DeliveryRow>('SELECT * FROM deliveries WHERE id = :id AND company_id = :companyId', {
    id,
    companyId: company.id
  });
  if (!row) throw notFound('This delivery');
  return row;
}

const amountsOf = (db: Database, companyId: string, documents: { doc_id: string }[]) =>
  new Map(
    db
      .all<{ id: string; amount: number; currency: string }>(
        `SELECT id, total_to_pay AS amount, currency FROM invoices
         WHERE +company_id = :companyId AND id IN (SELECT value FROM json_each(:ids))
         UNION ALL SELECT id, total_amount, currency FROM fiscal_receipts
         WHERE +company_id = :companyId AND id IN (SELECT value FROM json_each(:ids))`,
        { companyId, ids: JSON.stringify(documents.map(({ doc_id: id }) => id)) }
      )
      .map(({ id, amount, currency }) => [id, { amount: money(amount), currency }])
  );

handle(listDeliveryDocuments, (call) => {
  const { db, company, params } = call;
  const documents = documentsOf(findDelivery(call, params.deliveryId));
  const amounts = amountsOf(db, company.id, documents);
  return {
    data: {
      documents: documents.map(({ link_id: _link, ...document }) => ({
        ...document,
        name: nameOfDocument(call, company.id, document),
        ...(amounts.get(document.doc_id) ?? { amount: null, currency: '' })
      }))
    }
  };
});

handle(settleDelivery, (call) => {
  const { service, db, params, body } = call;
  const row = findDelivery(call, params.deliveryId);
  const { sent_at: seen = row.sent_at } = body;
  if (row.status !== 'ambiguous' || seen !== row.sent_at)
    throw new Refusal(409, 'ITEM_CHANGED', 'Somebody has decided this already');
  db.update('deliveries', row.id, { status: body.arrived ? 'sent' : 'waiting', reason: '' });
  if (!body.arrived) sendDeliveries(service, [row.id]);
  return { data: showDelivery(findDelivery(call, row.id)) };
});
