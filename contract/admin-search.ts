import Type, { type Static } from 'typebox';
import { endpoint, Nothing, operator } from './endpoint.ts';
import { Instant, nullable } from './shapes.ts';

/** Of the job that enters the texts of all documents into the search anew. */
export const EmbeddingsBackfillStatus = Type.Object({
  state: Type.Enum(['never', 'running', 'ended']),
  /** Of the current run, else of the last one. */
  started_at: nullable(Instant),
  documents: Type.Integer(),
  has_failed: Type.Boolean()
});
export type EmbeddingsBackfillStatus = Static<typeof EmbeddingsBackfillStatus>;

export const getSearchBackfill = endpoint('GET', '/admin/search-index', {
  access: operator,
  answer: EmbeddingsBackfillStatus
});
/** While one is running it starts no other. */
export const startSearchBackfill = endpoint('POST', '/admin/search-index', {
  access: operator,
  answer: Nothing
});
