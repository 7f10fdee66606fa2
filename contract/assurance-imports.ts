import Type, { type Static } from 'typebox';
import { managers, portfolio } from './asset-assurance.ts';
import { endpoint } from './endpoint.ts';
import { Day, Id, Instant, nullable, OperationId } from './shapes.ts';

/** What a column of the table can be. A unit or lease names its building by `parent_key`. */
export const importFields = [
  ...['display_name', 'canonical_key', 'entity_type', 'parent_key', 'address_line', 'postal_code', 'city'],
  ...['country_code', 'registry_reference', 'unit_reference', 'asset_class', 'latitude', 'longitude'],
  ...['valid_from', 'valid_to']
] as const;
export type ImportField = (typeof importFields)[number];
export const requiredImportFields = ['display_name', 'canonical_key'] as const;

/** 20971520 bytes. */
export const largestImport = 20 * 1024 * 1024;

export const ImportRun = Type.Object({
  id: Id,
  status: Type.Enum(['previewed', 'running', 'completed', 'failed']),
  version: Type.Integer(),
  /** Names what the user has seen; the import sends it back. */
  preview_fingerprint: Type.String(),
  source_system: Type.String(),
  file_name: Type.String(),
  created_at: Instant,
  completed_at: nullable(Instant)
});
export type ImportRun = Static<typeof ImportRun>;

export const importOutcomes = ['created', 'updated', 'unchanged', 'invalid'] as const;

/** Why a line can't be taken. */
export const importFaults = [
  ...['NAME_MISSING', 'KEY_MISSING', 'KEY_DOUBLED', 'TYPE_UNKNOWN', 'TYPE_CHANGED', 'TOO_LONG'],
  ...['DATE_INVALID', 'PLACE_INVALID', 'COUNTRY_UNKNOWN', 'PARENT_MISSING', 'PARENT_UNKNOWN'],
  ...['PARENT_ARCHIVED', 'WRONG_PARENT']
] as const;
export type ImportFault = (typeof importFaults)[number];

export const ImportItem = Type.Object({
  /** As the table's own program counts its lines. */
  row_number: Type.Integer(),
  outcome: Type.Enum([...importOutcomes]),
  /** Why it can't be taken; "" where it can. */
  error: Type.Enum([...importFaults, '']),
  /** What the property has, and the table leaves empty. */
  emptied: Type.Array(Type.Enum([...importFields])),
  values: Type.Record(Type.String(), Type.String())
});
export type ImportItem = Static<typeof ImportItem>;

const counts = Type.Array(Type.Object({ key: Type.Enum([...importOutcomes]), value: Type.Integer() }));

const imports = `${portfolio}/imports` as const;

/** A form with a `file`: a sheet or CSV. 413 FILE_TOO_LARGE. 422 FILE_UNREADABLE, TABLE_EMPTY. */
export const inspectImport = endpoint('POST', `${imports}/inspection`, {
  ...managers,
  files: 1,
  audit: false,
  body: Type.Object({ source_system: Type.String({ minLength: 1, maxLength: 120 }) }),
  answer: Type.Object({
    source_system: Type.String(),
    headers: Type.Array(Type.String()),
    /** The first lines, for choosing the columns. */
    samples: Type.Array(Type.Array(Type.String())),
    row_count: Type.Integer()
  })
});

/** The same form with the columns: `{ display_name: "Naziv" }` in JSON. 422 TOO_MANY_ROWS. */
export const dryRunImport = endpoint('POST', imports, {
  ...managers,
  files: 1,
  audit: false,
  body: Type.Object({
    source_system: Type.String({ minLength: 1, maxLength: 120 }),
    mapping: Type.String({ maxLength: 10_000 })
  }),
  answer: Type.Object({
    run: ImportRun,
    items: Type.Array(ImportItem),
    next_row: Type.Integer(),
    outcomes: counts,
    /** A day such as 3/4/2027, and how it is read where nothing in the table tells which number is the month. */
    unsure_day: nullable(Type.Object({ written: Type.String(), read: Day }))
  })
});

/** `next_row` is 0 at the end. */
export const listImportItems = endpoint('GET', '/company/:companyId/asset-assurance/imports/:runId/items', {
  ...managers,
  query: Type.Object({
    outcome: Type.Optional(Type.Enum([...importOutcomes])),
    after_row: Type.Optional(Type.Integer({ minimum: 0 })),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 500 }))
  }),
  answer: Type.Object({ items: Type.Array(ImportItem), next_row: Type.Integer(), run: ImportRun })
});

/** 409 STALE_PREVIEW where the portfolio has changed since in a way that changes the outcome. */
export const commitImport = endpoint('POST', `${imports}/:runId/commit`, {
  ...managers,
  body: Type.Object({
    preview_fingerprint: Type.String({ maxLength: 100 }),
    expected_version: Type.Integer(),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Type.Object({ run: ImportRun })
});
