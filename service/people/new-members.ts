import { addCompanyUser } from '#contract/people.ts';
import { findNewMemberFaults } from '#domain/new-member.ts';
import { createAccount, findUnclaimed } from '../account/accounts.ts';
import { endAccount } from '../account/ending.ts';
import { createInvitation, withdrawInvitations } from '../account/invitations.ts';
import { hashPassword } from '../account/passwords.ts';
import { keepSecurityEvent } from '../account/security-events.ts';
import { personName, type User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handleSlowly, type CallContext } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { addMember, refuseOffered } from './members.ts';
import { findGrantable, type Managing } from './roles.ts';

handleSlowly(addCompanyUser, async (call) => {
  const { db, company, user, body, now, emit } = call;
  const { username, email = '', password, existing_user: existingUser, role_id: roleId } = body;
  refuseFaulty({ username, email, password, existingUser, roleId });
  const passwordHash = password === undefined || existingUser ? undefined : await hashPassword(password);

  return call.change(() => {
    const role = findGrantable(call, roleId);
    const account = existingUser
      ? findAccount(db, company.id, username.trim())
      : addAccount(call, { username: username.trim(), email: email.trim(), passwordHash });
    const event = { userId: user.id, companyId: company.id, details: { role: role.name } };
    // Whoever has an account says himself where he works: companies learn much of their members. Without a password
    // a new one couldn't come in; the mailed link brings him one.
    const isInvited = existingUser ? account.email !== '' : !passwordHash;
    refuseOffered(call, account.id);
    withdrawInvitations(db, { companyId: company.id, userId: account.id }, now);
    if (isInvited) {
      const { status } = createInvitation(call, {
        company,
        user: account,
        invitedBy: user,
        roleId: role.id,
        permissions: [],
        pageOrigin: isKnownPage(call, body.page_origin) ? body.page_origin : undefined
      });
      keepSecurityEvent(call, 'member_invited', { ...event, subject: account.username });
      return { invited: true, email_status: status };
    }
    addMember(db, { companyId: company.id, userId: account.id, roleId: role.id }, now);
    emit('member.joined', { companyId: company.id, userId: account.id });
    keepSecurityEvent(call, 'member_added', { ...event, subject: personName(account) });
    return { invited: false };
  });
});

/** A link with somebody's access must not lead to a stranger's page. */
const isKnownPage = ({ headers, service }: Pick<CallContext, 'headers' | 'service'>, origin?: string) =>
  origin !== undefined && (origin === headers.origin || service.pageOrigins.includes(origin));

function refuseFaulty(member: Parameters<typeof findNewMemberFaults>[0]) {
  const [fault] = Object.entries(findNewMemberFaults(member));
  if (!fault) return;
  const [field, code] = fault;
  throw new Refusal(400, code, `The ${field} is missing or not valid`, { details: { field } });
}

type NewAccount = { username: string; email: string; passwordHash?: string };

/**
 * Whoever was invited to a mistyped address is invited anew. Nobody has that account yet, but it isn't given to another:
 * what was meant for the one might reach the other.
 */
function addAccount(call: Managing, { username, email, passwordHash }: NewAccount) {
  const { db, company, user, now } = call;
  const unclaimed = findUnclaimed(db, { companyId: company.id, username });
  if (unclaimed) {
    refuseOffered(call, unclaimed.id);
    endAccount(db, unclaimed.id, { endedBy: user.id, now });
  }
  return createAccount(db, { username, email, first_name: '', last_name: '', passwordHash }, now);
}

function findAccount(db: Database, companyId: string, username: string) {
  const account = db.one<User>('SELECT * FROM users WHERE username = :username AND disabled_at IS NULL', {
    username
  });
  const field = { details: { field: 'username' } };
  if (!account) throw new Refusal(404, 'USER_NOT_FOUND', 'There is no account with this user name', field);
  const isMember = db.one('SELECT 1 FROM members WHERE company_id = :companyId AND user_id = :userId', {
    companyId,
    userId: account.id
  });
  if (isMember) throw new Refusal(409, 'ALREADY_MEMBER', 'This person works here already', field);
  return account;
}
