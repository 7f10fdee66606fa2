import Type, { type Static } from 'typebox';
import {
  changeOf,
  cursorQuery,
  entityTypes,
  managing,
  next_cursor,
  portfolio,
  reading
} from './asset-assurance.ts';
import { Bytes, endpoint, Nothing } from './endpoint.ts';
import { Day, Id, Instant, nullable, OperationId, PageNumber } from './shapes.ts';

/** Of files that a caller may not see in the drive, neither names nor contents are told: they aren't in these lists. */

// ---- Where documents are looked for

export const DiscoveryStatus = Type.Object({
  document_scope: Type.Enum(['company', 'folder']),
  /** All but its id is empty for who may not see it, and where it was deleted. */
  folder: nullable(
    Type.Object({
      id: Id,
      workspace_id: Type.String(),
      path: Type.String(),
      name: Type.String(),
      is_gone: Type.Boolean()
    })
  ),
  /** Nobody answers any more for what is read there: whoever may see all of it chooses the place anew. */
  is_paused: Type.Boolean(),
  counts: Type.Object({
    files_total: Type.Integer(),
    files_processing: Type.Integer(),
    files_pending_recognition: Type.Integer(),
    files_failed: Type.Integer()
  }),
  last_job: nullable(
    Type.Object({
      id: Id,
      status: Type.Enum(['pending', 'running', 'completed', 'failed']),
      created_at: Instant,
      completed_at: nullable(Instant),
      result: nullable(Type.Unknown())
    })
  )
});
export type DiscoveryStatus = Static<typeof DiscoveryStatus>;

export const getDiscovery = endpoint('GET', `${portfolio}/discovery`, {
  ...reading,
  answer: DiscoveryStatus
});

/** Null: all drives of the company, which only administrators choose. 403 FOLDER_REQUIRED. 409 FOREIGN_FOLDER. */
export const setDiscoveryFolder = endpoint('PUT', `${portfolio}/discovery`, {
  ...managing,
  body: Type.Object({ folder_id: nullable(Id) }),
  answer: DiscoveryStatus
});

/** Looks through the folder again, then compares all with the requirements. */
export const checkPortfolio = endpoint('POST', `${portfolio}/check`, {
  ...managing,
  answer: DiscoveryStatus
});

// ---- Source files and how they were read

export const SourceFile = Type.Object({
  document_record_id: Id,
  name: Type.String(),
  folder: Type.String(),
  status: Type.Enum(['processing', 'processed', 'needs_review', 'failed', 'unmapped']),
  type_name: Type.String(),
  updated_at: Instant,
  size_bytes: Type.Integer(),
  page_count: Type.Integer(),
  /** Why it couldn't be read: a code, or "". */
  health_error: Type.String()
});
export type SourceFile = Static<typeof SourceFile>;

export const SourceSummary = Type.Object({
  total_files: Type.Integer(),
  terminal_files: Type.Integer(),
  /** Those that belong to a place, and those that don't yet. */
  mapped_files: Type.Integer(),
  unmapped_files: Type.Integer(),
  processing_files: Type.Integer(),
  error_files: Type.Integer(),
  needs_review_files: Type.Integer(),
  untracked_files: Type.Integer()
});
export type SourceSummary = Static<typeof SourceSummary>;

/** The last changed first. With a `limit` of 1 only the summary is wanted. */
export const listSourceFiles = endpoint('GET', `${portfolio}/sources`, {
  ...reading,
  query: Type.Object({ search: Type.Optional(Type.String({ maxLength: 200 })), ...cursorQuery }),
  answer: Type.Object({ items: Type.Array(SourceFile), next_cursor, summary: SourceSummary })
});

export const ProcessingRun = Type.Object({
  id: Id,
  started_at: Instant,
  finished_at: nullable(Instant),
  status: Type.Enum(['running', 'completed', 'failed']),
  /** What began it. */
  reason: Type.Enum(['new_files', 'configuration', 'check']),
  file_count: Type.Integer(),
  failed_count: Type.Integer()
});
export type ProcessingRun = Static<typeof ProcessingRun>;

export const listProcessingRuns = endpoint('GET', `${portfolio}/processing-runs`, {
  ...reading,
  query: Type.Object(cursorQuery),
  answer: Type.Object({ items: Type.Array(ProcessingRun), next_cursor })
});

export const ProcessingPageOutcome = Type.Object({
  id: Id,
  document_record_id: Id,
  document_name: Type.String(),
  page_number: Type.Integer(),
  /** "text": its own text; "recognised": a picture. */
  method: Type.Enum(['text', 'recognised', 'none']),
  processing_failure_code: Type.String()
});
export type ProcessingPageOutcome = Static<typeof ProcessingPageOutcome>;

