import { v7 as newId } from 'uuid';
import type { PermissionKey } from '#contract/permissions.ts';
import { acceptInvitation } from '#contract/user.ts';
import { hashSecret, personName, type User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { handle, pageAddress, type CallContext } from '../core/handle.ts';
import { languageOf } from '../core/language.ts';
import { requireMailed } from '../core/outbox.ts';
import { Refusal } from '../core/refusal.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';
import { mailIn } from './mails.ts';
import { createPasswordLink } from './password-links.ts';
import { minutesAfter, newToken } from './secrets.ts';
import { keepSecurityEvent } from './security-events.ts';
import { userById } from './sessions.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** Somebody invited works in the company from now on. */
    'member.joined': { companyId: string; userId: string };
    /** He is about to. Whoever doesn't mean the invitation any more refuses it. */
    'invitation.followed': Offer & { company_id: string; invited_by: string; now: string };
  }
}

notifyOn('member.joined', {
  type: 'user_joined',
  title: 'notifications.events.memberJoined',
  company: ({ companyId }) => companyId,
  receivers: ({ companyId, userId }, db) =>
    membersOf(db, companyId, { mayDo: ['users-manipulation'], except: userId }),
  groupKey: ({ userId }) => `user_joined:${userId}`,
  content: ({ userId }, db) => ({
    subtitle: personName(db.one<User>(userById, { id: userId })!),
    data: { path: '/company/settings?tab=access&subtab=users' }
  })
});

export type Offer = { role_id: string | null; permissions: string };
type Invitation = Offer & {
  id: string;
  company_id: string;
  company_name: string;
  user_id: string;
  username: string;
  email: string;
  has_password: number;
  invited_by: string;
  accepted_at: string | null;
};
type NewInvitation = {
  company: { id: string; name: string };
  /** The person's account; `createAccount` makes one where there is none. */
  user: User;
  invitedBy: User;
  roleId?: string;
  permissions: PermissionKey[];
  /** The company's directory wants him, whoever has let it in: the invitation stays when that one leaves. */
  isByDirectory?: true;
  /** Of the page at which the link opens, where it doesn't stand beside the service. */
  pageOrigin?: string;
};

const validMinutes = 7 * 24 * 60;

/**
 * Mails somebody a link that makes him a member of the company. Runs within a change, which is refused where nobody gets the
 * mail.
 */
export function createInvitation(
  call: Pick<CallContext, 'db' | 'service' | 'now' | 'headers'>,
  invitation: NewInvitation
) {
  const { company, user, invitedBy, roleId, permissions, isByDirectory, pageOrigin } = invitation;
  const token = newToken();
  const id = newId();
  call.db.insert('invitations', {
    id,
    token_hash: hashSecret(token),
    company_id: company.id,
    user_id: user.id,
    role_id: roleId,
    permissions: JSON.stringify(permissions),
    invited_by: isByDirectory ? '' : invitedBy.id,
    created_at: call.now,
    expires_at: minutesAfter(call.now, validMinutes)
  });
  // Of whoever has never been here nobody knows a language of his own.
  const language = languageOf(call.db, user.id, languageOf(call.db, invitedBy.id));
  const status = requireMailed(
    mailIn(language, call.db, user.email, 'invitation', {
      company: company.name,
      inviter: personName(invitedBy),
      link: pageOrigin ? `${pageOrigin}/invite?token=${token}` : pageAddress(call, `/invite?token=${token}`)
    })
  );
  return { id, status };
}

/** A link that lies in somebody's mailbox must not bring him in later than the company means it. */
export const withdrawInvitations = (
  db: Database,
  { userId, companyId }: { userId: string; companyId?: string },
  now: string
) =>
  db.run(
    `UPDATE invitations SET withdrawn_at = :now
     WHERE user_id = :userId AND (:companyId IS NULL OR company_id = :companyId)
       AND accepted_at IS NULL AND withdrawn_at IS NULL`,
    { now, companyId, userId }
  );

/** Whoever has left the company lets nobody in any more, least of all himself by another address. */
export const withdrawInvitationsBy = (
  db: Database,
  { userId, companyId }: { userId: string; companyId: string },
  now: string
) =>
  db.run(
    `UPDATE invitations SET withdrawn_at = :now
     WHERE company_id = :companyId AND invited_by = :userId AND accepted_at IS NULL AND withdrawn_at IS NULL`,
    { now, companyId, userId }
  );

export const endInvitation = (db: Database, id: string, now: string) =>
  db.update('invitations', id, { withdrawn_at: now });

/** Before a role is deleted: what is left of it are invitations that nobody can follow any more. */
export const forgetInvitedRole = (db: Database, roleId: string) =>
  db.run('UPDATE invitations SET role_id = NULL WHERE role_id = :roleId', { roleId });

during('company.ended', (db, { companyId }) =>
  db.run('DELETE FROM invitations WHERE company_id = :companyId', { companyId })
);

handle(acceptInvitation, (call) => {
  const { db, now, params } = call;
  const invitation = findInvitation(db, params.token, now);
  const { company_id: companyId, user_id: userId } = invitation;
  const isMember = Boolean(
    db.one('SELECT 1 FROM members WHERE company_id = :companyId AND user_id = :userId', { companyId, userId })
  );
  // The link may be opened again, but it doesn't bring back somebody who was removed since.
  if (invitation.accepted_at && !isMember) throw expired();
  call.actedFor(userId, companyId, invitation.username);
  if (!isMember) {
    call.emit('invitation.followed', { ...invitation, now });
    db.insert('members', {
      id: newId(),
      company_id: companyId,
      user_id: userId,
      role_id: invitation.role_id,
      permissions: invitation.permissions,
      created_at: now
    });
    call.emit('member.joined', { companyId, userId });
    keepSecurityEvent(call, 'member_joined', { userId, companyId });
  }
  if (!invitation.accepted_at) db.update('invitations', invitation.id, { accepted_at: now });
  return {
    company_name: invitation.company_name,
    username: invitation.username,
    password_token: invitation.has_password
      ? null
      : createPasswordLink(call, { email: invitation.email, userId })
  };
});

function findInvitation(db: Database, token: string, now: string) {
  const invitation = db.one<Invitation>(
    `SELECT invitations.id, company_id, companies.name AS company_name, user_id, username, users.email,
       password_hash IS NOT NULL AS has_password, role_id, invitations.permissions, invited_by, accepted_at
     FROM invitations JOIN companies ON companies.id = company_id JOIN users ON users.id = user_id
     WHERE token_hash = :hash AND expires_at > :now AND withdrawn_at IS NULL
       AND users.disabled_at IS NULL`,
    { hash: hashSecret(token), now }
  );
  if (!invitation) throw expired();
  return invitation;
}

export const expired = () => new Refusal(410, 'INVITATION_EXPIRED', 'This invitation is no longer valid');
