import { v7 as newId } from 'uuid';
import { drivePermission } from '#contract/drive.ts';
import {
  announceReceivedShares,
  createReceivedRule,
  deleteReceivedRule,
  getReceivedContent,
  getReceivedInsights,
  getReceivedShare,
  getReceivedSummary,
  listReceivedRules,
  listReceivedShares,
  saveReceivedShare,
  seeReceivedShare,
  updateReceivedRule,
  type ReceivedShare,
  type ReceivedShareRule
} from '#contract/share-received.ts';
import { foldText } from '#domain/search-text.ts';
import { logoUrlOf } from '../company/logo.ts';
import { holdsAny, listCompanyAccess, personSql, type Caller, type User } from '../core/access.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { companyOf, FileAnswer, handle, handleSlowly, type Call } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { findNode, findTarget, nameFor, showNode, visitOf, wayTo, whereIs } from '../drive/nodes.ts';
import { readFile } from '../drive/texts.ts';
import { settleNotifications } from '../notifications/notify.ts';
import {
  fileWaiting,
  isOpen,
  linkOf,
  noticeKeyOf,
  saveReceived,
  type ReceivedRow,
  type RuleRow
} from './receiving.ts';
import { markedFile } from './watermark.ts';

const { write } = drivePermission;

companyOf(
  'receivedId',
  (db, id) => db.one<ReceivedRow>('SELECT company_id FROM received_shares WHERE id = :id', { id })?.company_id
);
companyOf(
  'receivedRuleId',
  (db, id) => db.one<RuleRow>('SELECT company_id FROM received_rules WHERE id = :id', { id })?.company_id
);

type ShownRow = ReceivedRow & {
  company_name: string;
  source_name: string;
  person_name: string;
  person_email: string | null;
  is_new: number;
};

const receivedSql = `
  SELECT received.*, companies.name AS company_name, sources.name AS source_name,
    ${personSql()} AS person_name, users.email AS person_email,
    seen.user_id IS NULL AS is_new
  FROM received_shares received
  JOIN companies ON companies.id = received.company_id JOIN companies sources ON sources.id = source_company_id
  LEFT JOIN users ON users.id = shared_by
  LEFT JOIN received_seen seen ON seen.received_id = received.id AND seen.user_id = :userId`;

const show = (db: Database, row: ShownRow, now: string): ReceivedShare => {
  const canRead = isOpen(db, row, now);
  return {
    id: row.id,
    company_id: row.company_id,
    company_name: row.company_name,
    document: {
      name: row.name,
      type: row.type,
      mime_type: row.mime_type,
      size_bytes: row.size,
      is_google_native: false,
      is_generated: Boolean(row.is_generated),
      google_drive_mime: '',
      can_save: canRead && Boolean(row.can_save),
      can_store_copy: canRead && Boolean(row.can_store_copy)
    },
    has_file: canRead,
    source_company: {
      id: row.source_company_id,
      name: row.source_name,
      email: '',
      logo_url: logoUrlOf(db, row.source_company_id)
    },
    shared_by: {
      id: row.shared_by ?? '',
      name: row.person_name,
      email: row.person_email ?? '',
      logo_url: ''
    },
    message: row.message,
    shared_at: row.shared_at,
    is_new: Boolean(row.is_new),
    saved_node_id: row.saved_node_id === null ? null : String(row.saved_node_id)
  };
};

/** The companies of the user where he works with documents, or the one of them that is asked for. */
function companiesOf({ db, caller, now }: { db: Database; caller: Caller; now: string }, companyId?: string) {
  const companies = listCompanyAccess(db, caller, now, companyId);
  return JSON.stringify(
    companies.filter(({ permissions }) => holdsAny(permissions, ['archive-document'])).map(({ id }) => id)
  );
}
const inCompanies = 'received.company_id IN (SELECT value FROM json_each(:companies))';

handle(listReceivedShares, (call) => {
  const { db, user, query, now } = call;
  const { page = 1, limit = 25 } = query;
  const people = { companies: companiesOf(call, query.company_id), userId: user.id };
  const { sql, values } = new Conditions(people)
    .add(inCompanies)
    .add('source_company_id = ?', query.source_company_id)
    .add('shared_by = ?', query.shared_by_id)
    .add('instr(search_name, ?) > 0', foldText(query.q ?? ''))
    .add('is_new', query.status === 'new' || query.unread_only)
    .add('saved_node_id IS NOT NULL', query.status === 'saved');
  const found = `FROM (${receivedSql}) received WHERE ${sql}`;
  const { total } = db.one<{ total: number }>(`SELECT count(*) AS total ${found}`, values)!;
  const rows = db.all<ShownRow>(
    `SELECT * ${found} ORDER BY shared_at DESC, id DESC LIMIT :limit OFFSET :offset`,
    {
      ...values,
      limit,
      offset: (page - 1) * limit
    }
  );
  const facet = (id: string, name: string) =>
    db.all<{ id: string; name: string }>(
      `SELECT DISTINCT ${id} AS id, ${name} AS name FROM (${receivedSql}) received
       WHERE ${inCompanies} AND ${id} IS NOT NULL ORDER BY name LIMIT 200`,
      people
    );
  return {
    items: rows.map((row) => show(db, row, now)),
    total,
    page,
    limit,
    has_more: page * limit < total,
    facets: { companies: facet('source_company_id', 'source_name'), users: facet('shared_by', 'person_name') }
  };
});

