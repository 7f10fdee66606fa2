import Type, { type Static } from 'typebox';
import { SignatureVerdict } from './archive-signatures.ts';
import { DocumentGroup } from './archive-types.ts';
import { Bytes, company, endpoint } from './endpoint.ts';
import { Day, Id, Instant, nullable, OperationId } from './shapes.ts';

/** A document that the company keeps by law. Its file lies in the drive that the system keeps, and never changes. */
export const ArchiveDocument = Type.Object({
  id: Id,
  name: Type.String(),
  original_name: Type.String(),
  /** None while it waits in the review queue. */
  type_id: nullable(Id),
  type_name: Type.String(),
  date: Day,
  /** How long it is kept, in months; 0 for every kind of retention without a period. */
  duration: Type.Integer(),
  status: Type.Enum(['archived', 'review']),
  reviewed_at: nullable(Instant),
  signed: Type.Boolean(),
  /** What the file's signatures are worth, once they were read. */
  verdict: nullable(SignatureVerdict),
  certificate: Type.String(),
  valid_until: Type.String(),
  /** None for paper without a file. */
  node_id: nullable(Id),
  /** Where the paper lies. */
  storage_id: nullable(Id),
  mime_type: Type.String(),
  size_bytes: Type.Integer(),
  created_at: Instant
});
export type ArchiveDocument = Static<typeof ArchiveDocument>;

/** What the page learnt of the file's signature when it was made. */
const signature = {
  signed: Type.Optional(Type.Boolean()),
  /** The certificate's serial number. */
  certificate: Type.Optional(Type.String({ maxLength: 500 })),
  /** The certificate's last moment, as it names it: without a zone. */
  valid_until: Type.Optional(Type.String({ pattern: '^(\\d{4}-\\d\\d-\\d\\d \\d\\d:\\d\\d:\\d\\d)?$' }))
};

/** The file stands in the part "file". Paper names the unit in which it lies, and may come without a file. */
export const archiveFile = endpoint('POST', '/archive/documents', {
  access: company.archive('archive-document'),
  files: 'large',
  body: Type.Object({
    name: Type.String({ pattern: '\\S', maxLength: 255 }),
    type_id: Id,
    date: Day,
    /** A `RetentionChoice`: months, 0 for ever, or a word. Without one the type's rule holds. */
    duration: Type.Optional(Type.String({ pattern: '^(\\d{1,4}|UNTIL_ARCHIVE|UNTIL_CONDITION)$' })),
    storage_id: Type.Optional(Id),
    ...signature,
    operation_id: Type.Optional(OperationId)
  }),
  answer: ArchiveDocument
});

/** Only the file: somebody confirms its type and period later. */
export const quickArchiveFile = endpoint('POST', '/archive/documents/quick', {
  access: company.archive('archive-document'),
  files: 'large',
  body: Type.Object({ ...signature, operation_id: Type.Optional(OperationId) }),
  answer: ArchiveDocument
});

/** The types to choose from, by their groups. */
export const getDocumentTree = endpoint('GET', '/company/:companyId/document-tree', {
  access: company.archive('archive-document'),
  answer: Type.Object({ raw: Type.Array(DocumentGroup) })
});

export const getDocumentFile = endpoint('GET', '/document/:documentId', {
  access: company.archive('archive-document'),
  answer: Bytes
});

const SuggestedType = Type.Object({
  type_id: Id,
  type: Type.String(),
  group_id: Id,
  group: Type.String()
});

/** Which type a document seems to have. "maybe" wants a look by somebody who knows it. */
export const TypeSuggestion = Type.Object({
  sure: Type.Optional(SuggestedType),
  maybe: Type.Optional(SuggestedType),
  /** From 0 to 100. */
  confidence: Type.Integer()
});
export type TypeSuggestion = Static<typeof TypeSuggestion>;

/** With the text as far as the page has read it. Of scans it sends the file instead, which is read here. */
export const suggestDocumentType = endpoint('POST', '/archive/documents/type-suggestion', {
  access: company.archive('archive-document'),
  files: 1,
  reads: true,
  audit: false,
  body: Type.Object({
    name: Type.String({ maxLength: 255 }),
    text: Type.Optional(Type.String({ maxLength: 20_000 }))
  }),
  answer: TypeSuggestion
});

/** For a file of the drive, by the text that was read in it. Nothing for one that is archived already. */
export const suggestNodeType = endpoint('GET', '/drive/nodes/:nodeId/type-suggestion', {
  access: company.archive('archive-document'),
  answer: TypeSuggestion
});

/** Their archive books were handed over, so what is archived for them now gets into none. */
export const listClosedYears = endpoint('GET', '/company/:companyId/archive-closed-years', {
  access: company.archive('archive-document'),
  answer: Type.Array(Type.Integer())
});

/** What waits in each room of the archive. */
export const countArchiveWaiting = endpoint('GET', '/company/:companyId/archive-waiting', {
  access: company.archive('archive-document'),
  answer: Type.Object({
    /** Documents whose type nobody has confirmed. */
    documents: Type.Integer(),
    /** Past years whose transcript isn't handed over. */
    books: Type.Integer(),
    /** Files whose signatures lapse within 30 days, or have lapsed. */
    signatures: Type.Integer(),
    /** Open ones that are late, or due within a week. */
    deadlines: Type.Integer()
  })
});
export type ArchiveWaiting = Static<typeof countArchiveWaiting.answer>;
