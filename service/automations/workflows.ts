import { drivePermission } from '#contract/drive.ts';
import {
  createShareWorkflow,
  deleteShareWorkflow,
  isInvoiceTrigger,
  listShareWorkflowLogs,
  listShareWorkflows,
  previewShareWorkflow,
  toggleShareWorkflow,
  updateShareWorkflow,
  type ShareWorkflow,
  type ShareWorkflowLog
} from '#contract/share-workflows.ts';
import type { Body } from '#contract/endpoint.ts';
import { hashPassword } from '../account/passwords.ts';
import { holdsAny, personSql, userIdOf, type Caller, type CompanyAccess } from '../core/access.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { companyOf, handle, handleSlowly } from '../core/handle.ts';
import { forbidden, notFound, Refusal } from '../core/refusal.ts';
import { findNode, mayKnow, nameFor, visitOf, whereIs } from '../drive/nodes.ts';
import { mayManageLink, showLink, type LinkRow } from '../share/links.ts';
import { catchUpAll } from './following.ts';
import { areTrashed, findWorkflowRow, keepTargets, scopeOf, triggersOf, type WorkflowRow } from './store.ts';

companyOf('shareWorkflowId', (db, id) => findWorkflowRow(db, Number(id))?.company_id);

export type Call = { db: Database; caller: Caller; company: CompanyAccess; now: string };
type Plan = Pick<Body<typeof previewShareWorkflow>, 'trigger_types' | 'scope' | 'contact_ids' | 'group_ids'>;

/** Whoever manages the company makes rules; for a folder, so does whoever may share it. */
export function mayManage(
  call: Call,
  { trigger_types: triggers, scope }: Pick<Plan, 'trigger_types' | 'scope'>
) {
  if (holdsAny(call.company.permissions, ['settings-access'])) return true;
  const isForFolders =
    triggers.every((trigger) => trigger === 'file_uploaded') && scope.folder_ids.length > 0;
  return isForFolders && scope.folder_ids.every((id) => mayShare(call, id));
}

/** Whom rules can share with is for those who make rules, if only for a folder. */
export function mayChooseRecipients(call: Call) {
  const { id, permissions } = call.company;
  const grants = visitOf(call).viewer.grantsIn(id).values();
  return (
    holdsAny(permissions, ['settings-access']) ||
    grants.some(({ self, inside }) => (self | inside) & drivePermission.share)
  );
}

type Deed = Pick<Plan, 'trigger_types' | 'scope'> & {
  /** Who answers for it so far; absent of a new one. */
  created_by?: string | null;
};

export const deedOf = (row: WorkflowRow): Deed => ({
  trigger_types: triggersOf(row),
  scope: scopeOf(row),
  created_by: row.created_by
});

/**
 * Who may answer for a rule: what it does has to be within his rights. He is asked when he makes, changes or starts it,
 * and when he changes whom it leads to; from then on it acts in his name, and is asked each time.
 */
export const mayDo = (call: Call, deed: Deed) =>
  mayMake(call, deed) &&
  deed.scope.folder_ids.every((id) => !whereIs(call.db, Number(id)) || mayShare(call, id));

/** But for the folders, which the form refuses by their field. */
const mayMake = (call: Call, deed: Deed) =>
  mayManage(call, deed) && mayShareArchive(call, deed) && mayTakeOver(call, deed);

/** It names none, so whoever answers for it decides how far it reaches. */
export const isForAllFolders = ({ trigger_types: triggers, scope }: Pick<Plan, 'trigger_types' | 'scope'>) =>
  triggers.includes('file_uploaded') && scope.folder_ids.length === 0;

/** In the name of somebody who sees fewer folders, a rule for all of them would share less without a word. */
const mayTakeOver = ({ caller, company }: Call, { created_by: maker = userIdOf(caller), ...deed }: Deed) =>
  maker === userIdOf(caller) || company.permissions.includes('*') || !isForAllFolders(deed);

export const mayAnswerFor = (call: Call, row: WorkflowRow) => mayDo(call, deedOf(row));

const mayShareArchive = ({ company }: Call, { trigger_types: triggers }: Pick<Plan, 'trigger_types'>) =>
  !triggers.includes('document_archived') || holdsAny(company.permissions, ['archive-document']);

