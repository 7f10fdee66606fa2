import Type, { type Static } from 'typebox';
import { AllowMask } from './drive.ts';
import { company, endpoint, Nothing } from './endpoint.ts';
import { permissionKeys } from './permissions.ts';
import { Id, Instant, MailStatus, Name, nullable, OperationId } from './shapes.ts';

const Permissions = Type.Array(Type.Enum([...permissionKeys]), { maxItems: permissionKeys.length });

/** A member of the company. */
export const CompanyUser = Type.Object({
  /** Of the membership: it ends with this id. */
  id: Id,
  /** Of the account. */
  user_id: Id,
  username: Type.String(),
  email: Type.String(),
  name: Type.String(),
  /** None for a member whose permissions are older than the roles. */
  role_id: nullable(Id),
  /** All that he may do here, by his role and beyond it. */
  permissions: Permissions,
  two_factor_enabled: Type.Boolean()
});
export type CompanyUser = Static<typeof CompanyUser>;

/** Somebody who has an invitation and hasn't followed it yet; after `expires_at` he needs another one. */
export const OpenInvitation = Type.Object({
  id: Id,
  /** For whom the company's directory wants, his name there. */
  username: Type.String(),
  /** Empty for an account of his own, of which the company learns no more until he has joined. */
  email: Type.String(),
  role_id: nullable(Id),
  expires_at: Instant
});
export type OpenInvitation = Static<typeof OpenInvitation>;

export const listCompanyUsers = endpoint('GET', '/company/:companyId/users', {
  access: company.settings('users-manipulation'),
  answer: Type.Object({ users: Type.Array(CompanyUser), invitations: Type.Array(OpenInvitation) })
});

const Text = Type.String({ maxLength: 300 });

/**
 * A new account with a password is a member at once. Without, its owner gets a mail and becomes a member by its link,
 * and so does whoever hasn't followed an earlier one, now at the `email` that is given. Whoever has an account already
 * is named by his user name, and asked by mail, too. Refused with one of `addUserCodes`, and with the `field` it is about.
 */
