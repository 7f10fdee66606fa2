import Type, { type Static } from 'typebox';
import { DriveNode } from './drive.ts';
import { Bytes, company, endpoint } from './endpoint.ts';
import { Id, nullable, OperationId } from './shapes.ts';

const NodeIds = Type.Array(Id, { minItems: 1, maxItems: 5000 });

/** One refusal leaves the others as they are; what isn't named here has happened. */
export const BatchError = Type.Object({ node_id: Id, code: Type.String(), message: Type.String() });
export type BatchError = Static<typeof BatchError>;
const errors = Type.Array(BatchError);

/**
 * INTO_ITSELF for a folder that would go into itself. To another company it goes as a copy; ORIGINAL_STAYS where that
 * lies there, but the original couldn't go, mostly because it was changed meanwhile.
 */
export const moveDriveNodes = endpoint('POST', '/drive/nodes/batch-move', {
  access: company.drive(),
  body: Type.Object({ node_ids: NodeIds, new_parent_id: Id, operation_id: Type.Optional(OperationId) }),
  answer: Type.Object({
    moved: Type.Integer(),
    /** So many lie in another company now, as new files; the trash here keeps the originals that could go. */
    copied: Type.Integer(),
    errors
  })
});

/** Of files. Without a target each copy lies beside its file, under a free name. */
export const copyDriveNodes = endpoint('POST', '/drive/nodes/batch-copy', {
  access: company.drive(),
  body: Type.Object({
    node_ids: NodeIds,
    new_parent_id: Type.Optional(Id),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Type.Object({ copied: Type.Integer(), nodes: Type.Array(DriveNode), errors })
});

export const deleteDriveNodes = endpoint('POST', '/drive/nodes/batch-delete', {
  access: company.drive(),
  body: Type.Object({ node_ids: NodeIds, operation_id: Type.Optional(OperationId) }),
  answer: Type.Object({ deleted: Type.Integer(), errors })
});

export const restoreDriveNodes = endpoint('POST', '/drive/nodes/batch-restore', {
  access: company.drive(),
  body: Type.Object({ node_ids: NodeIds, operation_id: Type.Optional(OperationId) }),
  answer: Type.Object({
    restored: Type.Integer(),
    /** So many of them lie in the root folder now, because theirs is gone. */
    moved_to_root: Type.Integer(),
    errors
  })
});

/** A ZIP of files and folders. */
export const downloadDriveNodes = endpoint('POST', '/drive/nodes/batch-download', {
  access: company.drive(),
  body: Type.Object({ node_ids: NodeIds }),
  answer: Bytes,
  reads: true
});

/** A deletion for ever. It goes on by itself, also after the service was stopped. */
const purge = {
  operation_id: Id,
  status: Type.Enum(['running', 'completed', 'failed']),
  purged_count: Type.Integer(),
  total_nodes: Type.Integer(),
  last_error: nullable(Type.String()),
  retryable: Type.Boolean()
};
export const PurgeOperation = Type.Object(purge);
export type PurgeOperation = Static<typeof PurgeOperation>;
/** `purged` counts the named nodes that are gone from the trash, `purged_count` all that lay in them, too. */
const PurgeAnswer = Type.Object({ purged: Type.Integer(), errors, ...purge });

export const purgeDriveNodes = endpoint('POST', '/drive/nodes/batch-purge', {
  access: company.drive(),
  body: Type.Object({ workspace_id: Id, node_ids: NodeIds, operation_id: Type.Optional(OperationId) }),
  answer: PurgeAnswer
});

/** What the caller may not delete stays, and is named. */
export const emptyDriveTrash = endpoint('POST', '/drive/nodes/trash/empty', {
  access: company.drive(),
  body: Type.Object({ workspace_id: Id, operation_id: Type.Optional(OperationId) }),
  answer: PurgeAnswer
});

export const getPurgeOperation = endpoint('GET', '/drive/purge-operations/:purgeId', {
  access: company.drive(),
  answer: PurgeOperation
});
