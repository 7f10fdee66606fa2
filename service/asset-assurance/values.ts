import { v7 as newId } from 'uuid';
import {
  adoptFieldClaim,
  createFieldClaim,
  getEntityDossier,
  listEntityFields,
  listFieldClaims,
  listFieldDecisions,
  listPropertyUnits,
  listReviewValues,
  resolveField,
  type EntityField,
  type FieldClaim,
  type FieldDecision,
  type LeaseValue,
  type PropertyUnit,
  type ReviewValue
} from '#contract/assurance-values.ts';
import { readDay } from '#documents/reading/days.ts';
import { entityTypes } from '#domain/property-places.ts';
import { personSql, userIdOf, type Caller } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { handle } from '../core/handle.ts';
import { notFound, Refusal, versionConflict } from '../core/refusal.ts';
import { refreshPlace, requirementsFor } from './checking.ts';
import { belowSql, findEntity, pathTo, showEntities, showEntity, type EntityRow } from './entities.ts';
import { rankSql, type FieldRow } from './fields.ts';
import { readIssues } from './issues.ts';
import { countReviews } from './portfolios.ts';
import { settleProofsOf } from './proofs.ts';
import { decideLink } from './reviews.ts';
import { isValueTold, rememberedIn, seenIn } from './sight.ts';
import { readOffset } from './sources.ts';
import { findPortfolio, type PortfolioRow } from './store.ts';
import { leaseFields, wordsFor } from './types.ts';

type Asking = { db: Database; caller: Caller; now: string; company: { id: string } };

function showFields(call: Asking, portfolio: PortfolioRow, keys: Iterable<string>, known: FieldRow[]) {
  const words = wordsFor(call.db, call.caller, portfolio);
  const seen = seenIn(
    call,
    portfolio,
    known.map((field) => field.node_id)
  );
  return Array.from(keys, (key): EntityField => {
    const { label, data_type } = words.field(key);
    const field = known.find((one) => one.field_key === key);
    return {
      definition: { id: key, field_key: key, label, data_type },
      resolution: {
        state: field?.state ?? 'unresolved',
        resolved_value: field && isValueTold(field, seen) ? (JSON.parse(field.value) as unknown) : null,
        version: field?.version ?? 0
      }
    };
  });
}

/** What is known of a place, what is asked for there, and what every lease has. */
function listFields(call: Asking, portfolio: PortfolioRow, entity: EntityRow): EntityField[] {
  const { db } = call;
  const known = db.all<FieldRow>('SELECT * FROM portfolio_fields WHERE entity_id = :id', { id: entity.id });
  const asked = [...requirementsFor(db, portfolio).values()]
    .filter((one) => one.field_key && one.entity_types.includes(entity.entity_type))
    .map((one) => one.field_key);
  const told = known.filter(({ state }) => state !== 'unresolved').map((field) => field.field_key);
  const keys = new Set([...(entity.entity_type === 'lease' ? leaseFields : []), ...asked, ...told]);
  return showFields(call, portfolio, keys, known);
}

handle(getEntityDossier, (call) => {
  const { db, params, query } = call;
  const portfolio = findPortfolio(call);
  const entity = findEntity(db, portfolio.id, params.entityId);
  const { limit = 100 } = query;
  const below = { id: entity.id };
  const count = (sql: string) =>
    db.one<{ count: number }>(`SELECT count(*) AS count FROM ${sql}`, below)!.count;
  return {
    entity: showEntity(db, entity.id),
    path: pathTo(db, entity.id).slice(0, -1),
    fields: listFields(call, portfolio, entity).slice(0, limit),
    issues: readIssues(call, portfolio.id, { view: 'open', entityId: entity.id, limit }).items,
    document_count: count(
      `(SELECT DISTINCT l.node_id FROM portfolio_links l
        JOIN portfolio_documents d ON d.portfolio_id = l.portfolio_id AND d.node_id = l.node_id AND d.reading <> 'gone'
        WHERE l.state <> 'rejected' AND l.entity_id IN (${belowSql(':id')}))`
    ),
    issue_count: count(`portfolio_issues WHERE closed_at IS NULL AND entity_id IN (${belowSql(':id')})`),
    has_requirements: [...requirementsFor(db, portfolio).values()].some(({ entity_types: types }) =>
      types.some((type) => entityTypes.indexOf(type) >= entityTypes.indexOf(entity.entity_type))
    )
  };
});

