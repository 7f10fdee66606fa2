import Type, { type Static } from 'typebox';
import { DriveNode, Party } from './drive.ts';
import { DocumentInsights } from './drive-search.ts';
import { Bytes, company, endpoint, Nothing, signedIn } from './endpoint.ts';
import { Id, Instant, nullable, OperationId, PageNumber, seen } from './shapes.ts';

/** A document that another company has sent. */
export const ReceivedShare = Type.Object({
  id: Id,
  /** The company that got it. */
  company_id: Id,
  company_name: Type.String(),
  document: Type.Object({
    name: Type.String(),
    /** "invoice", "fiscal_receipt", "dispatch_advice" or "file". */
    type: Type.String(),
    mime_type: Type.String(),
    size_bytes: Type.Integer(),
    is_google_native: Type.Boolean(),
    is_generated: Type.Boolean(),
    google_drive_mime: Type.String(),
    /** Whether it may be downloaded, and whether it may be put into a drive. */
    can_save: Type.Boolean(),
    can_store_copy: Type.Boolean()
  }),
  /** False once the sender has withdrawn it. */
  has_file: Type.Boolean(),
  source_company: Party,
  shared_by: Party,
  message: Type.String(),
  shared_at: Instant,
  is_new: Type.Boolean(),
  /** Where it was saved, by hand or by a rule; the last place counts. */
  saved_node_id: nullable(Id)
});
export type ReceivedShare = Static<typeof ReceivedShare>;

/** Without a company, everything that those of the caller's companies received where he works with documents. */
const OfCompany = { company_id: Type.Optional(Id) };
const Named = Type.Object({ id: Id, name: Type.String() });

/** The last received first. */
export const listReceivedShares = endpoint('GET', '/share/received', {
  access: { ...signedIn, family: 'archive' },
  query: Type.Object({
    ...OfCompany,
    page: Type.Optional(PageNumber),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 })),
    q: Type.Optional(Type.String({ maxLength: 200 })),
    source_company_id: Type.Optional(Id),
    shared_by_id: Type.Optional(Id),
    status: Type.Optional(Type.Enum(['new', 'saved'])),
    unread_only: Type.Optional(Type.Boolean())
  }),
  answer: Type.Object({
    items: Type.Array(ReceivedShare),
    total: Type.Integer(),
    page: Type.Integer(),
    limit: Type.Integer(),
    has_more: Type.Boolean(),
    facets: Type.Object({ companies: Type.Array(Named), users: Type.Array(Named) })
  })
});

export const ReceivedSharesSummary = Type.Object({
  total: Type.Integer(),
  new_count: Type.Integer(),
  company_count: Type.Integer(),
  /** The company that sent last comes first. */
  companies: Type.Array(
    Type.Object({
      id: Id,
      name: Type.String(),
      logo_url: Type.String(),
      count: Type.Integer(),
      new_count: Type.Integer()
    })
  ),
  /** `announcements` holds the newest three of them. */
  announcement_count: Type.Integer(),
  announcements: Type.Array(ReceivedShare),
  /** Goes back with `announceReceivedShares` once the user has seen them. */
  announcement_through: Type.String()
});
export type ReceivedSharesSummary = Static<typeof ReceivedSharesSummary>;

export const getReceivedSummary = endpoint('GET', '/share/received/summary', {
  access: { ...signedIn, family: 'archive' },
  query: Type.Object(OfCompany),
  answer: ReceivedSharesSummary
});

/** They were announced to the caller and won't be again; what came later, or to another company, will. */
export const announceReceivedShares = endpoint('POST', '/share/received/announced', {
  access: { ...signedIn, family: 'archive' },
  body: Type.Object({ through: Type.String({ maxLength: 64 }), ...OfCompany }),
  answer: Nothing,
  reads: true,
  audit: false
});

export const getReceivedShare = endpoint('GET', '/share/received/:receivedId', {
  access: company.archive('archive-document'),
  answer: ReceivedShare
});

export const getReceivedContent = endpoint('GET', '/share/received/:receivedId/content', {
  access: company.archive('archive-document'),
  /** To be kept, which the sender may have forbidden, and not only to be shown. */
  query: Type.Object({ download: Type.Optional(Type.Boolean()) }),
  answer: Bytes
});

export const getReceivedInsights = endpoint('GET', '/share/received/:receivedId/insights', {
  access: company.archive('archive-document'),
  answer: DocumentInsights
});

export const seeReceivedShare = endpoint('POST', '/share/received/:receivedId/seen', {
  access: company.archive('archive-document'),
  answer: Nothing,
  reads: true,
  audit: false
});

/** Puts a copy into a folder of any company where the caller may write. */
export const saveReceivedShare = endpoint('POST', '/share/received/:receivedId/save', {
  access: company.archive('archive-document'),
  body: Type.Object({ parent_node_id: Id, operation_id: Type.Optional(OperationId) }),
  answer: Type.Object({ node: DriveNode })
});

// ---- Rules that file them

const rule = {
  name: Type.String({ maxLength: 200 }),
  /** At least one of the two conditions is needed: 400 RULE_CONDITION_REQUIRED. */
  source_company_id: nullable(Id),
  shared_by_id: nullable(Id),
  company_id: Id,
  workspace_id: Id,
  parent_node_id: Id,
  is_active: Type.Boolean(),
  /** The lowest that matches files the document. */
  priority: Type.Integer()
};

export const ReceivedShareRule = Type.Object({
  ...rule,
  id: Id,
  version: Type.Integer(),
  /** Why the service has paused it. What comes meanwhile waits until somebody switches it on again. */
  paused_reason: Type.Enum(['', 'TARGET_TRASHED', 'RIGHTS_LOST', 'MAKER_LEFT']),
  source_company: nullable(Named),
  shared_by: nullable(Named),
  company: Named,
  workspace: Named,
  /**
   * Its path below the drive's root folder, with " / " between the folders; empty for the root itself. Without a name it is
   * one that the caller may not see.
   */
  folder: Type.Object({ ...Named.properties, path: Type.String() })
});
export type ReceivedShareRule = Static<typeof ReceivedShareRule>;

const ruleForm = { ...rule, priority: Type.Optional(Type.Integer()) };

/** In the order in which they are tried. */
export const listReceivedRules = endpoint('GET', '/share/received-rules', {
  access: signedIn,
  query: Type.Object(OfCompany),
  answer: Type.Array(ReceivedShareRule)
});

export const createReceivedRule = endpoint('POST', '/share/received-rules', {
  access: company('archive-document'),
  body: Type.Object({ ...ruleForm, operation_id: Type.Optional(OperationId) }),
  answer: ReceivedShareRule
});

export const updateReceivedRule = endpoint('PUT', '/share/received-rules/:receivedRuleId', {
  access: company('archive-document'),
  body: Type.Object({ ...ruleForm, ...seen }),
  answer: ReceivedShareRule
});

export const deleteReceivedRule = endpoint('DELETE', '/share/received-rules/:receivedRuleId', {
  access: company('archive-document'),
  answer: Nothing
});
