import Type, { type Static } from 'typebox';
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
  signed: Type.Boolean(),
  certificate: Type.String(),
  valid_until: Type.String(),
  node_id: Id,
  mime_type: Type.String(),
  size_bytes: Type.Integer(),
  created_at: Instant
});
export type ArchiveDocument = Static<typeof ArchiveDocument>;

/** The file stands in the part "file". */
export const archiveFile = endpoint('POST', '/archive/documents', {
  access: company('archive-document'),
  files: 'large',
  body: Type.Object({
    name: Type.String({ pattern: '\\S', maxLength: 255 }),
    type_id: Id,
    date: Day,
    /** 0 takes the period of the type. */
    duration: Type.Integer({ minimum: 0, maximum: 12_000 }),
    signed: Type.Optional(Type.Boolean()),
    certificate: Type.Optional(Type.String({ maxLength: 500 })),
    valid_until: Type.Optional(Type.String({ maxLength: 40 })),
    operation_id: Type.Optional(OperationId)
  }),
  answer: ArchiveDocument
});

/** Only the file: somebody confirms its type and period later. */
export const quickArchiveFile = endpoint('POST', '/archive/documents/quick', {
  access: company('archive-document'),
  files: 'large',
  body: Type.Object({ operation_id: Type.Optional(OperationId) }),
  answer: ArchiveDocument
});

export const getDocumentFile = endpoint('GET', '/document/:documentId', {
  access: company('archive-document'),
  answer: Bytes
});
