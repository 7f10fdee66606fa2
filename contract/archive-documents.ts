import Type, { type Static } from 'typebox';
import { retentionKinds } from '#domain/retention.ts';
import { ArchiveDocument } from './archive.ts';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Day, Id, Instant, OperationId, PageNumber } from './shapes.ts';

const mayArchive = company.archive('archive-document');
const Tag = Type.String({ pattern: '[^\\s#]', maxLength: 50 });

/** An archived document with what people look for in a list of thousands. */
export const LibraryDocument = Type.Object({
  ...ArchiveDocument.properties,
  /** The ending of its file's name. */
  file_type: Type.String(),
  has_file: Type.Boolean(),
  /** It is the picture of a fiscal receipt that the company has. */
  is_fiscal: Type.Boolean(),
  needs_review: Type.Boolean(),
  /** In whole years, while `duration` has months; 0 for ever, or until what its type says. */
  save_duration: Type.Integer(),
  rok_cuvanja_tip: Type.Enum([...retentionKinds]),
  rok_cuvanja_uslov: Type.String(),
  /** From here on its period runs: the end of the year in which it arose. */
  create_date: Day,
  /** Where its paper lies, such as "Podrum, Orman 2". */
  place: Type.String(),
  tags: Type.Array(Type.String())
});
export type LibraryDocument = Static<typeof LibraryDocument>;

export const libraryStatuses = ['needs_review', 'no_file', 'expiring', 'archived'] as const;
export const libraryColumns = ['name', 'type', 'date', 'retention', 'status', 'place', 'created'] as const;

export const listLibrary = endpoint('GET', '/archive/library', {
  access: mayArchive,
  query: Type.Object({
    page: Type.Optional(PageNumber),
    per_page: Type.Optional(Type.Integer({ minimum: 1, maximum: 500 })),
    /** Words of the name, or of a tag. */
    search: Type.Optional(Type.String({ maxLength: 200 })),
    type_id: Type.Optional(Id),
    status: Type.Optional(Type.Enum([...libraryStatuses])),
    tag: Type.Optional(Tag),
    sort: Type.Optional(Type.Enum([...libraryColumns])),
    direction: Type.Optional(Type.Enum(['asc', 'desc']))
  }),
  answer: Type.Object({ items: Type.Array(LibraryDocument), total: Type.Integer() })
});

export const getLibraryDocument = endpoint('GET', '/archive/library/:documentId', {
  access: mayArchive,
  answer: LibraryDocument
});

/** All of the documents or none. A tag that one has already, in whatever spelling, stays as it is. */
export const tagDocuments = endpoint('PUT', '/archive/library/tags', {
  access: mayArchive,
  body: Type.Object({
    ids: Type.Array(Id, { minItems: 1, maxItems: 1000 }),
    add: Type.Optional(Type.Array(Tag, { maxItems: 20 })),
    remove: Type.Optional(Type.Array(Tag, { maxItems: 20 }))
  }),
  answer: Nothing
});

export const documentDeeds = ['archived', 'reviewed', 'changed', 'tagged', 'untagged'] as const;
/** The newest first. */
export const listDocumentHistory = endpoint('GET', '/archive/library/:documentId/history', {
  access: mayArchive,
  answer: Type.Array(
    Type.Object({
      id: Id,
      action: Type.Enum([...documentDeeds]),
      /** The tag, where one was added or taken off. */
      detail: Type.String(),
      actor_name: Type.String(),
      created_at: Instant
    })
  )
});

export const DocumentRelation = Type.Object({
  /** Of the related record. */
  id: Id,
  kind: Type.Enum(['document', 'drive_file', 'book_entry', 'invoice', 'fiscal_receipt']),
  label: Type.String(),
  /** Of a document or an invoice. */
  date: Type.Optional(Day),
  /** It holds the very same file. */
  is_copy: Type.Boolean(),
  /** Of an entry. */
  book_id: Type.Optional(Id),
  /** Of an invoice. */
  direction: Type.Optional(Type.Enum(['sales', 'purchase']))
});
export type DocumentRelation = Static<typeof DocumentRelation>;
/** What has the same content, number or parties, and the entry of the archive book that the document belongs to. */
export const listDocumentRelations = endpoint('GET', '/archive/library/:documentId/relations', {
  access: mayArchive,
  answer: Type.Array(DocumentRelation)
});

export const DocumentComment = Type.Object({
  id: Id,
  text: Type.String(),
  author_name: Type.String(),
  created_at: Instant
});
export type DocumentComment = Static<typeof DocumentComment>;
export const listDocumentComments = endpoint('GET', '/archive/library/:documentId/comments', {
  access: mayArchive,
  answer: Type.Array(DocumentComment)
});
export const addDocumentComment = endpoint('POST', '/archive/library/:documentId/comments', {
  access: mayArchive,
  body: Type.Object({
    text: Type.String({ pattern: '\\S', maxLength: 2000 }),
    operation_id: Type.Optional(OperationId)
  }),
  answer: DocumentComment
});
