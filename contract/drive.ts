import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, nullable, OperationId } from './shapes.ts';

/** The rights on a node are bits of one number, its `allow_mask`. */
export const drivePermission = { read: 1, write: 2, delete: 4, share: 8 } as const;
export const fullMask = 15;
export const AllowMask = Type.Integer({ minimum: 0, maximum: fullMask });

/** What a user types as a name; what no file system would take is refused with INVALID_NAME. */
export const NodeName = Type.String({ pattern: '\\S', maxLength: 255 });

const WorkspaceReference = Type.Object({
  id: Id,
  name: Type.String(),
  is_system: Type.Boolean(),
  is_synthetic: Type.Boolean()
});

const Look = {
  appearance_color: nullable(Type.String()),
  appearance_icon: nullable(Type.String())
};
const NewLook = Type.Object({
  color: nullable(Type.String({ maxLength: 30 })),
  icon: nullable(Type.String({ maxLength: 60 }))
});

export const DriveWorkspace = Type.Object({
  ...WorkspaceReference.properties,
  ...Look,
  provider: Type.Enum(['local', 'google_drive']),
  root_node_id: Id,
  /** The caller's rights on the root folder. A user may see a drive only for one folder deep inside it. */
  allow_mask: AllowMask,
  /** Of Google Drive: "idle", "syncing" or "error". Empty for local drives. */
  sync_status: Type.String(),
  sync_error: nullable(Type.String()),
  last_synced_at: nullable(Instant),
  oauth_connection_id: nullable(Id)
});
export type DriveWorkspace = Static<typeof DriveWorkspace>;

/** A company or a person on a share. What isn't known is empty. */
export const Party = Type.Object({
  id: Type.String(),
  name: Type.String(),
  email: Type.String(),
  logo_url: Type.String()
});
export type Party = Static<typeof Party>;

/** A file or folder. Every answer that holds one holds it whole. */
export const DriveNode = Type.Object({
  id: Id,
  name: Type.String(),
  node_type: Type.Enum(['file', 'folder']),
  isDir: Type.Boolean(),
  /** Empty for folders. */
  mime_type: Type.String(),
  size_bytes: Type.Integer(),
  /** In seconds since 1970; of files the last change of their content. */
  modified: Type.Integer(),
  created_at: Instant,
  updated_at: Instant,
  /** When the caller last opened it. */
  accessed_at: nullable(Instant),
  created_by_name: Type.String(),
  /** None for a drive's root folder, and where the caller may not see the folder around it. */
  parent_id: nullable(Id),
  workspace_id: Id,
  workspace: WorkspaceReference,
  /** The caller's rights on the node itself, and on what is inside it. */
  allow_mask: AllowMask,
  children_mask: AllowMask,
  /** False when some of the rights cover only the folder itself. */
  applies_to_children: Type.Boolean(),
  /** Another company shares it and lets nobody here change it. */
  is_external_read_only: Type.Boolean(),
  is_starred: Type.Boolean(),
  ...Look,
  /** The archive's record of this file, if it is archived. */
  document_id: nullable(Id),
  /** Changes with every new content; a save or an overwrite names the one it saw. Empty for folders. */
  content_revision: Type.String(),
  version_history_supported: Type.Boolean(),
  /** There are versions before the current one. */
  has_version_history: Type.Boolean(),

  /** In the trash. `descendant_count` is how much lies inside, however deep. */
  deleted_at: nullable(Instant),
  deleted_by_name: Type.String(),
  original_parent_name: Type.String(),
  descendant_count: Type.Integer(),

  /** A folder of another company that stands here. Opening it means opening `source_node_id`. */
  is_shared_mount: Type.Boolean(),
  mount_id: nullable(Id),
  can_relocate_mount: Type.Boolean(),
  source_node_id: nullable(Id),
  source_workspace: nullable(WorkspaceReference),
  /** Who shares it with the caller or his company, and from which company. */
  shared_by: nullable(Party),
  source_company: nullable(Party),
  /** The caller's company shares this folder with others. */
  is_shared_out: Type.Boolean()
});
export type DriveNode = Static<typeof DriveNode>;

const NodeList = Type.Array(DriveNode);
export const NodeAnswer = Type.Object({ node: DriveNode });
const WorkspaceAnswer = Type.Object({ workspace: DriveWorkspace });

/**
 * 409 with the code NAME_TAKEN: another node of the folder has this name. An overwrite sends the node's id and both
 * revisions back.
 */
export const NameConflict = Type.Object({
  requested_name: Type.String(),
  /** None when the caller may not see it. */
  existing_node: nullable(DriveNode),
  suggested_name: Type.String(),
  allowed_resolutions: Type.Array(Type.Enum(['cancel', 'overwrite', 'keep_both'])),
  /** Of the existing file's content; empty when it can't be overwritten. */
  content_revision: Type.String(),
  /** Of the existing node as a whole: its name, place and content. */
  conflict_revision: Type.String()
});
export type NameConflict = Static<typeof NameConflict>;

// ---- Drives

export const listDriveWorkspaces = endpoint('GET', '/drive/workspaces', {
  access: company.drive(),
  answer: Type.Array(DriveWorkspace)
});