/** What couldn't be read comes first. `next_page_after` is 0 at the end. */
export const listProcessingPages = endpoint('GET', `${portfolio}/processing-runs/:runId/pages`, {
  ...reading,
  query: Type.Object({
    after_page: Type.Optional(Type.Integer({ minimum: 0 })),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 200 }))
  }),
  answer: Type.Object({ items: Type.Array(ProcessingPageOutcome), next_page_after: Type.Integer() })
});

// ---- The register

export const documentStates = ['linked', 'needs_review', 'failed'] as const;
export type DocumentRegisterState = (typeof documentStates)[number];

const LinkedEntity = Type.Object({
  id: Id,
  display_name: Type.String(),
  entity_type: Type.Enum([...entityTypes])
});

export const DocumentRegisterItem = Type.Object({
  /** The drive's file. */
  document_record_id: Id,
  title: Type.String(),
  /** The key of its type; "" where that isn't known. */
  category: Type.String(),
  category_name: Type.String(),
  state: Type.Enum([...documentStates]),
  /** Why it couldn't be read: a code, or "". */
  health_error: Type.String(),
  updated_at: Instant,
  size_bytes: Type.Optional(Type.Integer()),
  /** The drive's revision that was read. */
  content_version_id: Type.String(),
  entities: Type.Array(LinkedEntity),
  version: Type.Integer()
});
export type DocumentRegisterItem = Static<typeof DocumentRegisterItem>;

/** Beyond the end the last page is answered. */
export const listRegisterDocuments = endpoint('GET', `${portfolio}/documents`, {
  ...reading,
  query: Type.Object({
    page: Type.Optional(PageNumber),
    per_page: Type.Optional(Type.Integer({ minimum: 1, maximum: 1000 })),
    state: Type.Optional(Type.Enum(['', ...documentStates])),
    /** Also those of what lies below it. */
    entity_id: Type.Optional(Id),
    category: Type.Optional(Type.String({ maxLength: 80 })),
    search: Type.Optional(Type.String({ maxLength: 200 }))
  }),
  answer: Type.Object({
    items: Type.Array(DocumentRegisterItem),
    page: Type.Integer(),
    total_items: Type.Integer()
  })
});

/** Where a value stands: boxes from 0 to 1 of the page, from its upper left corner. Office files have a quote alone. */
export const Evidence = Type.Object({
  page_number: Type.Integer(),
  bounding_boxes: Type.Array(
    Type.Object({ x: Type.Number(), y: Type.Number(), width: Type.Number(), height: Type.Number() })
  ),
  quoted_text: Type.String(),
  content_version_id: Type.String()
});
export type Evidence = Static<typeof Evidence>;

export const DocumentFact = Type.Object({
  field_key: Type.String(),
  label: Type.String(),
  data_type: Type.String(),
  value: Type.Unknown(),
  /** How surely it was read, from 0 to 1. */
  confidence: nullable(Type.Number()),
  entity_id: nullable(Id),
  evidence: Evidence
});
export type DocumentFact = Static<typeof DocumentFact>;

export const DocumentLink = Type.Object({
  id: Id,
  entity: LinkedEntity,
  state: Type.Enum(['proposed', 'confirmed', 'rejected']),
  confidence: nullable(Type.Number()),
  version: Type.Integer()
});
export type DocumentLink = Static<typeof DocumentLink>;

export const RegisterDocument = Type.Object({
  ...DocumentRegisterItem.properties,
  facts: Type.Array(DocumentFact),
  links: Type.Array(DocumentLink),
  /** The document and its renewals; empty where it stands alone. */
  family: Type.Array(
    Type.Object({ document_record_id: Id, title: Type.String(), valid_from: nullable(Day) })
  ),
  workspace_id: Id,
  parent_node_id: nullable(Id)
});
export type RegisterDocument = Static<typeof RegisterDocument>;

export const getRegisterDocument = endpoint('GET', `${portfolio}/documents/:documentId`, {
  ...reading,
  answer: RegisterDocument
});

/** As a PDF, photos too; office files as they are. Without a version, the one that was read. 404 where it is gone. */
export const getDocumentContent = endpoint('GET', `${portfolio}/documents/:documentId/content`, {
  ...reading,
  query: Type.Object({ content_version_id: Type.Optional(Type.String({ maxLength: 20 })) }),
  answer: Bytes
});

/** What the page makes a file of, or prints. */
export const exportContents = ['documents', 'tasks', 'report'] as const;
export type ExportContent = (typeof exportContents)[number];

/** The page makes such files by itself. Where support staff do so, it stands in the trail of their access. */
export const reportPortfolioExport = endpoint('POST', `${portfolio}/exports`, {
  ...reading,
  reads: true,
  audit: false,
  isRepeatable: true,
  body: Type.Object({ content: Type.Enum([...exportContents]) }),
  answer: Nothing
});