handle(listEntityFields, (call) => {
  const portfolio = findPortfolio(call);
  const entity = findEntity(call.db, portfolio.id, call.params.entityId);
  return { entity: showEntity(call.db, entity.id), items: listFields(call, portfolio, entity) };
});

// ---- Units and leases

type ValuePlace = {
  id: string;
  node_id: number | null;
  content: number | null;
  page: number;
  boxes: string;
  quote: string;
  workspace_id: number | null;
  parent_id: number | null;
};
const evidenceOf = ({
  page,
  boxes,
  quote,
  content
}: Pick<ValuePlace, 'page' | 'boxes' | 'quote' | 'content'>) => ({
  page_number: page,
  bounding_boxes: JSON.parse(boxes) as [],
  quoted_text: quote,
  content_version_id: String(content ?? '')
});

/** The lease that holds for each of these units today: the last that has begun. Else the one that comes next. */
function leasesOf(call: Asking, portfolio: PortfolioRow, entities: { id: string; entity_type: string }[]) {
  const { db, now } = call;
  const ids = JSON.stringify(entities.map(({ id }) => id));
  const leases = db.all<EntityRow>(
    `SELECT * FROM portfolio_entities WHERE entity_type = 'lease' AND status = 'active'
       AND (parent_id IN (SELECT value FROM json_each(:ids)) OR id IN (SELECT value FROM json_each(:ids)))
     ORDER BY id`,
    { ids }
  );
  const fields = db.all<FieldRow>(
    `SELECT * FROM portfolio_fields WHERE entity_id IN (SELECT value FROM json_each(:ids))
       AND field_key IN (SELECT value FROM json_each(:keys))`,
    { ids: JSON.stringify([...leases, ...entities].map(({ id }) => id)), keys: JSON.stringify(leaseFields) }
  );
  const places = new Map(
    db
      .all<ValuePlace>(
        `SELECT v.id, v.node_id, v.content, v.page, v.boxes, v.quote, n.workspace_id, n.parent_id FROM portfolio_values v
         JOIN drive_nodes n ON n.id = v.node_id WHERE v.id IN (SELECT value FROM json_each(:ids))`,
        { ids: JSON.stringify(fields.map((field) => field.value_id)) }
      )
      .map((place) => [place.id, place])
  );
  const seen = seenIn(
    call,
    portfolio,
    [...fields, ...places.values()].map(({ node_id: nodeId }) => nodeId)
  );
  const fieldOf = (leaseId: string, key: (typeof leaseFields)[number]) =>
    fields.find((one) => one.entity_id === leaseId && one.field_key === key);
  const valueOf = (leaseId: string, key: (typeof leaseFields)[number]): LeaseValue => {
    const field = fieldOf(leaseId, key);
    const place = field?.value_id ? places.get(field.value_id) : undefined;
    return {
      state: field?.state ?? 'unresolved',
      value: field && isValueTold(field, seen) ? (JSON.parse(field.value) as unknown) : null,
      field_key: key,
      source:
        place && seen.has(place.node_id)
          ? {
              document_record_id: String(place.node_id),
              workspace_id: String(place.workspace_id),
              parent_node_id: place.parent_id === null ? null : String(place.parent_id),
              evidence: evidenceOf(place)
            }
          : null
    };
  };
  const leaseAt = (id: string) => ({
    id,
    tenant: valueOf(id, 'lease.tenant'),
    start: valueOf(id, 'lease.start'),
    end: valueOf(id, 'lease.end'),
    rent: valueOf(id, 'lease.rent'),
    deposit: valueOf(id, 'lease.deposit')
  });
  const dayAt = (id: string, key: 'lease.start' | 'lease.end') =>
    String((JSON.parse(fieldOf(id, key)?.value ?? 'null') as string | null) ?? '');
  const known = new Set(fields.filter(({ state }) => state !== 'unresolved').map((field) => field.entity_id));
  const today = dayOf(now);
  return (entity: { id: string; entity_type: string }): PropertyUnit['lease'] => {
    const inside = leases.filter(({ id, parent_id: parentId }) => id === entity.id || parentId === entity.id);
    // A paper may speak of the unit alone, as that of a new tenant whose lease nobody has written down.
    const isTenanted = entity.entity_type === 'unit' && known.has(entity.id);
    const all = [...(isTenanted ? [entity] : []), ...inside]
      .map(({ id }) => ({ id, start: dayAt(id, 'lease.start'), end: dayAt(id, 'lease.end') }))
      .toSorted((one, other) => one.start.localeCompare(other.start))
      .toSorted((one, other) => Number(known.has(one.id)) - Number(known.has(other.id)));
    const current =
      all.findLast(({ start, end }) => start <= today && (end === '' || end >= today)) ??
      all.find(({ start }) => start > today) ??
      all.at(-1);
    return current ? leaseAt(current.id) : null;
  };
}