export const getDriveWorkspace = endpoint('GET', '/drive/workspaces/:workspaceId', {
  access: company.drive(),
  answer: DriveWorkspace
});

/**
 * Folders first, by name as people order them. Without a limit the whole folder; large ones are read in pages of 1,000,
 * so that the first rows are there at once.
 */
const FolderPage = Type.Object({
  folders_only: Type.Optional(Type.Boolean()),
  limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 1000 })),
  /** The id of the last node of the page before. */
  after: Type.Optional(Id)
});

export const listDriveRoot = endpoint('GET', '/drive/workspaces/:workspaceId/root', {
  access: company.drive(),
  query: FolderPage,
  answer: NodeList
});

/** Only for administrators. A drive on Google Drive needs both of its ids. */
export const createDriveWorkspace = endpoint('POST', '/drive/workspaces', {
  access: company.drive('*'),
  body: Type.Object({
    name: NodeName,
    provider: Type.Optional(Type.Enum(['local', 'google_drive'])),
    oauth_connection_id: Type.Optional(Id),
    google_drive_root_id: Type.Optional(Type.String({ maxLength: 200 })),
    operation_id: Type.Optional(OperationId)
  }),
  answer: WorkspaceAnswer
});

export const changeWorkspaceAppearance = endpoint('PATCH', '/drive/workspaces/:workspaceId/appearance', {
  access: company.drive(),
  body: NewLook,
  answer: WorkspaceAnswer
});

// ---- Lists

/** Of a mounted folder, what the folder behind it holds. */
export const listDriveChildren = endpoint('GET', '/drive/nodes/:nodeId/children', {
  access: company.drive(),
  query: FolderPage,
  answer: NodeList
});

/** From the drive's root folder, or the highest folder that the caller may see, down to the node itself. */
export const getDriveBreadcrumb = endpoint('GET', '/drive/nodes/:nodeId/breadcrumb', {
  access: company.drive(),
  answer: Type.Array(Type.Object({ id: Id, name: Type.String() }))
});

const OfWorkspace = Type.Object({ workspace_id: Type.Optional(Id) });

export const listDriveFavorites = endpoint('GET', '/drive/favorites', {
  access: company.drive(),
  query: OfWorkspace,
  answer: NodeList
});

/** What the caller opened last, in all drives of the company. */
export const listRecentNodes = endpoint('GET', '/drive/recent', {
  access: company.drive(),
  query: Type.Object({ limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 200 })) }),
  answer: NodeList
});

/** What lies directly in the trash, the last deleted first; in pages like a folder. */
export const listDriveTrash = endpoint('GET', '/drive/nodes/trash', {
  access: company.drive(),
  query: Type.Object({
    ...OfWorkspace.properties,
    limit: FolderPage.properties.limit,
    after: FolderPage.properties.after
  }),
  answer: NodeList
});

/** The folders that other companies share with this one and that have their place here. */
export const listSharedNodes = endpoint('GET', '/drive/shared', {
  access: company.drive(),
  query: Type.Object({
    page: Type.Optional(Type.Integer({ minimum: 1, maximum: 10_000 })),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
  }),
  answer: Type.Object({ nodes: NodeList, total: Type.Integer(), has_more: Type.Boolean() })
});

// ---- One node

export const getDriveNode = endpoint('GET', '/drive/nodes/:nodeId', {
  access: company.drive(),
  answer: NodeAnswer
});

export const createDriveFolder = endpoint('POST', '/drive/nodes/:nodeId/folder', {
  access: company.drive(),
  body: Type.Object({
    name: NodeName,
    /** Checked against the folder's own drive where it is given. */
    workspace_id: Type.Optional(Id),
    operation_id: Type.Optional(OperationId)
  }),
  answer: NodeAnswer
});

/** The whole new name, with its extension. 409 with the code RENAMED where its name isn't the seen one any more. */
export const renameDriveNode = endpoint('PUT', '/drive/nodes/:nodeId/rename', {
  access: company.drive(),
  body: Type.Object({ name: NodeName, seen_name: Type.Optional(Type.String({ maxLength: 1000 })) }),
  answer: NodeAnswer
});

/** Onto a taken name it goes under a free one, and back to where it was under its own again. */
export const moveDriveNode = endpoint('PUT', '/drive/nodes/:nodeId/move', {
  access: company.drive(),
  body: Type.Object({ new_parent_id: Id, operation_id: Type.Optional(OperationId) }),
  answer: NodeAnswer
});

/** Into the trash, from which nothing leaves by itself. */
export const deleteDriveNode = endpoint('DELETE', '/drive/nodes/:nodeId', {
  access: company.drive(),
  answer: Nothing
});

/** To where it was, or to the drive's root folder when its folder is gone. */
export const restoreDriveNode = endpoint('PUT', '/drive/nodes/:nodeId/restore', {
  access: company.drive(),
  answer: NodeAnswer
});

export const changeNodeAppearance = endpoint('PATCH', '/drive/nodes/:nodeId/appearance', {
  access: company.drive(),
  body: NewLook,
  answer: NodeAnswer
});

/** The caller has opened the file. */
export const noteDriveAccess = endpoint('POST', '/drive/nodes/:nodeId/access', {
  access: company.drive(),
  answer: Nothing,
  reads: true,
  audit: false
});