/** What lies in another company's folder, though it is mounted here, only that company shares by itself. */
function mayShare(call: Call, folderId: string) {
  try {
    const { row, workspace } = findNode(visitOf(call), folderId, drivePermission.share);
    return !row.is_file && !row.share_id && workspace.company_id === call.company.id;
  } catch (error) {
    if (error instanceof Refusal) return false;
    throw error;
  }
}

const idsOf = (db: Database, table: 'contact' | 'group', id: number) =>
  db
    .all<{ id: number }>(
      `SELECT ${table}_id AS id FROM share_workflow_${table}s WHERE workflow_id = :id ORDER BY ${table}_id`,
      { id }
    )
    .map((row) => row.id);

function show(call: Call, row: WorkflowRow & { created_by_name?: string | null }): ShareWorkflow {
  const { db } = call;
  const visit = visitOf(call);
  const [triggers, scope] = [triggersOf(row), scopeOf(row)];
  const canManage = mayManage(call, { trigger_types: triggers, scope });
  return {
    id: row.id,
    name: row.name,
    trigger_types: triggers,
    // Others see that there is a rule, not what it shares with whom.
    scope: canManage ? scope : { document_type_ids: [], folder_ids: [], invoice_types: [] },
    contact_ids: canManage ? idsOf(db, 'contact', row.id) : [],
    group_ids: canManage ? idsOf(db, 'group', row.id) : [],
    allow_download: Boolean(row.allow_download),
    watermark: Boolean(row.watermark),
    expires_in: row.expires_in,
    notify_internally: Boolean(row.notify_internally),
    is_active: Boolean(row.is_active),
    has_password: row.password_hash !== null,
    created_by_name: row.created_by_name ?? '',
    paused_reason: row.paused_reason,
    last_run_at: row.last_run_at,
    folders: (canManage ? scope.folder_ids : [])
      .filter((id) => whereIs(db, Number(id)))
      .map((id) => ({ id, name: nameFor(visit, Number(id)) })),
    can_manage: canManage,
    version: row.version
  };
}

const rowsSql = `
  SELECT share_workflows.*, ${personSql()} AS created_by_name
  FROM share_workflows LEFT JOIN users ON users.id = created_by`;

export const listWorkflows = (call: Call) =>
  call.db
    .all<WorkflowRow>(`${rowsSql} WHERE company_id = :companyId ORDER BY share_workflows.id`, {
      companyId: call.company.id
    })
    .map((row) => ({ row, shown: show(call, row) }));

handle(listShareWorkflows, (call) => {
  const { folder_id: folder } = call.query;
  const all = listWorkflows(call);
  const actsThere = ({ row }: (typeof all)[number]) => {
    const { folder_ids: folders } = scopeOf(row);
    return triggersOf(row).includes('file_uploaded') && (folders.length === 0 || folders.includes(folder!));
  };
  return { workflows: (folder ? all.filter(actsThere) : all).map(({ shown }) => shown) };
});

function findManaged(call: Call, id: string) {
  const row = findWorkflowRow(call.db, Number(id));
  if (row?.company_id !== call.company.id) throw notFound('This rule');
  if (!mayManage(call, deedOf(row))) throw forbidden();
  return row;
}

const showById = (call: Call, id: number) => ({
  workflow: show(call, call.db.one<WorkflowRow>(`${rowsSql} WHERE share_workflows.id = :id`, { id })!)
});