export const addCompanyUser = endpoint('POST', '/company/:companyId/users', {
  access: company('users-manipulation'),
  body: Type.Object({
    existing_user: Type.Boolean(),
    username: Text,
    /** Of a new account. */
    email: Type.Optional(Text),
    password: Type.Optional(Text),
    role_id: Type.Union([Id, Type.Literal('')]),
    /** Where the page of the invitation's link stands. */
    page_origin: Type.Optional(Text),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Type.Object({ invited: Type.Boolean(), email_status: Type.Optional(MailStatus) })
});

export const addUserCodes = [
  'USERNAME_REQUIRED',
  'USERNAME_INVALID',
  'USERNAME_TAKEN',
  'USER_NOT_FOUND',
  'ALREADY_MEMBER',
  'EMAIL_REQUIRED',
  'EMAIL_INVALID',
  'PASSWORD_TOO_SHORT',
  'PASSWORD_TOO_LONG',
  'ROLE_REQUIRED',
  'ROLE_FORBIDDEN',
  'SESSION_EXPIRED'
] as const;

/** The role that the caller has seen. */
export const KnownRole = Type.Optional(nullable(Id));

/** By what people would go on reading once they may do less. */
export const WaysIn = Type.Object({
  /**
   * Public links that they have made by hand, and that still open something, folders that they have shared with another
   * company where they work, and rules that send documents to their addresses.
   */
  links: Type.Integer(),
  /** The other companies with which they have shared folders: one of them may be their own by another account. */
  partners: Type.Array(Type.String()),
  /**
   * API keys and webhooks that they have made, and old ones of which nobody knows who has. Their assistants do only what
   * they may do themselves.
   */
  programs: Type.Array(Type.String()),
  /** Without the right to manage integrations nobody ends programs, or learns more than how many there are. */
  locked_programs: Type.Integer()
});
export type WaysIn = Static<typeof WaysIn>;

/** Who may do less: a member, or everybody who has a role. */
const losing = {
  user_id: Type.Optional(Id),
  role_id: Type.Optional(Id),
  /** Only in this file or folder: then only links count, and of these only those to what he may not read any more. */
  node_id: Type.Optional(Id)
};

export const listWaysIn = endpoint('GET', '/company/:companyId/users/ways-in', {
  access: company('users-manipulation'),
  query: Type.Object({
    ...losing,
    /** The role that the member would get: there are none where it takes no right from him. */
    next_role_id: Type.Optional(Id)
  }),
  answer: WaysIn
});

/** Which of the ways in end. Programs take the right to manage integrations. */
export const EndedWays = Type.Object({
  ends_links: Type.Optional(Type.Boolean()),
  ends_shares: Type.Optional(Type.Boolean()),
  ends_programs: Type.Optional(Type.Boolean())
});
export type EndedWays = Static<typeof EndedWays>;

/** For whoever may do less already. Refused with ROLE_FORBIDDEN where the caller may do less than he. */
export const endWaysIn = endpoint('POST', '/company/:companyId/users/ways-in/revoke', {
  access: company('users-manipulation'),
  body: Type.Object({ ...losing, ...EndedWays.properties }),
  answer: Nothing,
  isRepeatable: true
});

/**
 * Gives a member another role, one that the caller may grant. What a member had beside his role ends with it.
 * Refused with ROLE_FORBIDDEN, OWN_ROLE or LAST_ADMINISTRATOR, and with VERSION_CONFLICT where he hasn't the known role
 * any more.
 */
export const changeCompanyUser = endpoint('PUT', '/company/change/user', {
  access: company('users-manipulation'),
  body: Type.Object({
    company_id: Id,
    user_id: Id,
    role_id: Id,
    known_role_id: KnownRole,
    ...EndedWays.properties
  }),
  answer: Nothing
});

/** `id` is that of the membership. Refused with OWN_MEMBERSHIP, ROLE_FORBIDDEN or LAST_ADMINISTRATOR. */
export const removeCompanyUser = endpoint('POST', '/company/remove/user', {
  access: company('users-manipulation'),
  body: Type.Object({ company_id: Id, id: Id, ...EndedWays.properties }),
  answer: Nothing
});

export const withdrawInvitation = endpoint('DELETE', '/company/:companyId/invitations/:invitationId', {
  access: company('users-manipulation'),
  answer: Nothing
});

export const CompanyRole = Type.Object({
  id: Id,
  name: Type.String(),
  /** The company can't change it. */
  is_system: Type.Boolean(),
  permissions: Permissions,
  /** Members and open invitations. */
  user_count: Type.Integer(),
  /** API keys that have it, also those that have run out and can be given more time. */
  key_count: Type.Integer(),
  /** Whether the caller may give this role to others: nobody grants what he doesn't have. */
  grantable: Type.Boolean(),
  version: Type.Integer()
});
export type CompanyRole = Static<typeof CompanyRole>;

export const listRoles = endpoint('GET', '/company/:companyId/roles', {
  access: company.settings('users-manipulation'),
  answer: Type.Object({
    roles: Type.Array(CompanyRole),
    custom_roles_enabled: Type.Boolean(),
    custom_roles_read_only: Type.Boolean()
  })
});

/** What roles can hold, and what of it the caller may put into them. */
export const listPermissions = endpoint('GET', '/company/:companyId/permissions', {
  access: company.settings('users-manipulation'),
  answer: Type.Object({ permissions: Permissions, grantable: Permissions })
});

const RoleForm = {
  name: Name({ maxLength: 100, pattern: '\\S' }),
  permissions: Permissions
};

/** Refused with ROLE_NAME_TAKEN or ROLE_FORBIDDEN. */
export const createRole = endpoint('POST', '/company/:companyId/roles', {
  access: company('users-manipulation'),
  body: Type.Object({ ...RoleForm, operation_id: Type.Optional(OperationId) }),
  answer: CompanyRole
});

/** Changes at once what all members with this role may do. Also refused with ROLE_FIXED and LAST_ADMINISTRATOR. */
export const changeRole = endpoint('PUT', '/company/:companyId/roles/:roleId', {
  access: company('users-manipulation'),
  body: Type.Object({ ...RoleForm, version: Type.Integer() }),
  answer: CompanyRole
});

/** Refused with ROLE_IN_USE while somebody has it, or an API key. */
export const deleteRole = endpoint('DELETE', '/company/:companyId/roles/:roleId', {
  access: company('users-manipulation'),
  answer: Nothing
});

/** What a role may do in one drive of the company. */
export const RoleDrive = Type.Object({
  workspace_id: Id,
  workspace_name: Type.String(),
  allow_mask: AllowMask
});
export type RoleDrive = Static<typeof RoleDrive>;

/** All drives, also those in which the role has no rights. */
export const listRoleDrives = endpoint('GET', '/company/:companyId/roles/:roleId/drives', {
  access: company.settings('users-manipulation'),
  answer: Type.Array(RoleDrive)
});

/** A mask of 0 takes the rights away. What single folders give to the role stays. */
export const changeRoleDrive = endpoint('PUT', '/company/:companyId/roles/:roleId/drives/:workspaceId', {
  access: company('*'),
  /** With the rights that the caller knows of, those that somebody else has given meanwhile stay. */
  body: Type.Object({ allow_mask: AllowMask, known_mask: Type.Optional(AllowMask) }),
  answer: Type.Array(RoleDrive)
});
