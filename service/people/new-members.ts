import { addCompanyUser } from '#contract/people.ts';
import { findNewMemberFaults } from '#domain/new-member.ts';
import { createAccount } from '../account/accounts.ts';
import { createInvitation, withdrawInvitations } from '../account/invitations.ts';
import { hashPassword } from '../account/passwords.ts';
import { keepSecurityEvent } from '../account/security-events.ts';
import { personName, type User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handleSlowly, type CallContext } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { addMember } from './members.ts';
import { refuseUngrantable } from './rights.ts';
import { findRole } from './roles.ts';

type Account = User & { password_hash: string | null };

handleSlowly(addCompanyUser, async (call) => {
  const { db, company, user, body, now, emit } = call;
  const { username, email = '', password, existing_user: existingUser, role_id: roleId } = body;
  refuseFaulty({ username, email, password, existingUser, roleId });
  const passwordHash = password === undefined || existingUser ? undefined : await hashPassword(password);

  return call.change(() => {
    const role = findRole(db, company, roleId, now);
    refuseUngrantable(company, role.permissions);
    const account = existingUser
      ? findAccount(db, company.id, username.trim())
      : addAccount(db, company.id, { username: username.trim(), email: email.trim(), passwordHash }, now);
    const event = { userId: user.id, companyId: company.id, subject: personName(account) };
    const details = { role: role.name };
    // Without a password he couldn't come in; the mailed link brings him one.
    const isInvited = existingUser ? !(account as Account).password_hash : !passwordHash;
    withdrawInvitations(db, company.id, account.id, now);
    if (isInvited) {
      createInvitation(call, {
        company,
        user: account,
        invitedBy: user,
        roleId: role.id,
        permissions: [],
        pageOrigin: isKnownPage(call, body.page_origin) ? body.page_origin : undefined
      });
      keepSecurityEvent(call, 'member_invited', { ...event, details });
    } else {
      addMember(db, { companyId: company.id, userId: account.id, roleId: role.id }, now);
      emit('member.joined', { companyId: company.id, userId: account.id });
      keepSecurityEvent(call, 'member_added', { ...event, details });
    }
    return { invited: isInvited };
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

/** Whoever was invited to a mistyped address is invited anew: nobody has that account yet. */
function addAccount(
  db: Database,
  companyId: string,
  { username, email, passwordHash }: NewAccount,
  now: string
) {
  const unclaimed = db.one<Account>(
    `SELECT * FROM users WHERE username = :username AND password_hash IS NULL AND disabled_at IS NULL
       AND EXISTS (SELECT 1 FROM invitations WHERE user_id = users.id AND company_id = :companyId)
       AND NOT EXISTS (SELECT 1 FROM invitations WHERE user_id = users.id AND company_id <> :companyId)
       AND NOT EXISTS (SELECT 1 FROM members WHERE user_id = users.id)`,
    { username, companyId }
  );
  if (!unclaimed) {
    return createAccount(db, { username, email, first_name: '', last_name: '', passwordHash }, now);
  }
  db.update('users', unclaimed.id, { email, password_hash: passwordHash });
  return { ...unclaimed, email };
}

function findAccount(db: Database, companyId: string, username: string) {
  const account = db.one<Account>('SELECT * FROM users WHERE username = :username AND disabled_at IS NULL', {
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