const mostAnnounced = 3;

handle(getReceivedSummary, (call) => {
  const { db, user, query, now } = call;
  const values = { companies: companiesOf(call, query.company_id), userId: user.id };
  const companies = db.all<{ id: string; name: string; count: number; new_count: number }>(
    `SELECT source_company_id AS id, source_name AS name, count(*) AS count, sum(is_new) AS new_count
     FROM (${receivedSql}) received WHERE ${inCompanies} GROUP BY source_company_id ORDER BY max(shared_at) DESC`,
    values
  );
  const news = db.all<ShownRow & { waiting: number }>(
    `SELECT *, count(*) OVER () AS waiting FROM (${receivedSql}) received
     WHERE ${inCompanies} AND is_new AND id > coalesce(
       (SELECT through FROM received_announced_in WHERE user_id = :userId AND company_id = received.company_id), '')
     ORDER BY id DESC LIMIT ${mostAnnounced}`,
    values
  );
  const sum = (key: 'count' | 'new_count') => companies.reduce((total, company) => total + company[key], 0);
  return {
    total: sum('count'),
    new_count: sum('new_count'),
    company_count: companies.length,
    companies: companies.map((company) => ({ ...company, logo_url: logoUrlOf(db, company.id) })),
    announcement_count: news[0]?.waiting ?? 0,
    announcements: news.map((row) => show(db, row, now)),
    announcement_through: news[0]?.id ?? ''
  };
});

/** Ids grow with time, so the newest one that was shown stands for all before it. */
handle(announceReceivedShares, (call) => {
  const { db, user, body } = call;
  db.run(
    `INSERT INTO received_announced_in (user_id, company_id, through)
     SELECT :userId, value, :through FROM json_each(:companies) WHERE true
     ON CONFLICT (user_id, company_id) DO UPDATE SET through = max(through, :through)`,
    { userId: user.id, through: body.through, companies: companiesOf(call, body.company_id) }
  );
});

function findReceived({ db, params, user }: { db: Database; params: { receivedId: string }; user: User }) {
  const row = db.one<ShownRow>(`${receivedSql} WHERE received.id = :id`, {
    id: params.receivedId,
    userId: user.id
  });
  if (!row) throw notFound('This document');
  return row;
}

handle(getReceivedShare, (call) => show(call.db, findReceived(call), call.now));

const inlineTypes = /^(application\/pdf|image\/(png|jpeg|gif|webp|bmp))$/;

handleSlowly(getReceivedContent, async (call) => {
  const { service, db, query, now } = call;
  const row = findReceived(call);
  refuseWithdrawn(db, row, now);
  if (query.download && !row.can_save) {
    throw new Refusal(403, 'DOWNLOAD_FORBIDDEN', 'The sender allows only looking at it');
  }
  const content = linkOf(db, row)?.watermark
    ? await markedFile(service, row, row.source_name)
    : { hash: row.hash };
  return new FileAnswer(row.name, row.mime_type, content, !query.download && inlineTypes.test(row.mime_type));
});

function refuseWithdrawn(db: Database, row: ReceivedRow, now: string) {
  if (!isOpen(db, row, now))
    throw new Refusal(410, 'SHARE_WITHDRAWN', 'The sender has taken this document back');
}

handleSlowly(getReceivedInsights, async (call) => {
  const row = findReceived(call);
  refuseWithdrawn(call.db, row, call.now);
  const { status, facts } = await readFile(call.service, row);
  if (!facts) return { status, extracted: {}, extracted_data: {} };
  const { number, ...extracted } = facts;
  return { status, extracted: { ...extracted, invoice_number: number }, extracted_data: {} };
});

handle(seeReceivedShare, (call) => {
  const row = findReceived(call);
  call.db.run('INSERT OR IGNORE INTO received_seen (user_id, received_id) VALUES (:userId, :id)', {
    userId: call.user.id,
    id: row.id
  });
  settleNotifications(call.db, call.user.id, noticeKeyOf(row.id), call.now);
});

handle(saveReceivedShare, (call) => {
  const row = findReceived(call);
  refuseWithdrawn(call.db, row, call.now);
  const visit = visitOf(call);
  return { node: showNode(visit, saveReceived(visit, row, call.body.parent_node_id)) };
});

