import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Day, Id, nullable, OperationId } from './shapes.ts';

const mayArchive = company.archive('archive-document');

/** A document that was archived as a file alone. Its type is suggested by what was read in it. */
export const ArchiveReviewItem = Type.Object({
  id: Id,
  name: Type.String(),
  original_name: Type.String(),
  mime_type: Type.String(),
  /** The one that was read in it, else the day on which it was archived. */
  date: Day,
  /** Its text is still being read. */
  is_reading: Type.Boolean(),
  /** "ai_classified" leaves hardly a doubt; it then stands in "document_group_name" and "document_type_name". */
  state: Type.Enum(['ai_classified', 'waiting']),
  document_group_name: Type.String(),
  document_type_name: Type.String(),
  /** Probable. */
  ai_matched_group_id: nullable(Id),
  matched_group_name: Type.String(),
  matched_subgroup_name: Type.String(),
  /** A guess. */
  ai_suggested_group: Type.String(),
  ai_suggested_subgroup: Type.String(),
  /** Whichever of the three it is. */
  type_id: nullable(Id),
  /** Of a hundred; 0 without a suggestion. */
  confidence: Type.Integer()
});
export type ArchiveReviewItem = Static<typeof ArchiveReviewItem>;

/** Whoever has reviewed as many finds the next ones. */
export const mostReviewed = 500;

export const listReviewDocuments = endpoint('GET', '/company/:companyId/archive-review', {
  access: mayArchive,
  answer: Type.Object({ items: Type.Array(ArchiveReviewItem), total: Type.Integer() })
});

/**
 * Archives them under the types that a person has seen and confirmed: all of them or none. Refused with
 * ALREADY_REVIEWED where somebody else was faster.
 */
export const reviewDocuments = endpoint('POST', '/company/:companyId/archive-review', {
  access: mayArchive,
  body: Type.Object({
    documents: Type.Array(
      Type.Object({
        id: Id,
        type_id: Id,
        date: Day,
        name: Type.String({ pattern: '\\S', maxLength: 255 })
      }),
      { minItems: 1, maxItems: mostReviewed }
    ),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Nothing
});

/** Looks for a type once more, for instance because the company has new ones. */
export const suggestReviewType = endpoint(
  'POST',
  '/company/:companyId/archive-review/:documentId/suggestion',
  {
    access: mayArchive,
    reads: true,
    audit: false,
    answer: ArchiveReviewItem
  }
);
