import Type, { type Static } from 'typebox';
import { changeOf, managers, managing, portfolio, reading } from './asset-assurance.ts';
import { Evidence, SourceSummary } from './assurance-documents.ts';
import { company, endpoint } from './endpoint.ts';
import type { PermissionKey } from './permissions.ts';
import { Id, Instant, nullable, OperationId } from './shapes.ts';

// ---- Kinds of documents

export const keypointDataTypes = ['string', 'date', 'integer', 'decimal', 'boolean'] as const;

export const DocumentKeypoint = Type.Object({
  key: Type.String({ minLength: 1, maxLength: 60, pattern: '^[a-z0-9_]+$' }),
  label: Type.String({ minLength: 1, maxLength: 180 }),
  data_type: Type.Enum([...keypointDataTypes]),
  /** Further words that stand before the value, one a line. */
  labelsText: Type.String({ maxLength: 4000 }),
  required: Type.Boolean()
});
export type DocumentKeypoint = Static<typeof DocumentKeypoint>;

export const PortfolioDocumentType = Type.Object({
  key: Type.String({ minLength: 1, maxLength: 60, pattern: '^[a-z0-9_]+$' }),
  name: Type.String({ minLength: 1, maxLength: 180 }),
  /** Further names that stand in such documents, one a line. */
  aliasesText: Type.String({ maxLength: 4000 }),
  retired: Type.Boolean(),
  renewal_mode: Type.Enum(['manual', 'automatic']),
  renewal_start_field: Type.String({ maxLength: 60 }),
  renewal_expiry_field: Type.String({ maxLength: 60 }),
  renewal_coverage_field: Type.String({ maxLength: 60 }),
  keypoints: Type.Array(DocumentKeypoint, { maxItems: 60 })
});
export type PortfolioDocumentType = Static<typeof PortfolioDocumentType>;

const content = {
  legal_entities: Type.Array(Type.String({ minLength: 1, maxLength: 200 }), { maxItems: 200 }),
  document_types: Type.Array(PortfolioDocumentType, { maxItems: 200 })
};
export const ConfigurationContent = Type.Object(content);
export type ConfigurationContent = Static<typeof ConfigurationContent>;

export const PortfolioConfiguration = Type.Object({
  name: Type.String(),
  country_code: Type.String(),
  base_currency: Type.String(),
  /** What the user sees and changes: the saved draft while there is one, else what is in force. */
  ...content,
  /** Sent back by the next save. */
  revision: Type.Integer(),
  /** Saved, but not in force yet. */
  draft: nullable(Type.Object({ revision: Type.Integer() })),
  is_published: Type.Boolean(),
  published_at: nullable(Instant)
});
export type PortfolioConfiguration = Static<typeof PortfolioConfiguration>;

const configuration = `${portfolio}/configuration` as const;

export const getPortfolioConfiguration = endpoint('GET', configuration, {
  ...reading,
  answer: PortfolioConfiguration
});

/** 409 REVISION_CONFLICT. 422 RENEWAL_FIELDS_REQUIRED. */
export const savePortfolioConfiguration = endpoint('PUT', configuration, {
  ...managing,
  body: Type.Object({
    configuration: ConfigurationContent,
    expected_revision: Type.Integer(),
    operation_id: Type.Optional(OperationId)
  }),
  answer: PortfolioConfiguration
});

/** The portfolio's files are then read again. Other kinds of documents: 403 SCOPE_FORBIDDEN for who may not see all files. */
export const publishPortfolioConfiguration = endpoint('POST', `${configuration}/publication`, {
  ...managing,
  body: Type.Object({ expected_revision: Type.Integer(), operation_id: Type.Optional(OperationId) }),
  answer: PortfolioConfiguration
});

export const ExtractionPreviewResult = Type.Object({
  document_record_id: Id,
  /** "pending_text": its text isn't there yet. */
  status: Type.Enum(['pending_text', 'recognised', 'needs_review', 'failed']),
  document_type_key: Type.Optional(Type.String()),
  document_type_name: Type.String(),
  keypoints: Type.Array(
    Type.Object({
      label: Type.String(),
      value: Type.Unknown(),
      quoted_text: Type.Optional(Type.String()),
      evidence: Type.Optional(Evidence)
    })
  )
});
export type ExtractionPreviewResult = Static<typeof ExtractionPreviewResult>;

