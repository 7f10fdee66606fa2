import { parseDate } from '@internationalized/date';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { v7 as newId } from 'uuid';
import type { IssueType, PortfolioIssue } from '#contract/assurance-issues.ts';
import type { PortfolioRequirement } from '#contract/assurance-rulebooks.ts';
import { namesakesIn } from '#documents/property/types.ts';
import { readDay } from '#documents/reading/days.ts';
import { findCatalogueEntry } from '#domain/property-requirements.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { during } from '../core/events.ts';
import { defineJob, growingPauses, startJob } from '../core/jobs.ts';
import { followStatus, hasLeft, type EntityRow } from './entities.ts';
import { isCountedSql, isInForceSql, lastDay, settleFields, type FieldRow, type Upcoming } from './fields.ts';
import { goesOn } from './scope.ts';
import { configurationOf, type PortfolioRow } from './store.ts';

/** What a place lacks, or what ends there soon. */
type Finding = Pick<PortfolioIssue, 'severity' | 'issue_type' | 'is_blocking' | 'subject' | 'subject_key'> & {
  requirement: string;
  facts: string;
  /** The day that it is about. */
  day: string;
  field?: FieldRow;
};

/** Two checklists that ask for the same thing ask once. */
const keyOf = ({
  requirement_type: type,
  document_category: category,
  field_key: field
}: PortfolioRequirement) => `${type}:${category}:${field}`;

/** With the types whose papers prove it, its own first. */
type Asked = PortfolioRequirement & { types: string[] };

/** Each of them tells the same in a field of its own. */
export const fieldsOf = ({ field_key: key, document_category: category, types }: Asked) =>
  types.map((type) => type + key.slice(category.length));

/** All that the applied checklists of a country ask for; of two that ask for the same, the one that warns first. */
export function requirementsFor(db: Database, portfolio: PortfolioRow): Map<string, Asked> {
  const { company_id: companyId, country_code: country } = portfolio;
  const books = db.all<{ requirements: string }>(
    `SELECT requirements FROM rulebooks
     WHERE company_id = :companyId AND country_code = :country AND status = 'active' ORDER BY created_at, id`,
    { companyId, country }
  );
  const wanted = books.flatMap((book) => JSON.parse(book.requirements) as PortfolioRequirement[]);
  const namesakesOf = namesakesIn(configurationOf(portfolio).document_types, (key) =>
    wanted.some(({ document_category: category }) => category === key)
  );
  const requirements = new Map<string, Asked>();
  for (const asked of wanted) {
    const known = requirements.get(keyOf(asked));
    requirements.set(
      keyOf(asked),
      known
        ? {
            ...known,
            entity_types: [...new Set([...known.entity_types, ...asked.entity_types])],
            deadline_obligation_type: known.deadline_obligation_type || asked.deadline_obligation_type,
            expiry_warning_days: Math.max(known.expiry_warning_days ?? 0, asked.expiry_warning_days ?? 0)
          }
        : { ...asked, types: [asked.document_category, ...namesakesOf(asked.document_category)] }
    );
  }
  return requirements;
}

/**
 * Brings one place up to date: what counts there, what it lacks, and its building's figures. Everything that changes a
 * place ends with this.
 */
export function refreshPlace(
  db: Database,
  entityId: string,
  now: string,
  known?: { portfolio: PortfolioRow; requirements: Map<string, Asked> },
  /** Whose decision may end issues here. */
  userId?: string
) {
  const entity = db.one<EntityRow>('SELECT * FROM portfolio_entities WHERE id = :entityId', { entityId });
  if (!entity) return;
  const portfolio =
    known?.portfolio ??
    db.one<PortfolioRow>('SELECT * FROM portfolios WHERE id = :id', { id: entity.portfolio_id })!;
  if (entity.status === 'active' && hasLeft(entity, now)) {
    entity.status = 'archived';
    db.update('portfolio_entities', entity.id, { status: entity.status, version: entity.version + 1 });
    if (followStatus(db, entity, entity.status)) checkLater(db, portfolio);
  }
  const upcoming = settleFields(db, portfolio, entity, now);
  const requirements = known?.requirements ?? requirementsFor(db, portfolio);
  compare(db, entity, entity.status === 'active' ? requirements : new Map(), upcoming, now, userId);
  if (!known) recount(db, entity.building_id);
}