handle(listPropertyUnits, (call) => {
  const { db, params, query } = call;
  const portfolio = findPortfolio(call);
  const entity = findEntity(db, portfolio.id, params.entityId);
  const { limit = 100 } = query;
  const offset = readOffset(query.cursor);
  const rows = db.all<{ id: string }>(
    `SELECT e.id FROM portfolio_entities e JOIN portfolio_entities parent ON parent.id = e.parent_id
     WHERE e.id IN (${belowSql(':id')}) AND e.id <> :id AND e.status = 'active'
       AND (e.entity_type = 'unit' OR parent.entity_type = 'building' OR e.parent_id = :id)
     ORDER BY e.sort_name, e.id LIMIT :most OFFSET :offset`,
    { id: entity.id, most: limit + 1, offset }
  );
  const shown = showEntities(
    db,
    rows.slice(0, limit).map(({ id }) => id)
  );
  const leaseOf = leasesOf(call, portfolio, shown);
  return {
    items: shown.map((one) => ({ ...one, lease: leaseOf(one) })),
    next_cursor: rows.length > limit ? String(offset + limit) : ''
  };
});

// ---- The values of one field

type ClaimRow = {
  id: string;
  version: number;
  node_id: number | null;
  field_key: string;
  value: string;
  raw_value: string;
  confidence: number | null;
  content: number | null;
  page: number;
  boxes: string;
  quote: string;
  reason: string;
  source_system: string;
  run_id: string;
  observed_at: string;
  user_name: string;
  title: string | null;
  reading: string | null;
  updated_at: string | null;
  workspace_id: number | null;
  parent_id: number | null;
  link_id: string | null;
  link_state: string | null;
};

const claimsSql = `
  SELECT v.*, ${personSql('u')} AS user_name, d.title, d.reading, d.updated_at,
    n.workspace_id, n.parent_id, l.id AS link_id, l.state AS link_state
  FROM portfolio_values v LEFT JOIN users u ON u.id = v.user_id
  LEFT JOIN portfolio_documents d ON d.portfolio_id = v.portfolio_id AND d.node_id = v.node_id
  LEFT JOIN drive_nodes n ON n.id = v.node_id
  LEFT JOIN portfolio_links l ON l.portfolio_id = v.portfolio_id AND l.node_id = v.node_id AND l.entity_id = :entityId
  WHERE v.portfolio_id = :portfolioId AND v.field_key = :fieldKey
    AND (v.entity_id = :entityId OR l.state <> 'rejected')`;

export function listClaims(call: Asking, portfolio: PortfolioRow, entityId: string, fieldKey: string) {
  const rows = call.db.all<ClaimRow>(
    `${claimsSql} ORDER BY ${rankSql('coalesce(d.updated_at, v.observed_at)', 'coalesce(d.is_annex, 1)')} DESC, v.id DESC`,
    { portfolioId: portfolio.id, entityId, fieldKey }
  );
  const known = rememberedIn(
    call,
    portfolio,
    rows.map((row) => row.node_id)
  );
  return rows.filter((row) => row.node_id === null || known.has(row.node_id));
}

