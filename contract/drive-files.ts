import Type, { type Static } from 'typebox';
import { DriveNode, NodeAnswer } from './drive.ts';
import { Bytes, company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, nullable, OperationId } from './shapes.ts';

/**
 * The fields beside the part "file". Every upload carries its operation id and keeps it over retries, so that a lost
 * answer doubles nothing. A taken name answers 409 NAME_TAKEN with a `NameConflict`; a busy service may
 * answer 503 DRIVE_UPLOAD_BUSY with Retry-After, a full one 507 STORAGE_FULL.
 */
export const DriveUploadFields = Type.Object({
  conflict_action: Type.Optional(Type.Enum(['prompt', 'overwrite', 'keep_both'])),
  /** All three come from the conflict, and an overwrite without them is refused. */
  expected_conflict_node_id: Type.Optional(Type.String({ maxLength: 64 })),
  expected_conflict_revision: Type.Optional(Type.String({ maxLength: 64 })),
  expected_revision: Type.Optional(Type.String({ maxLength: 64 })),
  operation_id: Type.Optional(OperationId),
  /** "Photos/2026": folders below the target, made where they are missing. For dropped folders. */
  folder_path: Type.Optional(Type.String({ maxLength: 4000 })),
  /** Text that the page has read already, as JSON. The service reads each file itself and doesn't need it. */
  extracted: Type.Optional(Type.String({ maxLength: 1_000_000 }))
});
export type DriveUploadFields = Static<typeof DriveUploadFields>;

export const uploadDriveFile = endpoint('POST', '/drive/nodes/:nodeId/upload', {
  access: company.drive(),
  files: 'large',
  body: DriveUploadFields,
  answer: NodeAnswer
});

/** Refuses what the upload would refuse, before a large file is on its way. */
export const checkDriveUpload = endpoint('POST', '/drive/nodes/:nodeId/upload-check', {
  access: company.drive(),
  body: Type.Object({
    name: Type.String({ maxLength: 1000 }),
    size: Type.Integer({ minimum: 0 }),
    folder_path: Type.Optional(DriveUploadFields.properties.folder_path)
  }),
  answer: Nothing,
  audit: false
});

/** A folder comes as a ZIP. An older revision that is still kept comes as it was, another answers 409. */
export const downloadDriveNode = endpoint('GET', '/drive/nodes/:nodeId/download', {
  access: company.drive(),
  query: Type.Object({
    expected_revision: Type.Optional(Type.String({ maxLength: 64 })),
    /** Shown by the browser instead of saved; holds for PDF files and pictures only. */
    inline: Type.Optional(Type.Boolean())
  }),
  answer: Bytes
});

/**
 * A small picture of the content that the revision names: 404 where none can be made of it, and an empty file while that
 * of an office document is still being drawn.
 */
export const getDriveThumbnail = endpoint('GET', '/drive/nodes/:nodeId/thumbnail', {
  access: company.drive(),
  query: Type.Object({ revision: Type.Integer({ minimum: 1 }) }),
  answer: Bytes
});

export const DriveVersion = Type.Object({
  id: Id,
  modified_at: Instant,
  size_bytes: Type.Integer(),
  is_current: Type.Boolean(),
  content_revision: Type.String(),
  author_name: Type.String()
});
export type DriveVersion = Static<typeof DriveVersion>;

/** The newest first. */
export const listDriveVersions = endpoint('GET', '/drive/nodes/:nodeId/versions', {
  access: company.drive(),
  query: Type.Object({
    cursor: Type.Optional(Type.String({ maxLength: 64 })),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
  }),
  answer: Type.Object({
    versions: Type.Array(DriveVersion),
    next_cursor: nullable(Type.String()),
    has_more: Type.Boolean(),
    content_revision: Type.String()
  })
});

/** Says on which content an editor starts. It locks nothing: whoever saves later than another gets a conflict. */
export const openEditSession = endpoint('POST', '/drive/nodes/:nodeId/edit-session', {
  access: company.drive(),
  answer: Type.Object({ content_revision: Type.String(), node: DriveNode }),
  audit: false
});

/** New content for the same node, in the part "file". 409 REVISION_CONFLICT when it has other content meanwhile. */
export const saveNodeContent = endpoint('PUT', '/drive/nodes/:nodeId/content', {
  access: company.drive(),
  files: 'large',
  body: Type.Object({ expected_revision: Type.String({ maxLength: 64 }), operation_id: OperationId }),
  answer: Type.Object({
    node: DriveNode,
    content_revision: Type.String(),
    /** Something that didn't stop the save. */
    warning: Type.Optional(Type.String())
  })
});