/** Reads documents with kinds that aren't saved, and changes nothing. */
export const previewPortfolioConfiguration = endpoint('POST', `${configuration}/preview`, {
  ...managing,
  audit: false,
  body: Type.Object({
    configuration: ConfigurationContent,
    document_ids: Type.Array(Id, { minItems: 1, maxItems: 20 })
  }),
  answer: Type.Object({
    items: Type.Array(ExtractionPreviewResult),
    summary: Type.Object({ unknown_page_count: Type.Integer() })
  })
});

// ---- How surely something must be read

export const readableKinds = ['pdf', 'office', 'image', 'mail'] as const;

const policy = {
  /** New files are read by themselves. */
  is_automatic: Type.Boolean(),
  /** From 0 to 1: what is read less surely isn't proposed. */
  type_threshold: Type.Number({ minimum: 0, maximum: 1 }),
  link_threshold: Type.Number({ minimum: 0, maximum: 1 }),
  value_threshold: Type.Number({ minimum: 0, maximum: 1 }),
  file_kinds: Type.Array(Type.Enum([...readableKinds]), { maxItems: readableKinds.length }),
  reads_scans: Type.Boolean()
};
export const ProcessingPolicy = Type.Object({ ...policy, version: Type.Integer() });
export type ProcessingPolicy = Static<typeof ProcessingPolicy>;

export const getProcessingPolicy = endpoint('GET', `${portfolio}/processing-policy`, {
  ...reading,
  answer: ProcessingPolicy
});
export const saveProcessingPolicy = endpoint('PUT', `${portfolio}/processing-policy`, {
  ...managing,
  body: Type.Object({ ...policy, ...changeOf }),
  answer: ProcessingPolicy
});

// ---- Support staff

export const SupportAccessGrant = Type.Object({
  id: Id,
  version: Type.Integer(),
  support_user_id: Id,
  support_user_name: Type.String(),
  content_access: Type.Boolean(),
  export_access: Type.Boolean(),
  reason: Type.String(),
  ticket_reference: Type.String(),
  created_at: Instant,
  expires_at: Instant,
  effective_status: Type.Enum(['active', 'expired', 'revoked'])
});
export type SupportAccessGrant = Static<typeof SupportAccessGrant>;

export const SupportAccessEvent = Type.Object({
  id: Id,
  at: Instant,
  /** "opened" is the first look at the portfolio, "read" a document of it. */
  action: Type.Enum(['granted', 'revoked', 'opened', 'read', 'exported']),
  /** The document's name, or which of `exportContents` was taken along. */
  subject: Type.String(),
  actor_name: Type.String(),
  support_user_name: Type.String(),
  reason: Type.String()
});
export type SupportAccessEvent = Static<typeof SupportAccessEvent>;

export const getSupportAccess = endpoint('GET', `${portfolio}/support-access`, {
  ...managers,
  answer: Type.Object({
    candidates: Type.Array(
      Type.Object({ id: Id, name: Type.String(), email: Type.String(), eligible: Type.Boolean() })
    ),
    max_duration_hours: Type.Integer(),
    grants: Type.Array(SupportAccessGrant),
    audit: Type.Array(SupportAccessEvent)
  })
});

/** 409 GRANT_EXISTS: one person has one grant at a time. 422 INVALID_DURATION. */
export const createSupportAccess = endpoint('POST', `${portfolio}/support-access`, {
  ...managers,
  body: Type.Object({
    support_user_id: Id,
    content_access: Type.Boolean(),
    /** Comes with the contents alone. */
    export_access: Type.Boolean(),
    reason: Type.String({ minLength: 10, maxLength: 2000 }),
    ticket_reference: Type.String({ minLength: 1, maxLength: 200 }),
    expires_at: Instant,
    operation_id: Type.Optional(OperationId)
  }),
  answer: SupportAccessGrant
});

