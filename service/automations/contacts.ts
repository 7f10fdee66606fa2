import {
  createShareContact,
  createShareGroup,
  deleteShareContact,
  deleteShareGroup,
  listShareContacts,
  listShareGroups,
  updateShareContact,
  updateShareGroup,
  type ShareContact,
  type ShareGroup
} from '#contract/share-workflows.ts';
import { foldText } from '#domain/search-text.ts';
import { userIdOf } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { companyOf, handle } from '../core/handle.ts';
import { forbidden, notFound, Refusal } from '../core/refusal.ts';
import { Conditions, folded } from '../core/conditions.ts';
import { catchUpAll } from './following.ts';
import './tables.ts';
import { pauseWithoutRecipients, type WorkflowRow } from './store.ts';
import {
  deedOf,
  isForAllFolders,
  mayAnswerFor,
  mayChooseRecipients,
  mayManage,
  type Call
} from './workflows.ts';

companyOf(
  'shareContactId',
  (db, id) =>
    db.one<{ company_id: string }>('SELECT company_id FROM share_contacts WHERE id = :id', { id })?.company_id
);
companyOf(
  'shareGroupId',
  (db, id) =>
    db.one<{ company_id: string }>('SELECT company_id FROM share_groups WHERE id = :id', { id })?.company_id
);

const columns = 'id, name, email, version';

function requireChoice(call: Call) {
  if (!mayChooseRecipients(call)) throw forbidden();
}

handle(listShareContacts, (call) => {
  const { db, company, query } = call;
  const { page = 1, limit = 1000, search } = query;
  if (!mayChooseRecipients(call)) return { contacts: [], total: 0, can_manage: false };
  const conditions = new Conditions({ companyId: company.id })
    .add('company_id = :companyId')
    .addWords(search);
  const found = `FROM share_contacts WHERE ${conditions.sql}`;
  return {
    contacts: db.all<ShareContact>(
      `SELECT ${columns} ${found} ORDER BY search_text, id LIMIT :limit OFFSET :skipped`,
      { ...conditions.values, limit, skipped: (page - 1) * limit }
    ),
    total: db.one<{ total: number }>(`SELECT count(*) AS total ${found}`, conditions.values)!.total,
    can_manage: true
  };
});

function findContact(db: Database, companyId: string, id: string | number) {
  const contact = db.one<ShareContact>(
    `SELECT ${columns} FROM share_contacts WHERE id = :id AND company_id = :companyId`,
    { id: Number(id), companyId }
  );
  if (!contact) throw notFound('This contact');
  return contact;
}

const toRow = ({ name, email }: { name: string; email: string }) => ({
  name: name.trim(),
  email: email.trim(),
  search_text: foldText(`${name} ${email}`)
});

function refuseKnown(db: Database, companyId: string, email: string, exceptId = 0) {
  const known = db.one(
    'SELECT 1 FROM share_contacts WHERE company_id = :companyId AND email = :email AND id <> :exceptId',
    {
      companyId,
      email: email.trim(),
      exceptId
    }
  );
  if (known) throw new Refusal(409, 'CONTACT_EXISTS', 'There is a contact with this address');
}

const rulesWith = {
  contact: `SELECT workflow_id FROM share_workflow_contacts WHERE contact_id = :id
    UNION SELECT workflow_id FROM share_workflow_groups JOIN share_group_members USING (group_id) WHERE contact_id = :id`,
  group: 'SELECT workflow_id FROM share_workflow_groups WHERE group_id = :id'
};

/** Whoever changes with whom rules share must be able to do so in each of them. */
function refuseUsed(
  call: Call,
  kind: keyof typeof rulesWith,
  id: number,
  may = (row: WorkflowRow) => mayManage(call, deedOf(row))
) {
  requireChoice(call);
  const rules = call.db.all<WorkflowRow>(`SELECT * FROM share_workflows WHERE id IN (${rulesWith[kind]})`, {
    id
  });
  if (!rules.every(may))
    throw new Refusal(403, 'RULE_FORBIDDEN', 'Rules that you may not change share with this recipient');
  return rules;
}

/**
 * Another address, or another member, is another reach of these rules: from now on they share in the caller's name. Those
 * for all folders stay their maker's: in the name of somebody who sees more they would share more than anybody has meant.
 */
function redirect(call: Call, kind: keyof typeof rulesWith, id: number) {
  const userId = userIdOf(call.caller);
  for (const row of refuseUsed(call, kind, id, (rule) => mayAnswerFor(call, rule))) {
    if (row.created_by === userId || isForAllFolders(deedOf(row))) continue;
    call.db.updateVersion('share_workflows', String(row.id), row.version, { created_by: userId });
  }
}

