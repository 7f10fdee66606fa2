import { v7 as newId } from 'uuid';
import {
  assignIssue,
  assignIssues,
  cancelEvidenceRequest,
  cancelIssueReminder,
  commentIssue,
  createEvidenceRequest,
  createTask,
  getIssue,
  listIssues,
  recheckIssue,
  resolveIssue,
  scheduleIssueReminder,
  uploadIssueEvidence,
  waiveIssue,
  type IssueDetail,
  type IssueEvent,
  type IssueEvidenceRequest,
  type IssueProof,
  type IssueReminder,
  type PortfolioIssue
} from '#contract/assurance-issues.ts';
import { personSql, userIdOf, type Caller } from '../core/access.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { notFound, Refusal, versionConflict } from '../core/refusal.ts';
import { membersOf } from '../notifications/receivers.ts';
import {
  close,
  hidesDay,
  noteIssueEvent,
  recount,
  refreshPlace,
  requirementsFor,
  type IssueRow
} from './checking.ts';
import { belowSql, findEntity } from './entities.ts';
import { askForEvidence } from './evidence-requests.ts';
import { countIssues } from './portfolios.ts';
import { doubtOf, fileProof, noteProof } from './proofs.ts';
import { planReminder } from './reminders.ts';
import { mayOpen, rememberedIn, seenIn } from './sight.ts';
import { findPortfolio, type PortfolioRow } from './store.ts';

type Asking = { db: Database; caller: Caller; now: string; company: { id: string } };

type Shown = IssueRow & {
  entity_name: string | null;
  entity_type: PortfolioIssue['entity_type'] | null;
  owner_name: string;
  file_name: string | null;
  workspace_id: number | null;
  parent_id: number | null;
};
const shownSql = `
  SELECT i.*, e.display_name AS entity_name, e.entity_type, n.name AS file_name, n.workspace_id, n.parent_id,
    ${personSql('u')} AS owner_name
  FROM portfolio_issues i LEFT JOIN portfolio_entities e ON e.id = i.entity_id LEFT JOIN users u ON u.id = i.owner_id
  LEFT JOIN drive_nodes n ON n.id = i.node_id`;

/** Of a file that the caller may not see, its name, quote and place are left out. */
function showIssues(call: Asking, rows: Shown[]): PortfolioIssue[] {
  const seen = seenIn(
    call,
    { id: rows[0]?.portfolio_id ?? '', company_id: call.company.id },
    rows.map((row) => row.node_id)
  );
  return rows.map((row) => {
    const sees = row.node_id !== null && seen.has(row.node_id);
    return {
      id: row.id,
      version: row.version,
      status: row.status,
      severity: row.severity,
      issue_type: row.issue_type,
      subject: row.subject,
      subject_key: row.subject_key,
      field_key: row.requirement.split(':')[2] ?? '',
      is_blocking: Boolean(row.is_blocking),
      entity_id: row.entity_id ?? '',
      entity_name: row.entity_name ?? '',
      entity_type: row.entity_type ?? '',
      owner_id: row.owner_id ?? '',
      owner_name: row.owner_name,
      due_at: hidesDay(row, seen) ? null : row.due_at,
      verification_status: row.verification,
      source_name: sees ? (row.file_name ?? '') : '',
      source_page_number: sees ? row.page : 0,
      source_quote: sees ? row.quote : '',
      source: sees
        ? {
            document_record_id: String(row.node_id),
            workspace_id: String(row.workspace_id),
            parent_node_id: row.parent_id === null ? null : String(row.parent_id),
            content_version_id: String(row.content ?? ''),
            bounding_boxes: JSON.parse(row.boxes) as unknown[]
          }
        : null,
      details: { description: row.description },
      created_at: row.created_at,
      closed_at: row.closed_at
    };
  });
}

// ---- Lists

/** An index has them so: what is due first, and of one day what weighs most. */
const openOrder = "coalesce(i.due_at, '9'), instr('critical error warning info', i.severity), i.id";

export function readIssues(
  call: Asking,
  portfolioId: string,
  {
    view,
    entityId,
    offset = 0,
    limit = 200
  }: { view: 'open' | 'deadlines' | 'completed'; entityId?: string; offset?: number; limit?: number }
) {
  const wanted = new Conditions().add('i.portfolio_id = ?', portfolioId);
  wanted.add(view === 'completed' ? 'i.closed_at IS NOT NULL' : 'i.closed_at IS NULL');
  if (view === 'deadlines') wanted.add("i.issue_type IN ('expired', 'expiring')");
  wanted.add(`i.entity_id IN (${belowSql('?')})`, entityId);
  const rows = call.db.all<Shown>(
    `${shownSql} WHERE ${wanted.sql} ORDER BY ${view === 'completed' ? 'i.closed_at DESC, i.id DESC' : openOrder}
     LIMIT :most OFFSET :offset`,
    { ...wanted.values, most: limit + 1, offset }
  );
  const shown = showIssues(call, rows.slice(0, limit));
  // Among the others its place would tell a day that is hidden.
  const hasHiddenDay = ({ due_at: due }: PortfolioIssue, at: number) =>
    view !== 'completed' && due === null && rows[at]!.due_at !== null;
  return {
    items: [
      ...shown.filter((issue, at) => !hasHiddenDay(issue, at)),
      ...shown.filter(hasHiddenDay).toSorted((one, other) => one.id.localeCompare(other.id))
    ],
    next_cursor: rows.length > limit ? String(offset + limit) : ''
  };
}

