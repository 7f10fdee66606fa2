import Type, { type Static } from 'typebox';
import { AllowMask, DriveWorkspace } from './drive.ts';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, nullable, OperationId, PageNumber } from './shapes.ts';

// ---- Who may do what

/** Somebody's rights on a node. An entry without an id can't be changed here: it comes from elsewhere. */
export const FolderAccessEntry = Type.Object({
  id: Type.String(),
  /** Of person, role and key one is the holder, and the others are empty. A person has his whole name here. */
  user_id: Type.String(),
  username: Type.String(),
  email: Type.String(),
  role_id: Type.String(),
  role_name: Type.String(),
  /** A program's key. */
  key_id: Type.String(),
  key_name: Type.String(),
  allow_mask: AllowMask,
  applies_to_children: Type.Boolean(),
  /** An administrator of the company, who may always do everything. */
  is_owner: Type.Boolean(),
  /** The folder above from which the rights come; empty for those given here. */
  inherited_from: Type.String()
});
export type FolderAccessEntry = Static<typeof FolderAccessEntry>;

const Person = Type.Object({ user_id: Id, username: Type.String(), email: Type.String() });
const Role = Type.Object({ role_id: Id, role_name: Type.String() });
const Key = Type.Object({ key_id: Id, key_name: Type.String() });

/** For administrators and for those who may share the node. */
export const listDriveGrants = endpoint('GET', '/drive/nodes/:nodeId/grants', {
  access: company.drive(),
  answer: Type.Object({
    grants: Type.Array(FolderAccessEntry),
    /** Who can still be given rights here. */
    candidates: Type.Array(Person),
    roles: Type.Array(Role),
    keys: Type.Array(Key),
    /** The most that the caller may give: never more than he has. */
    grantable_mask: AllowMask
  })
});

/** To a person, a role or a program's key; exactly one of them. */
export const addDriveGrant = endpoint('POST', '/drive/nodes/:nodeId/grants', {
  access: company(),
  body: Type.Object({
    user_id: Type.Optional(Id),
    role_id: Type.Optional(Id),
    key_id: Type.Optional(Id),
    allow_mask: AllowMask,
    applies_to_children: Type.Boolean()
  }),
  answer: FolderAccessEntry
});

export const changeDriveGrant = endpoint('PATCH', '/drive/nodes/:nodeId/grants/:grantId', {
  access: company(),
  body: Type.Object({
    allow_mask: Type.Optional(AllowMask),
    applies_to_children: Type.Optional(Type.Boolean())
  }),
  answer: FolderAccessEntry
});

export const removeDriveGrant = endpoint('DELETE', '/drive/nodes/:nodeId/grants/:grantId', {
  access: company(),
  answer: Nothing
});

/** All that one member reaches, for the company's settings. */
export const UserDriveAccess = Type.Object({
  company_admin: Type.Boolean(),
  workspaces: Type.Array(Type.Object({ id: Id, name: Type.String() })),
  memberships: Type.Array(
    Type.Object({
      workspace_id: Id,
      workspace_name: Type.String(),
      role: Type.String(),
      allow_mask: AllowMask
    })
  ),
  /** Of single folders and files, whether he has got them himself or by his role. */
  acls: Type.Array(
    Type.Object({
      node_id: Id,
      /** Empty where the caller may not see it. */
      node_name: Type.String(),
      is_dir: Type.Boolean(),
      workspace_id: Id,
      workspace_name: Type.String(),
      allow_mask: AllowMask
    })
  ),
  /** Of whole drives. */
  role_acls: Type.Array(
    Type.Object({
      workspace_id: Id,
      workspace_name: Type.String(),
      role_id: Id,
      role_name: Type.String(),
      allow_mask: AllowMask
    })
  )
});
export type UserDriveAccess = Static<typeof UserDriveAccess>;

export const getUserDriveAccess = endpoint('GET', '/drive/users/:userId/access', {
  access: company.drive('users-manipulation'),
  answer: UserDriveAccess
});

// ---- Pings

/** The caller's unseen pings about one file. */
export const DocumentPingRecord = Type.Object({
  node_id: Id,
  node_name: Type.String(),
  unseen_count: Type.Integer(),
  latest_ping_at: Instant,
  latest_actor_id: Type.String(),
  latest_actor_name: Type.String(),
  latest_message: Type.String(),
  workspace_id: Id,
  /** All folders around it that the caller may see, the highest first. */
  ancestor_node_ids: Type.Array(Id),
  /** "shared": the caller reaches it through a folder of another company. */
  access_scope: Type.Enum(['workspace', 'shared']),
  shared_root_id: Type.String()
});
export type DocumentPingRecord = Static<typeof DocumentPingRecord>;

export const listDocumentPings = endpoint('GET', '/drive/pings', {
  access: company(),
  answer: Type.Object({ summaries: Type.Array(DocumentPingRecord), total: Type.Integer() })
});

/** The people who may see the node, without the caller. */
export const listPingCandidates = endpoint('GET', '/drive/nodes/:nodeId/ping-candidates', {
  access: company(),
  query: Type.Object({
    q: Type.Optional(Type.String({ maxLength: 100 })),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 })),
    cursor: Type.Optional(Type.String({ maxLength: 100 }))
  }),
  answer: Type.Object({
    candidates: Type.Array(Person),
    next_cursor: nullable(Type.String())
  })
});