/** An empty list means everything, so what is named must be there: a wrong id would silence a rule or widen it. */
function refusePlan(call: Call, plan: Plan & Deed) {
  const { db, company } = call;
  const { trigger_types: triggers, scope, contact_ids: contacts, group_ids: groups } = plan;
  if (!mayMake(call, plan)) throw new Refusal(403, 'RULE_FORBIDDEN', 'You may not make this rule');
  const refuse = (code: string, field: string) => {
    throw new Refusal(422, code, `The rule's ${field} can't be used`, { details: { field } });
  };
  if (contacts.length + groups.length === 0) refuse('RECIPIENT_REQUIRED', 'contact_ids');
  const hasInvoices = triggers.some(isInvoiceTrigger);
  if (hasInvoices && !scope.invoice_direction) refuse('DIRECTION_REQUIRED', 'invoice_direction');
  if (triggers.includes('invoice_created') && scope.invoice_direction === 'purchase')
    refuse('DIRECTION_INVALID', 'invoice_direction');
  const areOwn = (sql: string, ids: readonly (string | number)[]) =>
    db.one<{ count: number }>(`SELECT count(*) AS count ${sql} IN (SELECT value FROM json_each(:ids))`, {
      companyId: company.id,
      ids: JSON.stringify([...new Set(ids)])
    })!.count === new Set(ids).size;
  if (!areOwn('FROM share_contacts WHERE company_id = :companyId AND id', contacts))
    refuse('TARGET_NOT_FOUND', 'contact_ids');
  if (!areOwn('FROM share_groups WHERE company_id = :companyId AND id', groups))
    refuse('TARGET_NOT_FOUND', 'group_ids');
  const types = `FROM document_subgroups JOIN document_groups ON document_groups.id = group_id
    WHERE company_id = :companyId AND document_subgroups.id`;
  if (!areOwn(types, scope.document_type_ids)) refuse('TARGET_NOT_FOUND', 'document_type_ids');
  if (areTrashed(db, scope) || !scope.folder_ids.every((id) => mayShare(call, id)))
    refuse('FOLDER_NOT_OWN', 'folder_ids');
}

type Form = Body<typeof createShareWorkflow>;

const columnsOf = (form: Omit<Form, 'operation_id' | 'password' | 'clear_password'>) => ({
  name: form.name.trim().slice(0, 120),
  trigger_types: JSON.stringify([...new Set(form.trigger_types)]),
  scope: JSON.stringify(form.scope),
  allow_download: form.allow_download,
  watermark: form.watermark,
  expires_in: form.expires_in,
  notify_internally: form.notify_internally,
  is_active: form.is_active
});

function keepRecipients(db: Database, id: number, { contact_ids: contacts, group_ids: groups }: Plan) {
  for (const [kind, ids] of [
    ['contact', contacts],
    ['group', groups]
  ] as const) {
    db.run(`DELETE FROM share_workflow_${kind}s WHERE workflow_id = :id`, { id });
    for (const one of new Set(ids))
      db.insert(`share_workflow_${kind}s`, { workflow_id: id, [`${kind}_id`]: one });
  }
  const row = findWorkflowRow(db, id)!;
  keepTargets(db, row);
  catchUpAll(db, row.company_id);
}

handleSlowly(createShareWorkflow, async (call) => {
  const { db, company, caller, body, now, change } = call;
  refusePlan(call, body);
  const password = body.password?.trim();
  const passwordHash = password ? await hashPassword(password) : null;
  return change(() => {
    db.insert('share_workflows', {
      company_id: company.id,
      created_by: userIdOf(caller),
      ...columnsOf(body),
      password_hash: passwordHash,
      created_at: now
    });
    const { id } = db.one<{ id: number }>('SELECT last_insert_rowid() AS id')!;
    keepRecipients(db, id, body);
    return showById(call, id);
  });
});

/** Whoever changes a rule answers for it from then on: it acts in his name. */
handleSlowly(updateShareWorkflow, async (call) => {
  const { db, caller, params, body, change } = call;
  const row = findManaged(call, params.shareWorkflowId);
  refusePlan(call, { ...body, created_by: row.created_by });
  const password = body.password?.trim();
  const passwordHash = password
    ? await hashPassword(password)
    : body.clear_password
      ? null
      : row.password_hash;
  return change(() => {
    db.updateVersion('share_workflows', String(row.id), body.version ?? row.version, {
      ...columnsOf(body),
      created_by: userIdOf(caller),
      password_hash: passwordHash,
      paused_reason: ''
    });
    keepRecipients(db, row.id, body);
    return showById(call, row.id);
  });
});

handle(toggleShareWorkflow, (call) => {
  const { db, caller, params, body } = call;
  const row = findManaged(call, params.shareWorkflowId);
  if (body.is_active) {
    const recipients = {
      contact_ids: idsOf(db, 'contact', row.id),
      group_ids: idsOf(db, 'group', row.id)
    };
    refusePlan(call, { ...deedOf(row), ...recipients });
  }
  db.run(
    `UPDATE share_workflows SET is_active = :isActive, created_by = :userId, paused_reason = '',
       version = version + 1 WHERE id = :id`,
    // Its maker may have left: whoever starts it again answers for it.
    { id: row.id, isActive: body.is_active, userId: body.is_active ? userIdOf(caller) : row.created_by }
  );
  keepTargets(db, findWorkflowRow(db, row.id)!);
  catchUpAll(db, row.company_id);
  return showById(call, row.id);
});