handle(listIssues, (call) => {
  const { db, query } = call;
  const portfolio = findPortfolio(call);
  const { view, entity_id: entityId, cursor, limit } = query;
  if (cursor && !/^\d{1,7}$/.test(cursor))
    throw new Refusal(400, 'INVALID_CURSOR', 'This list has no such place');
  return {
    ...readIssues(call, portfolio.id, { view, entityId, offset: Number(cursor ?? 0), limit }),
    has_requirements: requirementsFor(db, portfolio).size > 0,
    counts: countIssues(db, portfolio.id)
  };
});

// ---- One issue

type OnIssue = Asking & { params: { issueId: string } };

function findIssue(call: OnIssue) {
  const { db, company, params } = call;
  const row = db.one<IssueRow>('SELECT * FROM portfolio_issues WHERE id = :id AND company_id = :companyId', {
    id: params.issueId,
    companyId: company.id
  });
  // Support staff see those of the portfolio that they were let into.
  if (!row || !mayOpen(call, row.portfolio_id)) throw notFound('This task');
  return row;
}

function showDetail(call: OnIssue): IssueDetail {
  const { db, params } = call;
  const { issueId: id } = params;
  const [issue] = showIssues(call, db.all<Shown>(`${shownSql} WHERE i.id = :id`, { id }));
  const names = (ids: string[]) =>
    db.all<{ id: string; name: string }>(
      `SELECT id, ${personSql()} AS name FROM users
       WHERE id IN (SELECT value FROM json_each(:ids)) ORDER BY name`,
      { ids: JSON.stringify(ids) }
    );
  const reminders = db.all<Omit<IssueReminder, 'recipients'> & { recipients: string }>(
    'SELECT id, version, remind_at, recipients FROM issue_reminders WHERE issue_id = :id ORDER BY remind_at',
    { id }
  );
  return {
    issue: issue!,
    reminders: reminders.map((reminder) => ({
      ...reminder,
      recipients: names(JSON.parse(reminder.recipients) as string[])
    })),
    evidence_requests: db.all<IssueEvidenceRequest>(
      `SELECT id, recipient_email, recipient_name, created_at, status, received_at FROM evidence_requests
       WHERE issue_id = :id ORDER BY created_at DESC, id`,
      { id }
    ),
    proofs: showProofs(call),
    events: listEvents(call)
  };
}

function listEvents(call: OnIssue): IssueEvent[] {
  const rows = call.db.all<IssueEvent & { node_id: number | null }>(
    `SELECT issue_events.id, at, ${personSql()} AS user_name, action, comment, node_id
     FROM issue_events LEFT JOIN users ON users.id = user_id WHERE issue_id = :id ORDER BY issue_events.id`,
    { id: call.params.issueId }
  );
  const known = rememberedIn(
    call,
    { id: findIssue(call).portfolio_id, company_id: call.company.id },
    rows.map((row) => row.node_id)
  );
  return rows.map(({ node_id: nodeId, ...event }) =>
    nodeId === null || known.has(nodeId) ? event : { ...event, comment: '' }
  );
}

type ProofRow = {
  node_id: number;
  name: string;
  workspace_id: number;
  parent_id: number | null;
  at: string;
  sender: string;
  state: IssueProof['state'];
  link_id: string | null;
  link_version: number | null;
  starts_on: string | null;
};

