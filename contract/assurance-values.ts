import Type, { type Static } from 'typebox';
import {
  changeOf,
  cursorQuery,
  entityTypes,
  managing,
  next_cursor,
  portfolio,
  PortfolioEntity,
  reading
} from './asset-assurance.ts';
import { Evidence } from './assurance-documents.ts';
import { PortfolioIssue } from './assurance-issues.ts';
import { endpoint } from './endpoint.ts';
import { Id, Instant, nullable, OperationId } from './shapes.ts';

/** "money" and "json" come from the service alone: no kind of document offers them. */
export const fieldDataTypes = ['string', 'date', 'integer', 'decimal', 'boolean', 'money', 'json'] as const;
export type FieldDataType = (typeof fieldDataTypes)[number];

/**
 * "verified": a person has decided. "provisional": read surely, and counts until somebody decides. "conflict": papers
 * differ, and a value that was decided still counts. "needs_review": read, but not surely. "unresolved": nothing is known.
 */
export const resolutionStates = [
  'verified',
  'provisional',
  'conflict',
  'needs_review',
  'not_applicable',
  'unresolved'
] as const;
export type ResolutionState = (typeof resolutionStates)[number];

export const EntityField = Type.Object({
  definition: Type.Object({
    id: Type.String(),
    /** The document type and its field: "insurance.valid_until". */
    field_key: Type.String(),
    label: Type.String(),
    data_type: Type.Enum([...fieldDataTypes])
  }),
  resolution: Type.Object({
    state: Type.Enum([...resolutionStates]),
    /** What counts; null where nothing does. */
    resolved_value: Type.Unknown(),
    version: Type.Integer()
  })
});
export type EntityField = Static<typeof EntityField>;

const entity = `${portfolio}/entities/:entityId` as const;
const field = `${entity}/fields/:fieldKey` as const;

/** One place with its values, its open issues and where it lies; each list has at most `limit` entries. */
export const getEntityDossier = endpoint('GET', `${entity}/dossier`, {
  ...reading,
  query: Type.Object({ limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 200 })) }),
  answer: Type.Object({
    entity: PortfolioEntity,
    path: Type.Array(
      Type.Object({ id: Id, display_name: Type.String(), entity_type: Type.Enum([...entityTypes]) })
    ),
    fields: Type.Array(EntityField),
    issues: Type.Array(PortfolioIssue),
    document_count: Type.Integer(),
    issue_count: Type.Integer(),
    /** A checklist asks for something here. Without one nobody knows what is missing. */
    has_requirements: Type.Boolean()
  })
});
export type EntityDossier = Static<typeof getEntityDossier.answer>;

export const LeaseValue = Type.Object({
  state: Type.Enum([...resolutionStates]),
  value: Type.Unknown(),
  field_key: Type.String(),
  /** The document that proves it, for who may see it. */
  source: nullable(
    Type.Object({
      document_record_id: Id,
      workspace_id: Id,
      parent_node_id: nullable(Id),
      evidence: Evidence
    })
  )
});
export type LeaseValue = Static<typeof LeaseValue>;

export const PropertyUnit = Type.Object({
  ...PortfolioEntity.properties,
  /** Of a lease, or of the one that holds for a unit now: tenant, start, end, rent and deposit. */
  lease: nullable(
    Type.Object({
      id: Id,
      tenant: LeaseValue,
      start: LeaseValue,
      end: LeaseValue,
      rent: LeaseValue,
      deposit: LeaseValue
    })
  )
});
export type PropertyUnit = Static<typeof PropertyUnit>;

/**
 * All units below a place, however deep, each with its lease; the place's own leases, and those that belong to no unit,
 * stand by themselves.
 */
export const listPropertyUnits = endpoint('GET', `${entity}/units`, {
  ...reading,
  query: Type.Object(cursorQuery),
  answer: Type.Object({ items: Type.Array(PropertyUnit), next_cursor })
});

export const listEntityFields = endpoint('GET', `${entity}/fields`, {
  ...reading,
  answer: Type.Object({ entity: PortfolioEntity, items: Type.Array(EntityField) })
});