handle(deleteShareWorkflow, (call) => {
  const { id } = findManaged(call, call.params.shareWorkflowId);
  call.db.run('DELETE FROM share_workflows WHERE id = :id', { id });
});

/** The link behind an entry, for who may send it again. */
function findOpenLink(call: Call & Parameters<typeof showLink>[0], id: string | null) {
  const row = id && call.db.one<LinkRow>('SELECT * FROM share_links WHERE id = :id', { id });
  if (!row || !mayManageLink(call, row)) return null;
  const link = showLink(call, row);
  return link.is_active && { id: link.id, url: link.url };
}

handle(listShareWorkflowLogs, (call) => {
  const { db, company, query } = call;
  const visit = visitOf(call);
  const { page = 1, limit = 10, workflow_id: id } = query;
  if (id) findManaged(call, String(id));
  else if (!holdsAny(company.permissions, ['settings-access'])) throw forbidden();
  const conditions = new Conditions({ companyId: company.id })
    .add('company_id = :companyId')
    .add('workflow_id = ?', id);
  const found = `FROM share_workflow_logs WHERE ${conditions.sql}`;
  return {
    logs: db
      .all<ShareWorkflowLog & { node_id: number | null; link_id: string | null; email: string | null }>(
        `SELECT id, created_at, item_name, item_count, recipient, status, reason, node_id, link_id,
           (SELECT email FROM share_contacts WHERE id = contact_id) AS email,
           (SELECT name FROM share_workflows WHERE id = workflow_id) AS workflow_name ${found}
         ORDER BY created_at DESC, id DESC LIMIT :limit OFFSET :skipped`,
        { ...conditions.values, limit, skipped: (page - 1) * limit }
      )
      .map(({ node_id: nodeId, link_id: linkId, email, ...log }) => {
        const link = ['failed', 'ambiguous'].includes(log.status) && findOpenLink(call, linkId);
        return {
          ...log,
          link: link ? { ...link, email: email ?? log.recipient } : null,
          item_name: nodeId && !mayKnow(visit, { companyId: company.id, nodeId }) ? '' : log.item_name
        };
      }),
    total: db.one<{ total: number }>(`SELECT count(*) AS total ${found}`, conditions.values)!.total
  };
});

handle(previewShareWorkflow, (call) => {
  const { db, body } = call;
  const contactsOf = (contacts: number[], groups: number[]) =>
    db
      .all<{ id: number }>(
        `SELECT id FROM share_contacts WHERE company_id = :companyId AND (
           id IN (SELECT value FROM json_each(:contacts))
           OR id IN (SELECT contact_id FROM share_group_members WHERE group_id IN (SELECT value FROM json_each(:groups)))
         )`,
        { companyId: call.company.id, contacts: JSON.stringify(contacts), groups: JSON.stringify(groups) }
      )
      .map(({ id }) => id);
  const people = new Set(contactsOf(body.contact_ids, body.group_ids));
  const meet = (one: string[], other: string[]) =>
    one.length === 0 || other.length === 0 || one.some((id) => other.includes(id));
  const overlaps = listWorkflows(call).filter(({ row, shown }) => {
    if (!row.is_active || !shown.can_manage || row.id === body.workflow_id) return false;
    const triggers = shown.trigger_types.filter((trigger) => body.trigger_types.includes(trigger));
    const { scope } = shown;
    const meets = triggers.some((trigger) => {
      if (trigger === 'file_uploaded') return meet(scope.folder_ids, body.scope.folder_ids);
      if (trigger === 'document_archived') return meet(scope.document_type_ids, body.scope.document_type_ids);
      const [a, b] = [scope.invoice_direction, body.scope.invoice_direction];
      return meet(scope.invoice_types, body.scope.invoice_types) && (a === b || a === 'both' || b === 'both');
    });
    return meets && contactsOf(shown.contact_ids, shown.group_ids).some((id) => people.has(id));
  });
  return {
    recipient_count: people.size,
    overlaps: overlaps.map(({ shown: { id, name } }) => ({ id, name }))
  };
});