function compare(
  db: Database,
  entity: EntityRow,
  requirements: Map<string, Asked>,
  upcoming: Map<string, Upcoming[]>,
  now: string,
  userId?: string
) {
  const fields = new Map(
    db
      .all<FieldRow>('SELECT * FROM portfolio_fields WHERE entity_id = :id', { id: entity.id })
      .map((field) => [field.field_key, field])
  );
  const papers = new Set(
    db
      .all<{ category: string }>(
        `SELECT DISTINCT d.category FROM portfolio_links l
         JOIN portfolio_documents d ON d.portfolio_id = l.portfolio_id AND d.node_id = l.node_id
         WHERE l.entity_id = :id AND ${isInForceSql('d')} AND ${isCountedSql('l')} AND NOT EXISTS (
           SELECT 1 FROM portfolio_renewals r
           WHERE r.entity_id = l.entity_id AND r.node_id = l.node_id AND r.state <> 'active'
         )`,
        { id: entity.id }
      )
      .map(({ category }) => category)
  );
  const open = new Map(
    db
      .all<IssueRow>(
        `SELECT * FROM portfolio_issues WHERE entity_id = :id AND closed_at IS NULL AND requirement <> ''`,
        { id: entity.id }
      )
      .map((issue) => [issue.requirement, issue])
  );
  const today = dayOf(now);
  for (const [key, requirement] of requirements) {
    if (!requirement.entity_types.includes(entity.entity_type)) continue;
    const issue = open.get(key);
    open.delete(key);
    const finding = judge(requirement, { fields, papers, upcoming, today });
    if (finding) keep(db, entity, issue, { ...finding, requirement: key }, now);
    else fulfil(db, entity, issue, key, now, userId);
  }
  // Nothing asks for these any more.
  for (const issue of open.values()) close(db, issue, { status: 'superseded', resolution_code: '' }, now);
}

type State = {
  fields: Map<string, FieldRow>;
  papers: Set<string>;
  upcoming: Map<string, Upcoming[]>;
  today: string;
};

/** Of several types the later day holds. */
function findField(requirement: Asked, { fields }: State) {
  const own = fields.get(requirement.field_key);
  if (own?.state === 'not_applicable') return own;
  const [latest] = fieldsOf(requirement)
    .flatMap((key) => fields.get(key) ?? [])
    .filter(({ value }) => value !== 'null')
    .toSorted((one, other) => Number(one.value < other.value) - Number(one.value > other.value));
  return latest ?? own;
}

function judge(requirement: Asked, state: State): Omit<Finding, 'requirement'> | undefined {
  const { papers, upcoming, today } = state;
  const entry = findCatalogueEntry(requirement);
  const is_blocking = entry?.isBlocking ?? false;
  const of = (
    issue_type: IssueType,
    severity: Finding['severity'],
    facts: string,
    more: Partial<Finding> = {}
  ) => ({
    issue_type,
    severity,
    facts: `${issue_type} ${facts}`.trim(),
    day: '',
    is_blocking,
    subject: requirement.label,
    subject_key: entry?.key ?? '',
    ...more
  });
  const field = requirement.field_key ? findField(requirement, state) : undefined;
  if (field?.state === 'not_applicable') return;
  const isPaper = requirement.requirement_type === 'document';
  if (isPaper && !requirement.types.some((type) => papers.has(type)))
    return of('missing_document', is_blocking ? 'error' : 'warning', '');
  if (!requirement.field_key) return;
  const value = field && (JSON.parse(field.value) as unknown);
  if (value === null || value === undefined) {
    if (field?.state === 'conflict')
      return of('conflicting_value', 'warning', field.value_id ?? '', { field });
    return of('missing_value', 'info', '', field && { field });
  }
  // A field that was made a text since may hold one.
  const isDay = typeof value === 'string' && value !== '' && readDay(value) === value;
  if (!isDay || !requirement.deadline_obligation_type) return;
  // The next paper is there already, and begins before this one ends.
  const end = lastDay(value, upcoming.get(field!.field_key) ?? []);
  const warnsFrom = parseDate(end)
    .subtract({ days: requirement.expiry_warning_days ?? 0 })
    .toString();
  if (end < today) return of('expired', is_blocking ? 'critical' : 'error', end, { day: end, field });
  // Until that day the proof holds, and nothing stands still.
  if (warnsFrom <= today) return of('expiring', 'warning', end, { day: end, field, is_blocking: false });
}