export const revokeSupportAccess = endpoint('POST', `${portfolio}/support-access/:grantId/revocation`, {
  ...managers,
  body: Type.Object(changeOf),
  answer: SupportAccessGrant
});

// ---- Ready-made roles

const presetPermissions = [
  'asset-assurance-read',
  'asset-assurance-manage',
  'asset-assurance-rulebooks-manage'
] as const satisfies readonly PermissionKey[];

export const AccessPreset = Type.Object({
  key: Type.Enum(['portfolio_reader', 'portfolio_manager', 'portfolio_administrator']),
  permissions: Type.Array(Type.Enum([...presetPermissions])),
  /** The company has a role that was made from it. */
  created: Type.Boolean(),
  /** How many people hold it. */
  member_count: Type.Integer()
});
export type AccessPreset = Static<typeof AccessPreset>;

const presets = '/company/:companyId/asset-assurance/access-presets';
export const listAccessPresets = endpoint('GET', presets, {
  access: company('asset-assurance-read'),
  answer: Type.Object({
    items: Type.Array(AccessPreset),
    /** Somebody has rights to real estate of his own, or there is a role that gives them. */
    has_role: Type.Boolean()
  })
});
/** Makes the role, under a name in the company's language. 409 ROLE_EXISTS. */
export const createPresetRole = endpoint('POST', `${presets}/:presetKey/role`, {
  access: company('users-manipulation'),
  body: Type.Object({ operation_id: Type.Optional(OperationId) }),
  answer: AccessPreset
});

// ---- Reports

const Figures = Type.Object({
  portfolio_name: Type.String(),
  created_at: Instant,
  buildings: Type.Array(
    Type.Object({
      name: Type.String(),
      address: Type.String(),
      units: Type.Integer(),
      leased_units: Type.Integer(),
      /** A month, by currency; only what is known. `unconfirmed` is the part of it that nobody has confirmed, if any. */
      rent: Type.Array(
        Type.Object({
          currency: Type.String(),
          amount: Type.String(),
          unconfirmed: Type.Optional(Type.String())
        })
      ),
      /** Leases whose rent isn't among it, since nothing tells it or papers differ. Older reports don't say. */
      unknown_rents: Type.Optional(Type.Integer()),
      documents: Type.Integer(),
      open_issues: Type.Integer(),
      critical_issues: Type.Integer()
    })
  ),
  /** Values are missing that stand in files which the caller may not see, and that nobody has confirmed. */
  leaves_out: Type.Optional(Type.Boolean()),
  /** False where no checklist asks for anything, so nothing can run out. Older reports don't say. */
  has_requirements: Type.Optional(Type.Boolean()),
  deadlines: Type.Array(
    Type.Object({
      due_on: Type.String(),
      subject: Type.String(),
      subject_key: Type.String(),
      entity_name: Type.String(),
      is_verified: Type.Boolean()
    })
  ),
  sources: SourceSummary
});
export const PortfolioReport = Type.Object({
  ...Figures.properties,
  /** The documents behind it can still be opened. */
  originals_available: Type.Boolean()
});
export type PortfolioReport = Static<typeof PortfolioReport>;

export const SavedReport = Type.Object({
  id: Id,
  name: Type.String(),
  created_at: Instant,
  created_by_name: Type.String(),
  building_count: Type.Integer(),
  open_issues: Type.Integer()
});
export type SavedReport = Static<typeof SavedReport>;

export const getCurrentReport = endpoint('GET', `${portfolio}/reports/current`, {
  ...reading,
  answer: PortfolioReport
});
export const listReports = endpoint('GET', `${portfolio}/reports`, {
  ...reading,
  answer: Type.Object({ items: Type.Array(SavedReport) })
});
/** Keeps the figures as they are now. */
export const saveReport = endpoint('POST', `${portfolio}/reports`, {
  ...managing,
  body: Type.Object({ operation_id: Type.Optional(OperationId) }),
  answer: SavedReport
});
export const getReport = endpoint('GET', `${portfolio}/reports/:reportId`, {
  ...reading,
  answer: PortfolioReport
});
export const deleteReport = endpoint('DELETE', `${portfolio}/reports/:reportId`, { ...managing });