function showProofs(call: OnIssue): IssueProof[] {
  const rows = call.db.all<ProofRow>(
    `SELECT p.node_id, n.name, n.workspace_id, n.parent_id, p.at, p.sender, p.state, l.id AS link_id,
       l.version AS link_version, r.activate_at AS starts_on
     FROM issue_proofs p JOIN portfolio_issues i ON i.id = p.issue_id JOIN drive_nodes n ON n.id = p.node_id
     LEFT JOIN portfolio_links l ON l.portfolio_id = i.portfolio_id AND l.node_id = p.node_id AND l.entity_id = i.entity_id
     LEFT JOIN portfolio_renewals r ON r.node_id = p.node_id AND r.entity_id = i.entity_id AND r.state = 'waiting'
     WHERE p.issue_id = :id ORDER BY p.at`,
    { id: call.params.issueId }
  );
  const issue = findIssue(call);
  const seen = seenIn(
    call,
    { id: issue.portfolio_id, company_id: call.company.id },
    rows.map((row) => row.node_id)
  );
  return rows
    .filter((row) => seen.has(row.node_id))
    .map((row) => ({
      document_record_id: String(row.node_id),
      name: row.name,
      workspace_id: String(row.workspace_id),
      parent_node_id: row.parent_id === null ? null : String(row.parent_id),
      at: row.at,
      from: row.sender,
      state: row.state,
      doubt: row.state === 'waiting' ? doubtOf(call.db, issue, row.node_id, call.now) : null,
      starts_on: row.starts_on,
      link: row.link_id === null ? null : { id: row.link_id, version: row.link_version! }
    }));
}

handle(getIssue, (call) => {
  findIssue(call);
  return showDetail(call);
});

/** Whoever changes an issue has seen it as it is now, and it is still open. */
function findOpen(call: OnIssue, expectedVersion: number) {
  const issue = findIssue(call);
  if (issue.version !== expectedVersion) throw versionConflict();
  if (issue.closed_at) throw new Refusal(409, 'ISSUE_CLOSED', 'This task is settled already');
  return issue;
}

/** Each change of an issue, whatever it is, is seen by whoever looks at an older one. */
const touch = (db: Database, id: string) =>
  db.run('UPDATE portfolio_issues SET version = version + 1 WHERE id = :id', { id });

function readMember(db: Database, companyId: string, userId: string) {
  if (!userId) return null;
  if (!membersOf(db, companyId).includes(userId)) throw notFound('This person');
  return userId;
}

function readMoment(text: string) {
  if (!text) return null;
  const moment = new Date(text);
  if (Number.isNaN(moment.getTime())) throw new Refusal(400, 'INVALID_TIME', 'This is no time');
  return moment.toISOString();
}

const nameOfUser = (db: Database, id: string | null) =>
  id === null
    ? ''
    : db.one<{ name: string }>(`SELECT ${personSql()} AS name FROM users WHERE id = :id`, { id })!.name;

handle(createTask, (call) => {
  const { db, company, caller, body, now } = call;
  const portfolio = findPortfolio(call);
  const entity = body.entity_id ? findEntity(db, portfolio.id, body.entity_id) : undefined;
  const subject = body.summary.trim();
  if (!subject) throw new Refusal(400, 'SUMMARY_REQUIRED', 'A task needs a name');
  const id = newId();
  db.insert('portfolio_issues', {
    id,
    company_id: company.id,
    portfolio_id: portfolio.id,
    entity_id: entity?.id,
    building_id: entity?.building_id,
    status: 'open',
    severity: 'info',
    issue_type: 'manual_task',
    subject,
    description: body.description.trim(),
    owner_id: readMember(db, company.id, body.owner_id ?? ''),
    due_at: readMoment(body.due_at),
    created_at: now
  });
  noteIssueEvent(db, id, { at: now, action: 'created', userId: userIdOf(caller) });
  if (entity) recount(db, entity.building_id);
  return { issue: showDetail({ ...call, params: { issueId: id } }).issue };
});

handle(assignIssues, (call) => {
  const { db, company, caller, body, now } = call;
  const portfolio = findPortfolio(call);
  const owner = readMember(db, company.id, body.owner_id);
  const dueAt = readMoment(body.due_at);
  const { issue_ids: ids, expected_versions: versions } = body.selection;
  let succeeded = 0;
  for (const id of new Set(ids)) {
    const isDone = db.run(
      `UPDATE portfolio_issues SET owner_id = :owner, due_at = coalesce(:dueAt, due_at), version = version + 1
       WHERE id = :id AND portfolio_id = :portfolioId AND version = :version AND closed_at IS NULL`,
      { id, owner, dueAt, portfolioId: portfolio.id, version: versions[id] ?? null }
    );
    if (!isDone) continue;
    succeeded += 1;
    noteIssueEvent(db, id, {
      at: now,
      action: 'assigned',
      userId: userIdOf(caller),
      comment: nameOfUser(db, owner)
    });
  }
  return { succeeded_count: succeeded, selected_count: new Set(ids).size };
});

handle(assignIssue, (call) => {
  const { db, company, caller, body, now } = call;
  const issue = findOpen(call, body.expected_version);
  const owner = readMember(db, company.id, body.owner_id);
  const seen = seenIn(call, { id: issue.portfolio_id, company_id: company.id }, [issue.node_id]);
  db.update('portfolio_issues', issue.id, {
    owner_id: owner,
    // Whoever doesn't see the day hasn't taken it away.
    due_at: readMoment(body.due_at) ?? (hidesDay(issue, seen) ? issue.due_at : null),
    version: issue.version + 1
  });
  noteIssueEvent(db, issue.id, {
    at: now,
    action: 'assigned',
    userId: userIdOf(caller),
    comment: nameOfUser(db, owner)
  });
  return showDetail(call);
});