// ---- Rules

function showRule(reader: Parameters<typeof visitOf>[0], rule: RuleRow): ReceivedShareRule {
  const { db } = reader;
  const named = (table: 'companies' | 'users', id: string | null) => {
    const name = table === 'companies' ? 'name' : personSql();
    return id
      ? (db.one<{ id: string; name: string }>(`SELECT id, ${name} AS name FROM ${table} WHERE id = :id`, {
          id
        }) ?? null)
      : null;
  };
  const visit = visitOf(reader);
  const place = visit.viewer.rightsOn(rule.parent_node_id);
  // Of a folder that he may not see, the caller learns neither its name nor where it lies.
  const name = nameFor(visit, rule.parent_node_id);
  const way = place ? wayTo(visit, place).filter(({ parent_id: parentId }) => parentId !== null) : [];
  return {
    id: rule.id,
    name: rule.name,
    source_company_id: rule.source_company_id,
    shared_by_id: rule.shared_by_id,
    company_id: rule.company_id,
    workspace_id: String(place?.workspace.id ?? 0),
    parent_node_id: String(rule.parent_node_id),
    is_active: Boolean(rule.is_active),
    paused_reason: rule.paused_reason,
    priority: rule.priority,
    version: rule.version,
    source_company: named('companies', rule.source_company_id),
    shared_by: named('users', rule.shared_by_id),
    company: named('companies', rule.company_id)!,
    workspace: { id: String(place?.workspace.id ?? 0), name: (name && place?.workspace.name) || '' },
    folder: {
      id: String(rule.parent_node_id),
      name,
      path: way.map((folder) => folder.name).join(' / ')
    }
  };
}

handle(listReceivedRules, (call) =>
  call.db
    .all<RuleRow>(
      `SELECT * FROM received_rules WHERE company_id IN (SELECT value FROM json_each(:companies))
       ORDER BY company_id, priority, id`,
      { companies: companiesOf(call, call.query.company_id) }
    )
    .map((rule) => showRule(call, rule))
);

type RuleCall = Call<typeof createReceivedRule> | Call<typeof updateReceivedRule>;

/** All that a rule names must fit together, and whoever makes it must be able to do by hand what it does. */
function readRule(call: RuleCall) {
  const { body, company } = call;
  if (!body.source_company_id && !body.shared_by_id) {
    throw new Refusal(400, 'RULE_CONDITION_REQUIRED', 'A rule needs a company or a person that sends');
  }
  const folder = findTarget(visitOf(call), body.parent_node_id);
  const { workspace } = folder;
  if (
    workspace.company_id !== company.id ||
    body.company_id !== company.id ||
    String(workspace.id) !== body.workspace_id
  ) {
    throw new Refusal(
      400,
      'RULE_DESTINATION_INVALID',
      'This folder does not lie in the chosen drive and company'
    );
  }
  return {
    name: body.name.trim(),
    source_company_id: body.source_company_id,
    shared_by_id: body.shared_by_id,
    company_id: company.id,
    parent_node_id: folder.row.id,
    is_active: body.is_active
  };
}

const findRule = (db: Database, id: string) =>
  db.one<RuleRow>('SELECT * FROM received_rules WHERE id = :id', { id })!;

handle(createReceivedRule, (call) => {
  const { db, user, now, company, body } = call;
  const id = newId();
  const { last } = db.one<{ last: number }>(
    'SELECT coalesce(max(priority), 0) AS last FROM received_rules WHERE company_id = :companyId',
    { companyId: company.id }
  )!;
  const priority = body.priority ?? last + 1;
  db.insert('received_rules', { id, ...readRule(call), priority, created_by: user.id, created_at: now });
  return showRule(call, findRule(db, id));
});

handle(updateReceivedRule, (call) => {
  const { db, user, params, body } = call;
  const rule = findRule(db, params.receivedRuleId);
  const priority = body.priority ?? rule.priority;
  // From now on it files with the rights of whoever has checked it last.
  const changes = {
    ...readRule(call),
    priority,
    created_by: user.id,
    ...(body.is_active && { paused_reason: '' })
  };
  db.updateVersion('received_rules', rule.id, body.version ?? rule.version, changes);
  if (body.is_active && rule.paused_reason) fileWaiting(db, rule);
  return showRule(call, findRule(db, rule.id));
});

handle(deleteReceivedRule, (call) => {
  const rule = findRule(call.db, call.params.receivedRuleId);
  const place = whereIs(call.db, rule.parent_node_id);
  // Whoever could have made it may end it; where its folder is gone, anybody.
  if (place && !place.isTrashed) findNode(visitOf(call), rule.parent_node_id, write);
  call.db.run('DELETE FROM received_rules WHERE id = :id', { id: rule.id });
});
