/*
 * Lets an operator manage the roles and the people of one company from the console. Most handlers
 * first pass through within(), which finds the company, reports the act to actedFor and returns
 * the call with that company in it, so the shared role and member functions can be used unchanged.
 * The plain list of people skips that step and reports nothing there. listEntries gathers a
 * company's own members and those of its accountant firm, and refuseInherited reads the same list
 * before access is changed or removed.
 */
import {
  adminRoles,
  changeAccess,
  grantAccess,
  listCompanyPeople,
  removeAccess,
  type CompanyPersonEntry
} from '#contract/admin-companies.ts';
import type { PermissionKey } from '#contract/permissions.ts';
import { keepSecurityEvent } from '../../account/security-events.ts';
import { personName, rightsAtClient, type CompanyAccess, type User } from '../../core/access.ts';
import type { Database } from '../../core/database.ts';
import { handle, type CallContext } from '../../core/handle.ts';
import { notFound, Refusal } from '../../core/refusal.ts';
import { withdrawInvitations } from '../../account/invitations.ts';
import { addMember, dismiss, giveRole, listMembers } from '../../people/members.ts';
import { drivesOf, openDriveFor } from '../../people/role-drives.ts';
import {
  addRole,
  dropRole,
  editRole,
  findRole,
  showPermissions,
  showRoles,
  type Managing
} from '../../people/roles.ts';
import { endWaysOf, waysOf } from '../../share/leaving.ts';
import { findAdminCompany } from './companies.ts';

type Operating = Omit<Managing, 'company'> & Pick<CallContext, 'actedFor'>;

/** The operator works for this company as one of its administrators would, and its log says so. */
export function within<Call extends Operating>(
  call: Call,
  companyId: string
): Omit<Call, 'company'> & { company: CompanyAccess } {
  // The lookup comes before actedFor, so what is reported carries the id of a company that was
  // found. The call is then copied with the new company rather than altered, which is why handlers
  // must go on with the returned value and not with the call they were given.
  const { id, name, pib, region, type } = findAdminCompany(call.db, companyId);
  call.actedFor(call.user.id, id);
  return { ...call, company: { id, name, pib, region, type, permissions: ['*'] } };
}

// ---- Roles

handle(adminRoles.list, (call) => showRoles(within(call, call.params.companyId)));
handle(adminRoles.permissions, (call) => showPermissions(within(call, call.params.companyId)));
handle(adminRoles.create, (call) => addRole(within(call, call.params.companyId), call.body));
handle(adminRoles.change, (call) =>
  editRole(within(call, call.params.companyId), call.params.roleId, call.body)
);
handle(adminRoles.delete, (call) => dropRole(within(call, call.params.companyId), call.params.roleId));
// The role is looked up inside the company first, and its drives are asked for by the id of the
// role found, not by the id in the path.
handle(adminRoles.drives, (call) => {
  const inside = within(call, call.params.companyId);
  const { db, company } = inside;
  return drivesOf(db, company.id, findRole(inside, call.params.roleId).id);
});
// The body is spread after the path, so a key that stood in both would take its value from the
// body.
handle(adminRoles.changeDrive, (call) =>
  openDriveFor(within(call, call.params.companyId), { ...call.params, ...call.body })
);

handle(adminRoles.waysIn, (call) => waysOf(within(call, call.params.companyId), call.query));
handle(adminRoles.endWaysIn, (call) => endWaysOf(within(call, call.params.companyId), call.body));

// ---- People

type RoleFacts = { id: string; key: string | null; name: string };

/**
 * Own members come first, then those of the accountant firm. Someone who belongs to both stands in
 * the list twice, and refuseInherited relies on the order: its find() meets his own entry first,
 * so that membership can still be changed.
 */
export function listEntries(db: Database, companyId: string): CompanyPersonEntry[] {
  const roles = new Map(
    db
      .all<RoleFacts>('SELECT id, key, name FROM roles WHERE company_id = :companyId', { companyId })
      .map((role) => [role.id, role])
  );
  const own = listMembers(db, companyId).map((member) => {
    const role = roles.get(member.role_id ?? '');
    return { ...member, role_key: role?.key ?? '', role_name: role?.name ?? '', is_inherited: false };
  });
  // A client relation that has ended gives nobody access any more, and without a running one the
  // own members are the whole list.
  const firm = db.one<{ accountant_id: string; name: string; permissions: string }>(
    `SELECT accountant_id, firms.name, a.permissions FROM accountant_clients a
     JOIN companies firms ON firms.id = accountant_id WHERE client_id = :companyId AND a.ended_at IS NULL`,
    { companyId }
  );
  if (!firm) return own;
  const given = JSON.parse(firm.permissions) as PermissionKey[];
  // The firm's people hold roles of the firm, not of this company, so role_id is null and
  // role_name carries the name of the firm, which the refusal below puts into its message.
  const outside = listMembers(db, firm.accountant_id).map((member) => ({
    ...member,
    role_id: null,
    permissions: rightsAtClient(member.permissions, given),
    role_key: '',
    role_name: firm.name,
    is_inherited: true
  }));
  // Whoever has no rights left after rightsAtClient is dropped, as he cannot do anything here.
  return [...own, ...outside.filter(({ permissions }) => permissions.length > 0)];
}

handle(listCompanyPeople, ({ db, params }) => ({
  items: listEntries(db, findAdminCompany(db, params.companyId).id)
}));

// ---- Access

handle(grantAccess, (given) => {
  const call = within(given, given.body.company_id);
  const { db, company, user, body, now, emit } = call;
  const person = db.one<Pick<User, 'id' | 'username' | 'first_name' | 'last_name'>>(
    'SELECT id, username, first_name, last_name FROM users WHERE id = :id AND disabled_at IS NULL',
    { id: body.user_id }
  );
  if (!person) throw notFound('This person');
  // Only own members count here, so somebody who comes in through the accountant firm can still be
  // added in his own right.
  if (listMembers(db, company.id).some((member) => member.user_id === person.id))
    throw new Refusal(409, 'ALREADY_MEMBER', `${person.username} works there already`);
  const role = findRole(call, body.role_id);
  withdrawInvitations(db, { companyId: company.id, userId: person.id }, now);
  addMember(db, { companyId: company.id, userId: person.id, roleId: role.id }, now);
  emit('member.joined', { companyId: company.id, userId: person.id });
  // userId is the operator who acted, while the person added is named as the subject.
  keepSecurityEvent(call, 'member_added', {
    userId: user.id,
    companyId: company.id,
    subject: personName(person),
    details: { role: role.name }
  });
});

/**
 * Nothing happens for a user who is not in the list at all; the function called next has to deal
 * with him.
 */
const refuseInherited = (db: Database, companyId: string, userId: string) => {
  const entry = listEntries(db, companyId).find((one) => one.user_id === userId);
  if (entry?.is_inherited)
    throw new Refusal(
      409,
      'INHERITED_ACCESS',
      `He comes in through ${entry.role_name}, which leaves as a whole`
    );
};

handle(changeAccess, (given) => {
  const call = within(given, given.body.company_id);
  refuseInherited(call.db, call.company.id, call.body.user_id);
  giveRole(call, call.body);
});

handle(removeAccess, (given) => {
  const call = within(given, given.body.company_id);
  refuseInherited(call.db, call.company.id, call.body.user_id);
  // The member is picked by a test on user_id, and the body goes along as the details of the
  // dismissal.
  dismiss(call, (member) => member.user_id === call.body.user_id, call.body);
});