const showClaim = (row: ClaimRow): FieldClaim => ({
  id: row.id,
  version: row.version,
  source_kind: row.node_id === null ? 'manual' : 'document',
  document_record_id: row.node_id === null ? '' : String(row.node_id),
  import_run_id: '',
  evidence_span_id: '',
  source_system: row.source_system,
  source_record_id: '',
  processing_run_id: row.run_id,
  raw_value: row.raw_value,
  normalized_value: JSON.parse(row.value) as unknown,
  confidence: row.confidence,
  derivation_method: row.node_id === null ? 'entered' : 'read',
  provenance: row.reason ? { reason: row.reason } : {},
  // A value is as old as the file that tells it, whenever that was read.
  observed_at: row.updated_at ?? row.observed_at,
  document_title: row.title ?? '',
  document_workspace_id: row.workspace_id === null ? '' : String(row.workspace_id),
  ...(row.parent_id !== null && { document_parent_node_id: String(row.parent_id) }),
  is_gone: row.reading === 'gone' || (row.node_id !== null && row.workspace_id === null),
  user_name: row.user_name,
  ...(row.node_id !== null && { evidence: evidenceOf(row) })
});

type OnField = Asking & { params: { portfolioId: string; entityId: string; fieldKey: string } };

function findField(call: OnField) {
  const portfolio = findPortfolio(call);
  const entity = findEntity(call.db, portfolio.id, call.params.entityId);
  const { fieldKey } = call.params;
  if (!/^[a-z0-9_]{1,60}\.[a-z0-9_]{1,60}$/.test(fieldKey)) throw notFound('This field');
  return { portfolio, entity, fieldKey };
}

handle(listFieldClaims, (call) => {
  const { portfolio, entity, fieldKey } = findField(call);
  return { items: listClaims(call, portfolio, entity.id, fieldKey).map(showClaim) };
});

/** What a person enters has the form of its field, whoever sends it. */
function refuseWrongValue(value: unknown, dataType: string) {
  const isNumber = typeof value === 'number' && Number.isFinite(value);
  const money = value as { amount?: unknown; currency?: unknown } | null;
  const fits =
    dataType === 'date'
      ? typeof value === 'string' && value !== '' && readDay(value) === value
      : dataType === 'integer' || dataType === 'decimal'
        ? isNumber
        : dataType === 'boolean'
          ? typeof value === 'boolean'
          : dataType === 'money'
            ? typeof money?.amount === 'number' &&
              Number.isFinite(money.amount) &&
              /^[A-Z]{3}$/.test(String(money.currency))
            : dataType === 'string' && typeof value === 'string' && value.trim() !== '';
  if (!fits) throw new Refusal(422, 'WRONG_VALUE', 'This value does not fit its field');
}

const readField = (db: Database, entityId: string, fieldKey: string) =>
  db.one<FieldRow>('SELECT * FROM portfolio_fields WHERE entity_id = :entityId AND field_key = :fieldKey', {
    entityId,
    fieldKey
  });

handle(createFieldClaim, (call) => {
  const { db, caller, body, now } = call;
  const { portfolio, entity, fieldKey } = findField(call);
  const words = wordsFor(db, caller, portfolio);
  refuseWrongValue(body.normalized_value, words.field(fieldKey).data_type);
  const reason = body.provenance.reason?.trim() ?? '';
  if (!reason) throw new Refusal(422, 'REASON_REQUIRED', 'A value that is entered needs a reason');
  const value = JSON.stringify(body.normalized_value);
  const userId = userIdOf(caller);
  // Tried again after a lost answer, it is there already.
  const known = db.one<{ id: string }>(
    `SELECT id FROM portfolio_values WHERE entity_id = :entityId AND field_key = :fieldKey AND value = :value
       AND reason = :reason AND user_id IS :userId`,
    { entityId: entity.id, fieldKey, value, reason, userId }
  );
  const id = known?.id ?? newId();
  const field = readField(db, entity.id, fieldKey);
  if (!known)
    db.insert('portfolio_values', {
      id,
      company_id: portfolio.company_id,
      portfolio_id: portfolio.id,
      entity_id: entity.id,
      field_key: fieldKey,
      value,
      raw_value: body.raw_value,
      reason,
      source_system: 'manual_review',
      user_id: userId,
      observed_at: now
    });
  refreshPlace(db, entity.id, now);
  // Whoever enters a value decides over it next, and knows what he has changed himself.
  db.run(
    'UPDATE portfolio_fields SET version = :version WHERE entity_id = :entityId AND field_key = :fieldKey',
    { version: field?.version ?? 0, entityId: entity.id, fieldKey }
  );
  return showClaim(listClaims(call, portfolio, entity.id, fieldKey).find((row) => row.id === id)!);
});

