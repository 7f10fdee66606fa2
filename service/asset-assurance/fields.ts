import { parseDate } from '@internationalized/date';
import type { ResolutionState } from '#contract/assurance-values.ts';
import { isSameCoverage } from '#documents/property/coverage.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import type { EntityRow } from './entities.ts';
import { configurationOf, type PortfolioRow } from './store.ts';

/** What was read so surely counts until a person decides. */
const sureReading = 0.9;

/**
 * Whether a link makes a file's values those of its place: a person has said so, or it is sure. What an outsider has sent
 * counts nowhere before somebody has accepted it, whatever places it names.
 */
export const isCountedSql = (link: string) =>
  `(${link}.state = 'confirmed' OR ${link}.state = 'proposed' AND ${link}.confidence >= ${sureReading} AND NOT ${link}.is_given
    AND NOT EXISTS (SELECT 1 FROM issue_proofs WHERE issue_proofs.node_id = ${link}.node_id AND issue_proofs.sender <> ''
      AND issue_proofs.state IN ('reading', 'waiting', 'rejected')))`;

/** What a file has said holds until its new reading is there. */
export const isInForceSql = (document: string) =>
  `(${document}.reading = 'read' OR ${document}.reading = 'waiting' AND ${document}.content > 0 AND ${document}.health_error = '')`;

export type FieldRow = {
  entity_id: string;
  field_key: string;
  company_id: string;
  portfolio_id: string;
  state: ResolutionState;
  value: string;
  value_id: string | null;
  node_id: number | null;
  decided: '' | 'verified' | 'not_applicable';
  decided_value: string | null;
  decided_node_id: number | null;
  decided_at: string | null;
  version: number;
};

type Paper = {
  node_id: number;
  category: string;
  updated_at: string;
  renewal_decision: '' | 'held' | 'rejected';
};
type ValueRow = {
  id: string;
  node_id: number | null;
  field_key: string;
  value: string;
  confidence: number | null;
  observed_at: string;
  rank: string;
};

/**
 * The latest speaks first. Of papers that came on one day, as when all of a building's are brought at once, an annex comes
 * before the contract that it changes.
 */
export const rankSql = (at: string, isAnnex: string) =>
  `substr(${at}, 1, 10) || ' ' || ${isAnnex} || ' ' || ${at}`;

/** The papers that count for a place. */
const papersOf = (db: Database, entityId: string) =>
  db.all<Paper>(
    `SELECT d.node_id, d.category, d.updated_at, l.renewal_decision FROM portfolio_links l
     JOIN portfolio_documents d ON d.portfolio_id = l.portfolio_id AND d.node_id = l.node_id
     WHERE l.entity_id = :entityId AND ${isInForceSql('d')} AND d.category <> '' AND ${isCountedSql('l')}`,
    { entityId }
  );

const valuesOf = (db: Database, entityId: string, papers: Paper[]) =>
  db.all<ValueRow>(
    `SELECT id, node_id, field_key, value, confidence, observed_at, ${rankSql('observed_at', '1')} AS rank
     FROM portfolio_values WHERE entity_id = :entityId
     UNION ALL
     SELECT v.id, v.node_id, v.field_key, v.value, v.confidence, v.observed_at, ${rankSql('d.updated_at', 'd.is_annex')}
     FROM portfolio_links l
     JOIN portfolio_documents d ON d.portfolio_id = l.portfolio_id AND d.node_id = l.node_id
     JOIN portfolio_values v ON v.portfolio_id = l.portfolio_id AND v.node_id = l.node_id
     WHERE l.entity_id = :entityId AND l.node_id IN (SELECT value FROM json_each(:papers))`,
    { entityId, papers: JSON.stringify(papers.map((paper) => paper.node_id)) }
  );

/**
 * Works out anew what counts for a place: which of several papers of a kind that renews itself is in force, and then the
 * value of each field. Answers what follows on the papers in force, by the field that says when they end.
 */
export function settleFields(db: Database, portfolio: PortfolioRow, entity: EntityRow, now: string) {
  const papers = papersOf(db, entity.id);
  const values = valuesOf(db, entity.id, papers);
  const inForce = settleRenewals(db, portfolio, entity, papers, values, dayOf(now));
  const known = new Map(
    db
      .all<FieldRow>('SELECT * FROM portfolio_fields WHERE entity_id = :id', { id: entity.id })
      .map((field) => [field.field_key, field])
  );
  const byField = Map.groupBy(values, (value) => value.field_key);
  for (const key of new Set([...byField.keys(), ...known.keys()])) {
    const renewal = inForce.get(key.split('.')[0]!)?.current;
    const candidates = (byField.get(key) ?? [])
      .filter(({ node_id: nodeId }) => nodeId === null || !renewal || renewal.node_id === nodeId)
      // Files that came together have one time; the one that came last speaks first.
      .toSorted((one, other) => other.rank.localeCompare(one.rank) || other.id.localeCompare(one.id));
    const before = known.get(key);
    const after = settle(before, candidates, renewal);
    if (before && isSame(before, after)) continue;
    db.run(
      `INSERT INTO portfolio_fields (entity_id, field_key, company_id, portfolio_id, state, value, value_id, node_id)
       VALUES (:entityId, :key, :companyId, :portfolioId, :state, :value, :valueId, :nodeId)
       ON CONFLICT DO UPDATE SET state = :state, value = :value, value_id = :valueId, node_id = :nodeId,
         version = version + 1`,
      {
        entityId: entity.id,
        key,
        companyId: entity.company_id,
        portfolioId: entity.portfolio_id,
        state: after.state,
        value: after.value,
        valueId: after.value_id,
        nodeId: after.node_id
      }
    );
    // A paper that has taken effect ends what was decided by the one before.
    if (before?.decided === 'verified' && after.state !== 'verified' && after.state !== 'conflict')
      db.run("UPDATE portfolio_fields SET decided = '' WHERE entity_id = :entityId AND field_key = :key", {
        entityId: entity.id,
        key
      });
  }
  return new Map([...inForce.values()].map(({ endField, next }) => [endField, next]));
}