for (const [endpoint, status] of [
  [resolveIssue, 'resolved'],
  [waiveIssue, 'waived']
] as const) {
  handle(endpoint, (call) => {
    const { db, caller, body, now } = call;
    const issue = findOpen(call, body.expected_version);
    const by = { userId: userIdOf(caller), comment: body.comment.trim() };
    close(db, issue, { status, resolution_code: body.resolution_code }, now, by);
    if (issue.building_id) recount(db, issue.building_id);
    return showDetail(call);
  });
}

handle(commentIssue, (call) => {
  const { db, caller, body, now } = call;
  const issue = findIssue(call);
  const comment = body.comment.trim();
  if (!comment) throw new Refusal(400, 'COMMENT_REQUIRED', 'A comment says something');
  noteIssueEvent(db, issue.id, { at: now, action: 'commented', userId: userIdOf(caller), comment });
  touch(db, issue.id);
  return showDetail(call);
});

handle(recheckIssue, (call) => {
  const issue = findIssue(call);
  if (issue.entity_id) refreshPlace(call.db, issue.entity_id, call.now);
  return showDetail(call);
});

handle(scheduleIssueReminder, (call) => {
  const { db, company, caller, body, now } = call;
  const issue = findOpen(call, body.expected_issue_version);
  const remindAt = readMoment(body.remind_at)!;
  if (remindAt <= now) throw new Refusal(422, 'TIME_PASSED', 'This time has passed');
  const recipients = body.recipient_user_ids.map((id) => readMember(db, company.id, id));
  const id = newId();
  db.insert('issue_reminders', {
    id,
    issue_id: issue.id,
    remind_at: remindAt,
    recipients: JSON.stringify([...new Set(recipients)]),
    created_by: userIdOf(caller)
  });
  planReminder(db, company.id, { id, remind_at: remindAt });
  noteIssueEvent(db, issue.id, { at: now, action: 'reminder_set', userId: userIdOf(caller) });
  touch(db, issue.id);
  return showDetail(call);
});

handle(cancelIssueReminder, (call) => {
  const { db, caller, params, body, now } = call;
  const issue = findOpen(call, body.expected_issue_version);
  const gone = db.run(
    'DELETE FROM issue_reminders WHERE id = :id AND issue_id = :issueId AND version = :version',
    {
      id: params.reminderId,
      issueId: issue.id,
      version: body.expected_reminder_version
    }
  );
  if (!gone) throw notFound('This reminder');
  noteIssueEvent(db, issue.id, {
    at: now,
    action: 'reminder_cancelled',
    userId: userIdOf(caller),
    comment: body.comment
  });
  touch(db, issue.id);
  return showDetail(call);
});

handle(createEvidenceRequest, (call) => {
  const { db, caller, body, now } = call;
  const issue = findOpen(call, body.expected_issue_version);
  const address = askForEvidence(call, issue, body);
  noteIssueEvent(db, issue.id, {
    at: now,
    action: 'evidence_requested',
    userId: userIdOf(caller),
    comment: [body.recipient_name.trim(), body.recipient_email].filter(Boolean).join(', ')
  });
  touch(db, issue.id);
  return { upload_url: address, ...showDetail(call) };
});

handle(cancelEvidenceRequest, (call) => {
  const { db, caller, params, now } = call;
  const issue = findIssue(call);
  const changed = db.run(
    "UPDATE evidence_requests SET status = 'cancelled' WHERE id = :id AND issue_id = :issueId AND status <> 'cancelled'",
    { id: params.requestId, issueId: issue.id }
  );
  if (changed) {
    noteIssueEvent(db, issue.id, { at: now, action: 'request_cancelled', userId: userIdOf(caller) });
    touch(db, issue.id);
  }
  return showDetail(call);
});

handle(uploadIssueEvidence, (call) => {
  const { db, caller, uploads, body, now } = call;
  const issue = findOpen(call, body.expected_version);
  const [file] = uploads;
  if (!file) throw new Refusal(400, 'FILE_REQUIRED', 'There is no file');
  const userId = userIdOf(caller) ?? null;
  const nodeId = fileProof(db, { portfolio: portfolioOf(db, issue), issue, file, now }, { userId });
  noteProof(db, issue, now, { userId: userId ?? undefined, nodeId });
  touch(db, issue.id);
  return showDetail(call);
});

const portfolioOf = (db: Database, issue: IssueRow) =>
  db.one<PortfolioRow>('SELECT * FROM portfolios WHERE id = :id', { id: issue.portfolio_id })!;