const claim = {
  source_kind: Type.Enum(['manual', 'document', 'import']),
  document_record_id: Type.String({ maxLength: 64 }),
  import_run_id: Type.String({ maxLength: 64 }),
  evidence_span_id: Type.String({ maxLength: 64 }),
  source_system: Type.String({ maxLength: 120 }),
  source_record_id: Type.String({ maxLength: 120 }),
  processing_run_id: Type.String({ maxLength: 64 }),
  /** As it stands in the source, or as it was typed. */
  raw_value: Type.String({ maxLength: 2000 }),
  normalized_value: Type.Unknown(),
  confidence: nullable(Type.Number()),
  derivation_method: Type.String({ maxLength: 40 }),
  provenance: Type.Object({ reason: Type.Optional(Type.String({ maxLength: 2000 })) }),
  observed_at: Instant
};

export const FieldClaim = Type.Object({
  id: Id,
  version: Type.Integer(),
  ...claim,
  document_title: Type.String(),
  document_workspace_id: Type.String(),
  document_parent_node_id: Type.Optional(Type.String()),
  /** The file was deleted since; its quote stays. */
  is_gone: Type.Boolean(),
  /** Whoever has entered it. */
  user_name: Type.String(),
  evidence: Type.Optional(Evidence)
});
export type FieldClaim = Static<typeof FieldClaim>;

/** The newest document first, and what people have entered where they entered it. */
export const listFieldClaims = endpoint('GET', `${field}/claims`, {
  ...reading,
  answer: Type.Object({ items: Type.Array(FieldClaim) })
});

/** A person's own value. It counts once it is adopted. The same value again is the one that is there. */
export const createFieldClaim = endpoint('POST', `${field}/claims`, {
  ...managing,
  body: Type.Object({
    ...claim,
    source_kind: Type.Enum(['manual']),
    operation_id: Type.Optional(OperationId)
  }),
  answer: FieldClaim
});

const decision = {
  controlling_claim_id: Type.String({ maxLength: 64 }),
  resolution_reason: Type.String({ maxLength: 2000 }),
  ...changeOf
};

export const adoptFieldClaim = endpoint('POST', `${field}/adoption`, {
  ...managing,
  body: Type.Object({ ...decision, expected_claim_version: Type.Integer() }),
  answer: EntityField
});

/** Without a value: it doesn't apply here. */
export const resolveField = endpoint('POST', `${field}/resolution`, {
  ...managing,
  body: Type.Object({ ...decision, state: Type.Enum(['not_applicable', 'unresolved']) }),
  answer: EntityField
});

/** Who decided it, and by which page, also years later. */
export const FieldDecision = Type.Object({
  id: Id,
  at: Instant,
  user_name: Type.String(),
  state: Type.Enum([...resolutionStates]),
  value: Type.Unknown(),
  reason: Type.String(),
  document_title: Type.String(),
  page_number: Type.Integer(),
  quoted_text: Type.String()
});
export type FieldDecision = Static<typeof FieldDecision>;

export const listFieldDecisions = endpoint('GET', `${field}/decisions`, {
  ...reading,
  answer: Type.Object({ items: Type.Array(FieldDecision) })
});

export const ReviewValue = Type.Object({
  entity_id: Id,
  entity_name: Type.String(),
  /** Of the building in which it lies; a building has none above it. */
  building_name: Type.String(),
  entity_type: Type.Enum([...entityTypes]),
  field_key: Type.String(),
  field_label: Type.String(),
  data_type: Type.Enum([...fieldDataTypes]),
  criticality: Type.Enum(['required', 'optional']),
  resolution_version: Type.Integer(),
  normalized_value: Type.Unknown(),
  /** What a person has decided before, and counts meanwhile. */
  resolved_value: Type.Unknown(),
  claim_id: Id,
  version: Type.Integer(),
  /** Papers differ, or one differs from what was decided. */
  conflict: Type.Boolean(),
  document_title: Type.String(),
  document_record_id: Type.String(),
  evidence: Type.Optional(Evidence)
});
export type ReviewValue = Static<typeof ReviewValue>;

/** What waits for a decision, place by place; conflicts first. */
export const listReviewValues = endpoint('GET', `${portfolio}/review-values`, {
  ...reading,
  query: Type.Object({ limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 500 })) }),
  answer: Type.Object({ items: Type.Array(ReviewValue), total: Type.Integer() })
});