const confirmedInSql = "entity_id = :entityId AND decided = 'verified' AND decided_node_id = :nodeId";

/** What was confirmed in a paper falls at a place that it isn't about. */
export const dropDecisions = (db: Database, nodeId: number, entityId: string) =>
  db.run(`UPDATE portfolio_fields SET decided = '', version = version + 1 WHERE ${confirmedInSql}`, {
    nodeId,
    entityId
  });

/** Where a paper speaks of a flat, and not of its house, it goes along, unless people know better there. */
export function moveDecisions(db: Database, nodeId: number, { from, to }: { from: string; to: string }) {
  const moved = { nodeId, entityId: from, to };
  db.run(
    `INSERT INTO portfolio_fields (entity_id, field_key, company_id, portfolio_id, state, value, value_id, node_id,
       decided, decided_value, decided_node_id, decided_at, version)
     SELECT :to, field_key, company_id, portfolio_id, state, value, value_id, node_id,
       decided, decided_value, decided_node_id, decided_at, version FROM portfolio_fields WHERE ${confirmedInSql}
     ON CONFLICT DO UPDATE SET decided = excluded.decided, decided_value = excluded.decided_value,
       decided_node_id = excluded.decided_node_id, decided_at = excluded.decided_at, version = version + 1
     WHERE decided = ''`,
    moved
  );
  dropDecisions(db, nodeId, from);
  db.run(
    'UPDATE portfolio_decisions SET entity_id = :to WHERE entity_id = :entityId AND node_id = :nodeId',
    moved
  );
}

type Settled = Pick<FieldRow, 'state' | 'value' | 'value_id' | 'node_id'>;

const isSame = (one: Settled, other: Settled) =>
  one.state === other.state &&
  one.value === other.value &&
  one.value_id === other.value_id &&
  one.node_id === other.node_id;

/** `since` is its first day, `read_at` when it became known. `others` are in force beside it, and cover something else. */
type InForce = { node_id: number; since: string | null; read_at: string; others: number[] };
/** A paper that takes effect later, and goes on with what the one in force covers. */
export type Upcoming = { start: string; end: string };
const nothing: InForce = { node_id: 0, since: null, read_at: '', others: [] };

function settle(before: FieldRow | undefined, candidates: ValueRow[], renewal: InForce | undefined): Settled {
  const read = candidates.filter(({ node_id: nodeId }) => nodeId !== null);
  if (before?.decided === 'not_applicable')
    return { state: 'not_applicable', value: 'null', value_id: null, node_id: null };
  if (before?.decided === 'verified' && !isOver(before, renewal)) {
    const differing = read.find(
      ({ value, observed_at: at }) => value !== before.decided_value && at > before.decided_at!
    );
    const decided = { value: before.decided_value!, node_id: before.decided_node_id };
    if (differing) return { state: 'conflict', ...decided, value_id: differing.id };
    const same = candidates.find(({ value }) => value === before.decided_value);
    return { state: 'verified', ...decided, value_id: same?.id ?? before.value_id };
  }
  const [newest] = read.length > 0 ? read : candidates;
  if (!newest) return { state: 'unresolved', value: 'null', value_id: null, node_id: null };
  const unknown = { value: 'null', value_id: newest.id, node_id: newest.node_id };
  if (new Set(read.map(({ value }) => value)).size > 1) return { state: 'conflict', ...unknown };
  const isText = newest.value.startsWith('"') && !/^"\d{4}-\d\d-\d\d"$/.test(newest.value);
  const surest = Math.max(...read.map(({ confidence }) => confidence ?? 0), 0);
  // A tenant's name, and what a person has entered without adopting it, wait for a decision.
  if (isText || surest < sureReading) return { state: 'needs_review', ...unknown };
  return { state: 'provisional', ...unknown, value: newest.value };
}

/** Whether a renewal has taken effect since the decision, or another paper in force ends sooner. */
function isOver({ decided_at: at, decided_node_id: nodeId }: FieldRow, renewal: InForce | undefined) {
  if (nodeId !== null && renewal?.others.includes(nodeId)) return true;
  if (!renewal?.since || renewal.node_id === nodeId) return false;
  // Of a policy that began last week people may hear today.
  return renewal.since > dayOf(at!) || renewal.read_at > at!;
}