// ---- Decisions

type Decision = {
  decided: 'verified' | 'not_applicable' | '';
  claim?: ClaimRow;
  reason: string;
  expectedVersion: number;
};

export function decide(call: OnField, { decided, claim, reason, expectedVersion }: Decision) {
  const { db, caller, now } = call;
  const { portfolio, entity, fieldKey } = findField(call);
  if ((readField(db, entity.id, fieldKey)?.version ?? 0) !== expectedVersion) throw versionConflict();
  const value = claim?.value ?? 'null';
  db.run(
    `INSERT INTO portfolio_fields (entity_id, field_key, company_id, portfolio_id, state, decided, decided_value,
       decided_node_id, decided_at, version)
     VALUES (:entityId, :fieldKey, :companyId, :portfolioId, 'unresolved', :decided, :value, :nodeId, :now, 1)
     ON CONFLICT DO UPDATE SET decided = :decided, decided_value = :value, decided_node_id = :nodeId, decided_at = :now,
       version = version + 1`,
    {
      entityId: entity.id,
      fieldKey,
      companyId: portfolio.company_id,
      portfolioId: portfolio.id,
      decided,
      value,
      nodeId: claim?.node_id ?? null,
      now
    }
  );
  const userId = userIdOf(caller);
  // Its page and its words stay with the decision, whatever becomes of the file.
  db.insert('portfolio_decisions', {
    id: newId(),
    company_id: portfolio.company_id,
    entity_id: entity.id,
    field_key: fieldKey,
    at: now,
    user_id: userId,
    state: decided || 'unresolved',
    value,
    reason,
    node_id: claim?.node_id ?? null,
    document_title: claim?.title ?? '',
    page: claim?.page ?? 0,
    quote: claim?.quote ?? ''
  });
  // Whoever takes a value from a paper says that the paper is about this place.
  if (claim?.link_id && claim.link_state === 'proposed') {
    const link = { id: claim.link_id, node_id: claim.node_id!, entity_id: entity.id };
    decideLink(db, portfolio, link, { state: 'confirmed', userId, note: reason, now });
  }
  refreshPlace(db, entity.id, now);
  settleProofsOf(db, entity, now);
  const field = readField(db, entity.id, fieldKey);
  return showFields(call, portfolio, [fieldKey], field ? [field] : [])[0]!;
}

handle(adoptFieldClaim, (call) => {
  const { body } = call;
  const { portfolio, entity, fieldKey } = findField(call);
  const claim = listClaims(call, portfolio, entity.id, fieldKey).find(
    (row) => row.id === body.controlling_claim_id
  );
  if (!claim) throw notFound('This value');
  if (claim.version !== body.expected_claim_version) throw versionConflict();
  return decide(call, {
    decided: 'verified',
    claim,
    reason: body.resolution_reason.trim(),
    expectedVersion: body.expected_version
  });
});

handle(resolveField, (call) => {
  const { body } = call;
  const reason = body.resolution_reason.trim();
  if (!reason) throw new Refusal(422, 'REASON_REQUIRED', 'This decision needs a reason');
  return decide(call, {
    decided: body.state === 'not_applicable' ? 'not_applicable' : '',
    reason,
    expectedVersion: body.expected_version
  });
});