// ---- Issues

export type IssueRow = {
  id: string;
  company_id: string;
  portfolio_id: string;
  entity_id: string | null;
  building_id: string | null;
  requirement: string;
  facts: string;
  status: PortfolioIssue['status'];
  severity: PortfolioIssue['severity'];
  issue_type: IssueType;
  subject: string;
  subject_key: string;
  is_blocking: number;
  description: string;
  owner_id: string | null;
  due_at: string | null;
  verification: PortfolioIssue['verification_status'];
  node_id: number | null;
  content: number | null;
  page: number;
  boxes: string;
  quote: string;
  resolution_code: string;
  created_at: string;
  closed_at: string | null;
  version: number;
};

/** By midday, which is the same day in every office of the company. */
export const dueOn = (day: string) => `${day}T10:00:00.000Z`;

/** Whether the day by which something is due is only what a file says that somebody may not see. */
export const hidesDay = (
  issue: Pick<IssueRow, 'verification' | 'node_id' | 'due_at' | 'facts'>,
  seen: Set<number | null>
) =>
  issue.verification === 'provisional' &&
  issue.node_id !== null &&
  !seen.has(issue.node_id) &&
  issue.due_at === dueOn(issue.facts.slice(-10));

export function noteIssueEvent(
  db: Database,
  issueId: string,
  event: { at: string; action: string; userId?: string | null; comment?: string; nodeId?: number }
) {
  db.insert('issue_events', {
    id: newId(),
    issue_id: issueId,
    at: event.at,
    user_id: event.userId,
    action: event.action,
    comment: event.comment ?? '',
    node_id: event.nodeId
  });
}

/** Raises what nobody knows yet, or changes what is open; never a second one for the same. */
function keep(db: Database, entity: EntityRow, issue: IssueRow | undefined, finding: Finding, now: string) {
  const { field, day, ...columns } = finding;
  const source = sourceOf(db, field);
  const verification = !day ? '' : field?.state === 'verified' ? 'verified' : 'provisional';
  const all = { ...columns, ...source, verification };
  if (issue) {
    const isChanged = Object.entries(all).some(
      ([name, value]) =>
        issue[name as keyof IssueRow] !== (typeof value === 'boolean' ? Number(value) : value)
    );
    if (!isChanged) return;
    // Whoever has set another time keeps it, until the day itself is another.
    const dueAt = day && !issue.facts.endsWith(day) ? { due_at: dueOn(day) } : {};
    db.update('portfolio_issues', issue.id, { ...all, ...dueAt, version: issue.version + 1 });
    return;
  }
  // A person has seen this very thing, and has settled it.
  const settled = db.one(
    `SELECT 1 FROM portfolio_issues WHERE entity_id = :entityId AND requirement = :requirement
       AND status IN ('resolved', 'waived') AND facts = :facts`,
    { entityId: entity.id, requirement: finding.requirement, facts: finding.facts }
  );
  if (settled) return;
  const last = db.one<IssueRow>(
    `SELECT * FROM portfolio_issues WHERE entity_id = :entityId AND requirement = :requirement
     ORDER BY closed_at DESC, id DESC LIMIT 1`,
    { entityId: entity.id, requirement: finding.requirement }
  );
  if (last?.status === 'superseded' && last.facts) {
    reopen(db, last, { ...all, ...(day && !last.facts.endsWith(day) && { due_at: dueOn(day) }) }, now);
    return;
  }
  const id = newId();
  db.insert('portfolio_issues', {
    id,
    company_id: entity.company_id,
    portfolio_id: entity.portfolio_id,
    entity_id: entity.id,
    building_id: entity.building_id,
    status: 'open',
    ...all,
    due_at: day ? dueOn(day) : null,
    created_at: now
  });
  noteIssueEvent(db, id, { at: now, action: 'created' });
}