// ---- Renewals

type RenewalRow = { id: string; node_id: number; state: string; activate_at: string | null };
type Link = Paper & { start: string; end: string; coverage: string; read_at: string };
type Current = Link & { since: string | null; next: Link[] };

/** Until when a paper holds with those that follow on it. A day between two of them is a gap. */
export function lastDay(end: string, next: Upcoming[]) {
  let last = end;
  for (const one of next.toSorted((some, other) => some.start.localeCompare(other.start)))
    if (one.start <= parseDate(last).add({ days: 1 }).toString() && one.end > last) last = one.end;
  return last;
}

/**
 * Of papers of a kind that renews itself, the one in force: the last that has begun, unless somebody holds or has rejected
 * it. Each newer paper has a row, by which it waits for its day. One that covers something else renews nothing: both are
 * in force, and the first to end counts.
 */
function settleRenewals(
  db: Database,
  portfolio: PortfolioRow,
  entity: EntityRow,
  papers: Paper[],
  values: ValueRow[],
  today: string
) {
  const inForce = new Map<string, { current: InForce; endField: string; next: Upcoming[] }>();
  const known = db.all<RenewalRow>(
    'SELECT id, node_id, state, activate_at FROM portfolio_renewals WHERE entity_id = :id',
    { id: entity.id }
  );
  const seen = new Set<number>();
  for (const type of configurationOf(portfolio).document_types) {
    if (type.renewal_mode !== 'automatic' || type.retired) continue;
    const read = (nodeId: number, field: string) => {
      const value = values.find((one) => one.node_id === nodeId && one.field_key === `${type.key}.${field}`);
      return { text: value ? String(JSON.parse(value.value)) : '', read_at: value?.observed_at ?? '' };
    };
    const chain = papers
      .filter(({ category }) => category === type.key)
      .map((paper): Link => {
        const { text: start, read_at } = read(paper.node_id, type.renewal_start_field);
        const { text: end } = read(paper.node_id, type.renewal_expiry_field);
        return {
          ...paper,
          start,
          end,
          read_at,
          coverage: read(paper.node_id, type.renewal_coverage_field).text
        };
      })
      .toSorted((one, other) => (one.start + one.updated_at).localeCompare(other.start + other.updated_at));
    if (chain.length === 0) continue;
    const currents: Current[] = [];
    const endOf = ({ end, next }: Current) => (end ? lastDay(end, next) : '9');
    const firstToEnd = (some: Current[]) =>
      some.toSorted((one, other) => endOf(one).localeCompare(endOf(other)))[0];
    for (const paper of chain) {
      const { node_id: nodeId, start, renewal_decision: decision } = paper;
      const before = firstToEnd(currents.filter((one) => isSameCoverage(one.coverage, paper.coverage)));
      // A second copy renews nothing.
      if (!decision && start && before?.start === start && before.end === paper.end) continue;
      const begins = start || null;
      const hasBegun = begins === null || begins <= today;
      if (!before && !decision && (hasBegun || currents.length === 0)) {
        currents.push({ ...paper, since: null, next: [] });
        // The first of all is looked at before its day, but proves nothing until then.
        if (hasBegun) continue;
      }
      // What was refused takes no effect because the paper before it is gone, and can still be resumed.
      seen.add(nodeId);
      const row = known.find((one) => one.node_id === nodeId);
      const state = decision || (hasBegun ? 'active' : 'waiting');
      if (!row) {
        db.insert('portfolio_renewals', {
          id: `${entity.id}-${nodeId}`,
          company_id: entity.company_id,
          portfolio_id: entity.portfolio_id,
          entity_id: entity.id,
          category: type.key,
          node_id: nodeId,
          previous_node_id: before?.node_id ?? nothing.node_id,
          state,
          activate_at: begins
        });
      } else if (row.state !== state || row.activate_at !== begins) {
        db.run(
          'UPDATE portfolio_renewals SET state = :state, activate_at = :begins, version = version + 1 WHERE id = :id',
          { id: row.id, state, begins }
        );
      }
      if (state === 'waiting') before?.next.push(paper);
      if (state !== 'active') continue;
      const coverage = paper.coverage || (before?.coverage ?? '');
      const current = { ...paper, coverage, since: begins, next: [] };
      if (before) currents.splice(currents.indexOf(before), 1, current);
      else currents.push(current);
    }
    const current = firstToEnd(currents);
    const others = currents.filter((one) => one !== current).map((one) => one.node_id);
    inForce.set(type.key, {
      current: current ? { ...current, others } : nothing,
      endField: `${type.key}.${type.renewal_expiry_field}`,
      next: current?.next ?? []
    });
  }
  for (const { id, node_id: nodeId } of known)
    if (!seen.has(nodeId)) db.run('DELETE FROM portfolio_renewals WHERE id = :id', { id });
  return inForce;
}
