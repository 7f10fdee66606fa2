import Type, { type Static } from 'typebox';
import { company, endpoint } from './endpoint.ts';
import { Day, Id, Instant, nullable } from './shapes.ts';

const mayArchive = company.archive('archive-document');

/** One of two files with the same content. */
export const DuplicateFile = Type.Object({
  /** None for a file of the drive. */
  document_id: nullable(Id),
  node_id: Id,
  name: Type.String(),
  file_name: Type.String(),
  mime_type: Type.String(),
  /** The drive in which it lies; of an archived document its type. */
  place: Type.String(),
  date: Day,
  /** Whether the caller may put it into the trash; never true of what is archived. */
  may_delete: Type.Boolean()
});
export type DuplicateFile = Static<typeof DuplicateFile>;

/** "archive": archived twice; "drive": archived, and in the drive too. */
export const duplicateKinds = ['archive', 'drive'] as const;

export const DuplicateFinding = Type.Object({
  /** The same as long as the same two files are equal. */
  id: Type.String(),
  kind: Type.Enum([...duplicateKinds]),
  document: DuplicateFile,
  copy: DuplicateFile,
  size_bytes: Type.Integer()
});
export type DuplicateFinding = Static<typeof DuplicateFinding>;

/** Starts the search, or joins the one that runs. */
export const scanForDuplicates = endpoint('POST', '/archive/duplicates/scan', {
  access: mayArchive,
  answer: Type.Object({ job_id: Id })
});

/** What the last finished search has found and is still there. */
export const listDuplicates = endpoint('GET', '/archive/duplicates', {
  access: mayArchive,
  answer: Type.Object({
    findings: Type.Array(DuplicateFinding),
    /** There are more; they follow once some of these are settled. */
    has_more: Type.Boolean(),
    /** None before the first search. */
    scanned_at: nullable(Instant),
    /** Of the search that runs now. */
    job_id: nullable(Id)
  })
});
