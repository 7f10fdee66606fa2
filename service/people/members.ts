import { v7 as newId } from 'uuid';
import {
  changeCompanyUser,
  listCompanyUsers,
  removeCompanyUser,
  withdrawInvitation,
  type CompanyUser,
  type EndedWays,
  type OpenInvitation
} from '#contract/people.ts';
import type { Body } from '#contract/endpoint.ts';
import type { PermissionKey } from '#contract/permissions.ts';
import {
  endInvitation,
  expired,
  withdrawInvitations,
  withdrawInvitationsBy,
  type Offer
} from '../account/invitations.ts';
import { keepSecurityEvent } from '../account/security-events.ts';
import { actAs, holdsAny, personSql, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during, emit } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { forbidden, notFound, Refusal, versionConflict } from '../core/refusal.ts';
import { keepingAdministrator, mayGrant, refuseUngrantable, tooMuch } from './rights.ts';
import { findGrantable, findRole, type Asking, type Managing } from './roles.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /**
     * What a person has brought into the company, such as access to his own accounts elsewhere, goes with him. The same is
     * said of a company for which only his accountant firm has let him work.
     */
    'member.removed': { companyId: string; userId: string };
    /**
     * Whoever has removed him, or given him a smaller role, wants nothing to go on by which he has shared with others, or
     * himself, by hand, nor rules that send to him.
     */
    'member.linksEnded': { companyId: string; userId: string };
    /** Nor the folders that he has shared with partners. */
    'member.sharesEnded': { companyId: string; userId: string };
    /** Nor programs of which he knows the key, or has chosen the address. */
    'member.programsEnded': { companyId: string; userId: string };
  }
}

type Row = Omit<CompanyUser, 'permissions' | 'two_factor_enabled'> & {
  permissions: string;
  role_permissions: string | null;
  two_factor_enabled: number;
};

/** In SQL: the account came into being with an invitation of this company, which has written the address itself. */
const isMadeHere = `EXISTS (SELECT 1 FROM invitations AS first WHERE first.user_id = users.id
  AND first.company_id = :companyId AND first.created_at = users.created_at)`;

/**
 * In SQL: whom a company's directory wants is known by the name that he has there. Else any company could find out who has an
 * account with an address, and by which user name.
 */
const invitedName = `coalesce(iif(invited_by = '', (SELECT user_name FROM directory_people AS known
  WHERE known.company_id = invitations.company_id AND known.invited_id = invitations.user_id), NULL), username)`;

handle(listCompanyUsers, ({ db, company }) => ({
  users: listMembers(db, company.id),
  invitations: db.all<OpenInvitation>(
    `SELECT invitations.id, ${invitedName} AS username,
       iif(invited_by <> '' AND ${isMadeHere}, email, '') AS email, role_id, expires_at
     FROM invitations JOIN users ON users.id = user_id
     WHERE company_id = :companyId AND accepted_at IS NULL AND withdrawn_at IS NULL
     ORDER BY invitations.created_at`,
    { companyId: company.id }
  )
}));

handle(changeCompanyUser, (call) => giveRole(call, call.body));

export function giveRole(
  call: Managing,
  { user_id: userId, role_id: roleId, known_role_id: knownRole, ...ended }: Body<typeof changeCompanyUser>
) {
  const { db, company, user } = call;
  const member = findMember(db, company.id, ({ user_id }) => user_id === userId);
  if (member.user_id === user.id) throw new Refusal(409, 'OWN_ROLE', 'Nobody changes his own role');
  refuseUngrantable(company, member.permissions);
  if (knownRole !== undefined && ![knownRole, roleId].includes(member.role_id)) throw versionConflict();
  const role = findGrantable(call, roleId);
  keepingAdministrator(db, company.id, () =>
    db.update('members', member.id, { role_id: role.id, permissions: '[]' })
  );
  endWays(call, userId, ended);
  keepSecurityEvent(call, 'member_role_changed', {
    userId: user.id,
    companyId: company.id,
    subject: member.name,
    details: { role: role.name, before: member.permissions, permissions: role.permissions }
  });
}

export const mayEndPrograms = ({ permissions }: CompanyAccess) =>
  holdsAny(permissions, ['integrations-manage']);

export function endWays({ db, company }: Managing, userId: string, ended: EndedWays) {
  const membership = { companyId: company.id, userId };
  if (ended.ends_links) emit(db, 'member.linksEnded', membership);
  if (ended.ends_shares) emit(db, 'member.sharesEnded', membership);
  if (!ended.ends_programs) return;
  if (!mayEndPrograms(company)) throw forbidden();
  emit(db, 'member.programsEnded', membership);
}

handle(removeCompanyUser, (call) => dismiss(call, ({ id }) => id === call.body.id, call.body));