/** What is asked for once more goes on as it was, with whoever sees to it, and what was planned and requested. */
function reopen(db: Database, issue: IssueRow, columns: Parameters<Database['update']>[2], now: string) {
  const waits = db.one(
    "SELECT 1 FROM issue_proofs WHERE issue_id = :id AND state NOT IN ('accepted', 'rejected')",
    { id: issue.id }
  );
  db.update('portfolio_issues', issue.id, {
    ...columns,
    status: waits ? 'in_review' : 'open',
    closed_at: null,
    version: issue.version + 1
  });
  // Their time has passed unheard.
  db.run('DELETE FROM issue_reminders WHERE issue_id = :id AND remind_at <= :now', { id: issue.id, now });
  noteIssueEvent(db, issue.id, { at: now, action: 'reopened' });
}

function sourceOf(db: Database, field: FieldRow | undefined) {
  const value =
    field?.value_id &&
    db.one<{ node_id: number | null; content: number | null; page: number; boxes: string; quote: string }>(
      'SELECT node_id, content, page, boxes, quote FROM portfolio_values WHERE id = :id',
      { id: field.value_id }
    );
  return value || { node_id: null, content: null, page: 0, boxes: '[]', quote: '' };
}

/** The proof is there. Should it lapse again, that is a new issue. */
function fulfil(
  db: Database,
  entity: EntityRow,
  issue: IssueRow | undefined,
  requirement: string,
  now: string,
  userId?: string
) {
  if (issue) close(db, issue, { status: 'resolved', resolution_code: 'proof_found' }, now, { userId });
  db.run(
    "UPDATE portfolio_issues SET facts = '' WHERE entity_id = :entityId AND requirement = :requirement AND facts <> ''",
    { entityId: entity.id, requirement }
  );
}

export function close(
  db: Database,
  issue: IssueRow,
  { status, resolution_code }: { status: 'resolved' | 'waived' | 'superseded'; resolution_code: string },
  now: string,
  by: { userId?: string; comment?: string } = {}
) {
  db.update('portfolio_issues', issue.id, {
    status,
    resolution_code,
    closed_at: now,
    version: issue.version + 1
  });
  if (status !== 'superseded') {
    db.run('DELETE FROM issue_reminders WHERE issue_id = :id', { id: issue.id });
    db.run(
      `UPDATE evidence_requests SET status = 'cancelled'
       WHERE issue_id = :id AND status IN ('waiting', 'unconfirmed')`,
      { id: issue.id }
    );
  }
  noteIssueEvent(db, issue.id, { at: now, action: status, ...by });
}

// ---- Figures of buildings

/** What the lists of a portfolio say of a building with all that lies in it. */
export function recount(db: Database, buildingId: string) {
  db.run(
    `UPDATE portfolio_entities SET (documents, processed, failed, waiting) = (
       SELECT count(*), coalesce(sum(reading = 'read'), 0), coalesce(sum(reading = 'failed'), 0),
         coalesce(sum(state = 'needs_review'), 0) FROM (
         SELECT DISTINCT d.node_id, d.reading, d.state FROM portfolio_entities e
         JOIN portfolio_links l ON l.entity_id = e.id AND l.state <> 'rejected'
         JOIN portfolio_documents d ON d.portfolio_id = l.portfolio_id AND d.node_id = l.node_id AND d.reading <> 'gone'
         WHERE e.building_id = :buildingId
       )
     ), open_issues = (
       SELECT count(*) FROM portfolio_issues WHERE building_id = :buildingId AND closed_at IS NULL
     ) WHERE id = :buildingId`,
    { buildingId }
  );
}