handle(listFieldDecisions, (call) => {
  const { db } = call;
  const { portfolio, entity, fieldKey } = findField(call);
  const rows = db.all<Omit<FieldDecision, 'value'> & { value: string; node_id: number | null }>(
    `SELECT p.id, p.at, ${personSql()} AS user_name, p.state, p.value, p.reason,
       p.document_title, p.page AS page_number, p.quote AS quoted_text, p.node_id
     FROM portfolio_decisions p LEFT JOIN users ON users.id = p.user_id
     WHERE entity_id = :id AND field_key = :fieldKey ORDER BY p.id DESC`,
    { id: entity.id, fieldKey }
  );
  const known = rememberedIn(
    call,
    portfolio,
    rows.map((row) => row.node_id)
  );
  return {
    items: rows.map(({ node_id: nodeId, value, ...row }) => {
      const sees = nodeId === null || known.has(nodeId);
      return {
        ...row,
        value: JSON.parse(value) as unknown,
        document_title: sees ? row.document_title : '',
        quoted_text: sees ? row.quoted_text : ''
      };
    })
  };
});

// ---- What waits

type ReviewRow = FieldRow & {
  entity_name: string;
  building_name: string;
  entity_type: ReviewValue['entity_type'];
  claim_id: string;
  claim_value: string;
  claim_version: number;
  claim_node_id: number | null;
  title: string | null;
  content: number | null;
  page: number;
  boxes: string;
  quote: string;
};

handle(listReviewValues, (call) => {
  const { db, caller, query } = call;
  const portfolio = findPortfolio(call);
  const rows = db.all<ReviewRow>(
    `SELECT f.*, e.display_name AS entity_name, iif(b.id = e.id, '', b.display_name) AS building_name, e.entity_type,
       v.id AS claim_id, v.value AS claim_value,
       v.version AS claim_version, v.node_id AS claim_node_id, d.title, v.content, v.page, v.boxes, v.quote
     FROM portfolio_fields f JOIN portfolio_entities e ON e.id = f.entity_id AND e.status = 'active'
     JOIN portfolio_entities b ON b.id = e.building_id JOIN portfolio_values v ON v.id = f.value_id
     LEFT JOIN portfolio_documents d ON d.portfolio_id = v.portfolio_id AND d.node_id = v.node_id
     WHERE f.portfolio_id = :id AND f.state IN ('conflict', 'needs_review', 'provisional')
     ORDER BY (SELECT min(s.state) FROM portfolio_fields s WHERE s.entity_id = e.id
       AND s.state IN ('conflict', 'needs_review', 'provisional')), e.building_id, e.sort_name, e.id, f.state, f.field_key
     LIMIT :limit`,
    { id: portfolio.id, limit: query.limit ?? 200 }
  );
  const seen = seenIn(
    call,
    portfolio,
    rows.map((row) => row.claim_node_id)
  );
  const words = wordsFor(db, caller, portfolio);
  return {
    // Whoever may not see the paper can't judge what it says.
    items: rows
      .filter((row) => row.claim_node_id === null || seen.has(row.claim_node_id))
      .map((row): ReviewValue => {
        const { label, data_type, required } = words.field(row.field_key);
        return {
          entity_id: row.entity_id,
          entity_name: row.entity_name,
          building_name: row.building_name,
          entity_type: row.entity_type,
          field_key: row.field_key,
          field_label: label,
          data_type,
          criticality: required ? 'required' : 'optional',
          resolution_version: row.version,
          normalized_value: JSON.parse(row.claim_value) as unknown,
          resolved_value: row.decided === 'verified' ? (JSON.parse(row.decided_value!) as unknown) : null,
          claim_id: row.claim_id,
          version: row.claim_version,
          conflict: row.state === 'conflict',
          document_title: row.title ?? '',
          document_record_id: row.claim_node_id === null ? '' : String(row.claim_node_id),
          ...(row.claim_node_id !== null && { evidence: evidenceOf(row) })
        };
      }),
    total: countReviews(db, portfolio.id).field_claims
  };
});