handle(createShareContact, (call) => {
  const { db, company, body } = call;
  requireChoice(call);
  refuseKnown(db, company.id, body.email);
  db.insert('share_contacts', { company_id: company.id, ...toRow(body) });
  const { id } = db.one<{ id: number }>('SELECT last_insert_rowid() AS id')!;
  return { contact: findContact(db, company.id, id) };
});

handle(updateShareContact, (call) => {
  const { db, company, params, body } = call;
  const { id, email, version } = findContact(db, company.id, params.shareContactId);
  if (body.email.trim() === email) refuseUsed(call, 'contact', id);
  else redirect(call, 'contact', id);
  refuseKnown(db, company.id, body.email, id);
  db.updateVersion('share_contacts', String(id), body.version ?? version, toRow(body));
  catchUpAll(db, company.id);
  return { contact: findContact(db, company.id, id) };
});

handle(deleteShareContact, (call) => {
  const { db, company, params } = call;
  const { id } = findContact(db, company.id, params.shareContactId);
  refuseUsed(call, 'contact', id);
  db.run('DELETE FROM share_contacts WHERE id = :id', { id });
  pauseWithoutRecipients(db, company.id);
});

/** Rules share nothing any more with somebody who was removed from the company. */
during('member.linksEnded', (db, { companyId, userId }) => {
  db.run(
    `DELETE FROM share_contacts
     WHERE company_id = :companyId AND email = (SELECT email FROM users WHERE id = :userId) COLLATE NOCASE`,
    { companyId, userId }
  );
  pauseWithoutRecipients(db, companyId);
});

// ---- Groups

function listGroups(db: Database, companyId: string): ShareGroup[] {
  const members = Map.groupBy(
    db.all<ShareContact & { group_id: number }>(
      `SELECT group_id, share_contacts.id, share_contacts.name, email, share_contacts.version
       FROM share_group_members JOIN share_contacts ON share_contacts.id = contact_id
       WHERE company_id = :companyId ORDER BY search_text`,
      { companyId }
    ),
    ({ group_id }) => group_id
  );
  return db
    .all<Omit<ShareGroup, 'members'>>(
      `SELECT id, name, version FROM share_groups WHERE company_id = :companyId ORDER BY ${folded('name')}, id`,
      { companyId }
    )
    .map((group) => ({
      ...group,
      members: (members.get(group.id) ?? []).map(({ group_id: _group, ...contact }) => contact)
    }));
}

function findGroup(db: Database, companyId: string, id: string | number) {
  const group = listGroups(db, companyId).find((one) => one.id === Number(id));
  if (!group) throw notFound('This group');
  return group;
}

function setMembers(db: Database, companyId: string, groupId: number, contactIds: number[]) {
  db.run('DELETE FROM share_group_members WHERE group_id = :groupId', { groupId });
  for (const id of new Set(contactIds))
    db.insert('share_group_members', { group_id: groupId, contact_id: findContact(db, companyId, id).id });
}

handle(listShareGroups, (call) => ({
  groups: mayChooseRecipients(call) ? listGroups(call.db, call.company.id) : []
}));

handle(createShareGroup, (call) => {
  const { db, company, body } = call;
  requireChoice(call);
  db.insert('share_groups', { company_id: company.id, name: body.name.trim() });
  const { id } = db.one<{ id: number }>('SELECT last_insert_rowid() AS id')!;
  setMembers(db, company.id, id, body.contact_ids);
  return { group: findGroup(db, company.id, id) };
});

handle(updateShareGroup, (call) => {
  const { db, company, params, body } = call;
  const { id, members, version } = findGroup(db, company.id, params.shareGroupId);
  const wanted = new Set(body.contact_ids);
  if (members.length === wanted.size && members.every((one) => wanted.has(one.id)))
    refuseUsed(call, 'group', id);
  else redirect(call, 'group', id);
  db.updateVersion('share_groups', String(id), body.version ?? version, { name: body.name.trim() });
  setMembers(db, company.id, id, body.contact_ids);
  pauseWithoutRecipients(db, company.id);
  catchUpAll(db, company.id);
  return { group: findGroup(db, company.id, id) };
});

handle(deleteShareGroup, (call) => {
  const { db, company, params } = call;
  const { id } = findGroup(db, company.id, params.shareGroupId);
  refuseUsed(call, 'group', id);
  db.run('DELETE FROM share_groups WHERE id = :id', { id });
  pauseWithoutRecipients(db, company.id);
});