// ---- All places

const job = 'PORTFOLIO_CHECK';
/** Others get their answers in between. */
const sliceMilliseconds = 8;

/** Compares a whole portfolio, as after a new checklist. Cut short, it begins again. */
export const checkLater = (
  db: Database,
  { id, company_id: companyId }: Pick<PortfolioRow, 'id' | 'company_id'>
) => startJob(db, job, { companyId }, { portfolioId: id }, { line: id, unlessWaiting: true });

defineJob<{ portfolioId: string }>(
  job,
  async ({ service }, { portfolioId }) => {
    const { db } = service;
    const portfolio = db.one<PortfolioRow>('SELECT * FROM portfolios WHERE id = :portfolioId', {
      portfolioId
    });
    if (!portfolio) return;
    const known = { portfolio, requirements: requirementsFor(db, portfolio) };
    for (let last = ''; !service.closed;) {
      const ids = db
        .all<{ id: string }>(
          `SELECT id FROM portfolio_entities WHERE portfolio_id = :portfolioId AND id > :last ORDER BY id LIMIT 200`,
          { portfolioId, last }
        )
        .map(({ id }) => id);
      if (ids.length === 0) break;
      last = ids.at(-1)!;
      await inSlices(db, ids, (id) => refreshPlace(db, id, new Date().toISOString(), known));
    }
    const buildings = db
      .all<{ id: string }>(
        "SELECT id FROM portfolio_entities WHERE portfolio_id = :portfolioId AND entity_type = 'building'",
        { portfolioId }
      )
      .map(({ id }) => id);
    await inSlices(db, buildings, (id) => recount(db, id));
    if (!service.closed)
      db.run('UPDATE portfolios SET checked_at = :now WHERE id = :portfolioId', {
        portfolioId,
        now: new Date().toISOString()
      });
  },
  { atOnce: 2, canStop: false, retryAfter: growingPauses, title: 'notifications.jobs.portfolios' }
);

/** Each piece is a change of its own, so that nobody waits for the last of thousands. */
export async function inSlices<Item>(db: Database, items: Item[], work: (item: Item) => void) {
  for (let index = 0; index < items.length;) {
    db.withoutWaiting(() =>
      db.transaction(() => {
        const end = performance.now() + sliceMilliseconds;
        while (index < items.length && performance.now() < end) work(items[index++]!);
      })
    );
    await nextTurn();
  }
}

// Dates come near and pass by themselves.
defineJob(
  'PORTFOLIO_CLOCK',
  async ({ service }) => {
    for (const portfolio of service.db.all<PortfolioRow>('SELECT * FROM portfolios')) {
      // People hear of a pause, also where nothing new has come.
      goesOn(service.db, portfolio);
      checkLater(service.db, portfolio);
    }
    return Promise.resolve();
  },
  { clock: '10 0 * * *', retryAfter: growingPauses, title: 'notifications.jobs.portfolios' }
);

during('member.removed', (db, { companyId, userId }) => {
  const now = new Date().toISOString();
  const issues = db.all<{ id: string }>(
    `SELECT id FROM portfolio_issues
     WHERE company_id = :companyId AND owner_id = :userId AND (closed_at IS NULL OR status = 'superseded')`,
    { companyId, userId }
  );
  for (const { id } of issues) {
    db.run('UPDATE portfolio_issues SET owner_id = NULL, version = version + 1 WHERE id = :id', { id });
    noteIssueEvent(db, id, { at: now, action: 'assigned' });
  }
});