export function dismiss(call: Managing, isMeant: (member: CompanyUser) => boolean, ended: EndedWays = {}) {
  const { db, company, user, now } = call;
  const member = findMember(db, company.id, isMeant);
  if (member.user_id === user.id) throw new Refusal(409, 'OWN_MEMBERSHIP', 'Nobody removes himself');
  refuseUngrantable(company, member.permissions);
  removeMember(db, { companyId: company.id, userId: member.user_id }, now);
  endWays(call, member.user_id, ended);
  keepSecurityEvent(call, 'member_removed', {
    userId: user.id,
    companyId: company.id,
    subject: member.name
  });
}

handle(withdrawInvitation, (call) => {
  const { db, company, user, params, now } = call;
  const open = db.one<{ username: string; user_id: string }>(
    `SELECT ${invitedName} AS username, user_id FROM invitations JOIN users ON users.id = user_id
     WHERE invitations.id = :id AND company_id = :companyId AND accepted_at IS NULL AND withdrawn_at IS NULL`,
    { id: params.invitationId, companyId: company.id }
  );
  if (!open) throw notFound('This invitation');
  refuseOffered(call, open.user_id);
  endInvitation(db, params.invitationId, now);
  keepSecurityEvent(call, 'invitation_withdrawn', {
    userId: user.id,
    companyId: company.id,
    subject: open.username
  });
  call.actedFor(user.id, company.id, open.username);
});

const mayOffer = (call: Asking, { role_id: roleId, permissions }: Offer) =>
  mayGrant(call.company, JSON.parse(permissions) as PermissionKey[]) &&
  (!roleId || findRole(call, roleId).grantable);

/** An invitation is taken back, or replaced by another one, only by who could have made it. */
export function refuseOffered(call: Managing, userId: string) {
  const { db, company } = call;
  const open = db.all<Offer>(
    `SELECT role_id, permissions FROM invitations
     WHERE company_id = :companyId AND user_id = :userId AND accepted_at IS NULL AND withdrawn_at IS NULL`,
    { companyId: company.id, userId }
  );
  if (!open.every((offer) => mayOffer(call, offer))) throw tooMuch();
}

/** Whoever may do less by now lets nobody in with more, least of all himself by another address. */
during('invitation.followed', (db, { company_id, invited_by: inviterId, now, ...offer }) => {
  // The company's directory has asked for him.
  if (!inviterId) return;
  const inviter = actAs(db, { company_id, created_by: inviterId }, now);
  if (inviter === 'rests') throw new Refusal(409, 'COMPANY_RESTS', 'Nobody joins a disabled company');
  if (inviter?.caller.kind !== 'person') throw expired();
  const { company, caller } = inviter;
  if (!mayOffer({ db, now, company, user: caller.user }, offer)) throw expired();
});

export function listMembers(db: Database, companyId: string): CompanyUser[] {
  const rows = db.all<Row>(
    `SELECT members.id, user_id, username, email, role_id, members.permissions, roles.permissions AS role_permissions,
       ${personSql()} AS name,
       EXISTS (SELECT 1 FROM two_factor_methods AS methods
               WHERE methods.user_id = users.id AND enabled_at IS NOT NULL) AS two_factor_enabled
     FROM members JOIN users ON users.id = user_id LEFT JOIN roles ON roles.id = role_id
     WHERE members.company_id = :companyId ORDER BY members.created_at, members.id`,
    { companyId }
  );
  return rows.map(({ permissions, role_permissions: more, two_factor_enabled, ...member }) => ({
    ...member,
    permissions: [
      ...new Set([permissions, more ?? '[]'].flatMap((text) => JSON.parse(text) as PermissionKey[]))
    ],
    two_factor_enabled: Boolean(two_factor_enabled)
  }));
}

function findMember(db: Database, companyId: string, isMeant: (member: CompanyUser) => boolean) {
  const member = listMembers(db, companyId).find(isMeant);
  if (!member) throw notFound('This member');
  return member;
}

type Membership = { companyId: string; userId: string };

/** Whoever has left comes back only by a new invitation. */
export function removeMember(db: Database, membership: Membership, now: string) {
  const { companyId } = membership;
  keepingAdministrator(db, companyId, () =>
    db.run('DELETE FROM members WHERE company_id = :companyId AND user_id = :userId', membership)
  );
  withdrawInvitations(db, membership, now);
  withdrawInvitationsBy(db, membership, now);
  emit(db, 'member.removed', membership);
  const clients = db.all<{ companyId: string }>(
    `SELECT client_id AS companyId FROM accountant_clients
     WHERE accountant_id = :companyId AND ended_at IS NULL
       AND client_id NOT IN (SELECT company_id FROM members WHERE user_id = :userId)`,
    membership
  );
  for (const client of clients) emit(db, 'member.removed', { ...client, userId: membership.userId });
}

export function addMember(
  db: Database,
  /** Without a role he may do what every member may. */
  member: Membership & { roleId?: string },
  now: string
) {
  db.insert('members', {
    id: newId(),
    company_id: member.companyId,
    user_id: member.userId,
    role_id: member.roleId,
    permissions: '[]',
    created_at: now
  });
}