export const setDocumentType = endpoint('PUT', `${portfolio}/documents/:documentId/type`, {
  ...managing,
  body: Type.Object({ category: Type.String({ maxLength: 80 }), ...changeOf }),
  answer: RegisterDocument
});

export const linkDocument = endpoint('POST', `${portfolio}/documents/:documentId/links`, {
  ...managing,
  body: Type.Object({ entity_id: Id, operation_id: Type.Optional(OperationId) }),
  answer: RegisterDocument
});

/** Into the family of another document, or into one of its own. */
export const setDocumentFamily = endpoint('PUT', `${portfolio}/documents/:documentId/family`, {
  ...managing,
  body: Type.Object({ with_document_id: nullable(Id), ...changeOf }),
  answer: RegisterDocument
});

export const LinkEvent = Type.Object({
  id: Id,
  at: Instant,
  entity_name: Type.String(),
  action: Type.Enum(['proposed', 'confirmed', 'rejected', 'type_changed']),
  /** Nobody where the system did it. */
  user_name: Type.String(),
  note: Type.String()
});
export type LinkEvent = Static<typeof LinkEvent>;

export const listLinkHistory = endpoint('GET', `${portfolio}/documents/:documentId/links`, {
  ...reading,
  query: Type.Object(cursorQuery),
  answer: Type.Object({ items: Type.Array(LinkEvent), next_cursor })
});

// ---- What waits for a person

export const ProposedDocumentLink = Type.Object({
  id: Id,
  version: Type.Integer(),
  document_record_id: Id,
  document_title: Type.String(),
  category_name: Type.String(),
  entity: LinkedEntity,
  confidence: Type.Number(),
  quoted_text: Type.String()
});
export type ProposedDocumentLink = Static<typeof ProposedDocumentLink>;

export const listDocumentLinks = endpoint('GET', `${portfolio}/document-links`, {
  ...reading,
  query: Type.Object({ state: Type.Enum(['proposed']), ...cursorQuery }),
  answer: Type.Object({ items: Type.Array(ProposedDocumentLink), next_cursor, total: Type.Integer() })
});

export const decideDocumentLink = endpoint('POST', `${portfolio}/document-links/:linkId/decision`, {
  ...managing,
  body: Type.Object({
    decision: Type.Enum(['confirm', 'reject']),
    review_note: Type.String({ maxLength: 2000 }),
    ...changeOf
  })
});

/** A place that a document names, and that isn't there. */
export const EntityProposal = Type.Object({
  id: Id,
  version: Type.Integer(),
  entity_type: Type.Enum([...entityTypes]),
  display_name: Type.String(),
  address: Type.String(),
  parent: nullable(LinkedEntity),
  document_record_id: Id,
  document_title: Type.String(),
  confidence: Type.Number(),
  quoted_text: Type.String()
});
export type EntityProposal = Static<typeof EntityProposal>;

export const listEntityProposals = endpoint('GET', `${portfolio}/proposals`, {
  ...reading,
  answer: Type.Object({
    items: Type.Array(EntityProposal),
    counts: Type.Object({
      document_links: Type.Integer(),
      entity_proposals: Type.Integer(),
      field_claims: Type.Integer()
    })
  })
});

/** "merge" links the document with a place that is there. */
export const decideEntityProposal = endpoint('POST', `${portfolio}/proposals/:proposalId/decision`, {
  ...managing,
  body: Type.Object({
    decision: Type.Enum(['confirm', 'merge', 'reject']),
    target_entity_id: Type.String({ maxLength: 64 }),
    review_note: Type.String({ maxLength: 2000 }),
    ...changeOf
  })
});

// ---- Renewals

export const renewalStates = ['waiting', 'held', 'rejected', 'active'] as const;

/** A newer document that takes the place of another by itself, once it begins. */
export const Renewal = Type.Object({
  id: Id,
  version: Type.Integer(),
  state: Type.Enum([...renewalStates]),
  activate_at: nullable(Day),
  entity: LinkedEntity,
  type_name: Type.String(),
  /** Empty for who may not see the file. */
  document_record_id: Type.String(),
  document_title: Type.String(),
  content_version_id: Type.String(),
  previous_title: Type.String()
});
export type Renewal = Static<typeof Renewal>;

/** Those that haven't taken effect, and those of the last year; the next first. */
export const listRenewals = endpoint('GET', `${portfolio}/renewals`, {
  ...reading,
  query: Type.Object({ state: Type.Optional(Type.Enum([...renewalStates])) }),
  answer: Type.Object({ items: Type.Array(Renewal) })
});

export const decideRenewal = endpoint('POST', `${portfolio}/renewals/:renewalId/decision`, {
  ...managing,
  body: Type.Object({ decision: Type.Enum(['hold', 'resume', 'reject']), ...changeOf }),
  answer: Renewal
});