export const pingColleagues = endpoint('POST', '/drive/nodes/:nodeId/pings', {
  access: company(),
  body: Type.Object({
    user_ids: Type.Array(Id, { minItems: 1, maxItems: 100 }),
    message: Type.String({ maxLength: 1000 }),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Type.Object({ sent: Type.Integer() })
});

export const seeDocumentPings = endpoint('POST', '/drive/nodes/:nodeId/pings/seen', {
  access: company(),
  answer: Nothing,
  audit: false
});

// ---- What happened

/** A change in a folder that companies share. */
export const FolderActivityRecord = Type.Object({
  id: Id,
  node_id: Id,
  parent_node_id: nullable(Id),
  node_type: Type.Enum(['file', 'folder']),
  action: Type.Enum(['created', 'uploaded', 'changed', 'renamed', 'moved', 'copied', 'deleted', 'restored']),
  node_name: Type.String(),
  actor_name: Type.String(),
  is_own_change: Type.Boolean(),
  is_new: Type.Boolean(),
  created_at: Instant
});
export type FolderActivityRecord = Static<typeof FolderActivityRecord>;

/** The newest first; of one shared folder, or of all. */
export const listFolderActivity = endpoint('GET', '/drive/activity', {
  access: company.drive(),
  query: Type.Object({
    root_node_id: Type.Optional(Id),
    cursor: Type.Optional(Type.String({ maxLength: 64 })),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
  }),
  answer: Type.Object({
    entries: Type.Array(FolderActivityRecord),
    next_cursor: nullable(Type.String()),
    has_more: Type.Boolean(),
    /** The nodes with a change by others that the caller hasn't seen, for the marks in lists. */
    new_node_ids: Type.Array(Id)
  })
});

/** The changes of one node, or all of them. */
export const seeFolderActivity = endpoint('POST', '/drive/activity/seen', {
  access: company.drive(),
  body: Type.Object({ node_id: Type.Optional(Id) }),
  answer: Nothing,
  reads: true,
  audit: false
});

export const driveAuditCategories = ['content', 'structure', 'trash', 'access', 'sharing', 'drive'] as const;
export const driveAuditOutcomes = ['success', 'denied'] as const;

export const DriveAuditEntry = Type.Object({
  id: Id,
  created_at: Instant,
  category: Type.Enum([...driveAuditCategories]),
  outcome: Type.Enum([...driveAuditOutcomes]),
  severity: Type.Enum(['info', 'warning']),
  /** Such as "uploaded" or "granted". */
  action: Type.String(),
  node_id: nullable(Id),
  node_name: Type.String(),
  workspace_name: Type.String(),
  user_id: Type.String(),
  username: Type.String(),
  metadata: Type.Unknown()
});
export type DriveAuditEntry = Static<typeof DriveAuditEntry>;

export const listDriveAudit = endpoint('GET', '/drive/audit', {
  access: company.drive('*'),
  query: Type.Object({
    q: Type.Optional(Type.String({ maxLength: 200 })),
    category: Type.Optional(DriveAuditEntry.properties.category),
    outcome: Type.Optional(DriveAuditEntry.properties.outcome),
    user_id: Type.Optional(Id),
    /** How far back; 30 where nothing is said. */
    days: Type.Optional(Type.Integer({ minimum: 1, maximum: 3650 })),
    page: Type.Optional(PageNumber),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
  }),
  answer: Type.Object({
    entries: Type.Array(DriveAuditEntry),
    total: Type.Integer(),
    page: Type.Integer(),
    pages: Type.Integer(),
    users: Type.Array(Person)
  })
});

// ---- Room

export const WorkspaceStorageRecord = Type.Object({
  workspace_id: Id,
  name: Type.String(),
  is_system: Type.Boolean(),
  provider: DriveWorkspace.properties.provider,
  /** With all versions, and with the trash. */
  used_bytes: Type.Integer(),
  trash_bytes: Type.Integer(),
  file_count: Type.Integer()
});
export type WorkspaceStorageRecord = Static<typeof WorkspaceStorageRecord>;

export const getDriveStorage = endpoint('GET', '/drive/storage', {
  access: company.drive('*'),
  answer: Type.Object({
    used_bytes: Type.Integer(),
    /** Of the company, for all that it keeps here. */
    limit_bytes: Type.Integer(),
    trash_bytes: Type.Integer(),
    file_count: Type.Integer(),
    workspaces: Type.Array(WorkspaceStorageRecord)
  })
});

export const DeletedWorkspace = Type.Object({
  id: Id,
  name: Type.String(),
  deleted_at: Instant,
  deleted_by_name: Type.String(),
  used_bytes: Type.Integer(),
  file_count: Type.Integer()
});
export type DeletedWorkspace = Static<typeof DeletedWorkspace>;

export const listDeletedWorkspaces = endpoint('GET', '/drive/deleted-workspaces', {
  access: company.drive('*'),
  answer: Type.Array(DeletedWorkspace)
});

export const restoreDeletedWorkspace = endpoint('POST', '/drive/deleted-workspaces/:workspaceId/restore', {
  access: company.drive('*'),
  answer: Type.Object({ workspace: DriveWorkspace })
});
