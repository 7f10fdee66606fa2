/*
 * Lets an operator manage the roles, people and access of any one company and look at their
 * devices. Calls that manage something pass through within, which gives them the company with full
 * permissions and reports the operator's action, and then go to the same functions for roles and
 * members that take an ordinary company call. The lists of people and devices resolve the company
 * directly. Listing people joins the company's own members with those of its accountant firm, and
 * the checks before a change of access rely on that same list.
 */
import {
  adminRoles,
  changeAccess,
  grantAccess,
  listCompanyDevices,
  listCompanyPeople,
  removeAccess,
  type AdminDeviceRecord,
  type CompanyPersonEntry
} from '#contract/admin-companies.ts';
import type { PermissionKey } from '#contract/permissions.ts';
import { keepSecurityEvent } from '../account/security-events.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handle, type CallContext } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { withdrawInvitations } from '../account/invitations.ts';
import { lastVisit } from '../operations/presence.ts';
import { addMember, dismiss, giveRole, listMembers } from '../people/members.ts';
import { drivesOf, openDriveFor } from '../people/role-drives.ts';
import {
  addRole,
  dropRole,
  editRole,
  findRole,
  showPermissions,
  showRoles,
  type Managing
} from '../people/roles.ts';
import { findAdminCompany } from './companies.ts';

/**
 * A call that has no company of its own yet, which within adds. It needs actedFor as well, so that
 * no such call can be made without a way to report it.
 */
type Operating = Omit<Managing, 'company'> & Pick<CallContext, 'actedFor'>;

/** The operator works for this company as one of its administrators would, and its log says so. */
export function within<Call extends Operating>(
  call: Call,
  companyId: string
): Omit<Call, 'company'> & { company: CompanyAccess } {
  const { id, name, pib, region, type } = findAdminCompany(call.db, companyId);
  call.actedFor(call.user.id, id);
  // The company comes after the spread, so it replaces one the call may already carry. The
  // permission '*' stands in for a membership that the operator needn't have.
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
// The role id from the path goes through findRole together with the company, and only the id that
// this returns is used to read the drives.
handle(adminRoles.drives, (call) => {
  const { db, company, now } = within(call, call.params.companyId);
  return drivesOf(db, company.id, findRole(db, company, call.params.roleId, now).id);
});
handle(adminRoles.changeDrive, (call) =>
  openDriveFor(within(call, call.params.companyId), { ...call.params, mask: call.body.allow_mask })
);

// ---- People

type RoleFacts = { id: string; key: string | null; name: string };

/**
 * Own members come first and people of the accountant firm after them. Somebody who is both
 * appears twice, so a search with find meets the own entry first; refuseInherited depends on this
 * order.
 */
function listEntries(db: Database, companyId: string): CompanyPersonEntry[] {
  const roles = new Map(
    db
      .all<RoleFacts>('SELECT id, key, name FROM roles WHERE company_id = :companyId', { companyId })
      .map((role) => [role.id, role])
  );
  const own = listMembers(db, companyId).map((member) => {
    // A member without a role, or whose role isn't among this company's, gets an empty key and
    // name.
    const role = roles.get(member.role_id ?? '');
    return { ...member, role_key: role?.key ?? '', role_name: role?.name ?? '', is_inherited: false };
  });
  const firm = db.one<{ accountant_id: string; name: string; permissions: string }>(
    `SELECT accountant_id, firms.name, a.permissions FROM accountant_clients a
     JOIN companies firms ON firms.id = accountant_id WHERE client_id = :companyId AND a.ended_at IS NULL`,
    { companyId }
  );
  if (!firm) return own;
  // What these people may do here is what the company granted the firm, not what they may do
  // inside the firm. Their role belongs to the firm, so role_id is null and the firm's name is
  // shown instead.
  const outside = listMembers(db, firm.accountant_id).map((member) => ({
    ...member,
    role_id: null,
    permissions: JSON.parse(firm.permissions) as PermissionKey[],
    role_key: '',
    role_name: firm.name,
    is_inherited: true
  }));
  return [...own, ...outside];
}

// Only reads, and doesn't go through within, so actedFor isn't called here.
handle(listCompanyPeople, ({ db, params }) => ({
  items: listEntries(db, findAdminCompany(db, params.companyId).id)
}));

export type DeviceRow = {
  user_id: string;
  device_id: string;
  company_id: string;
  platform: string;
  app_version: string;
  facts: string;
  seen_at: string;
};

/**
 * Order matters in this object: the stored facts may replace the platform and version above them,
 * but not seen_at and is_last_here below. An empty app_version spreads nothing, so the field is
 * left out.
 */
export const showDevice = (row: DeviceRow, isLastHere: boolean): AdminDeviceRecord => ({
  id: `${row.user_id}-${row.device_id}`.slice(0, 64),
  platform: row.platform,
  ...(row.app_version && { app_version: row.app_version }),
  ...(JSON.parse(row.facts) as Partial<AdminDeviceRecord>),
  seen_at: row.seen_at,
  is_last_here: isLastHere
});

handle(listCompanyDevices, ({ db, params }) => {
  const { id } = findAdminCompany(db, params.companyId);
  const people = listEntries(db, id).map((entry) => entry.user_id);
  // Takes the devices of these people from all companies, not just this one, newest first. The
  // code below relies on that order.
  const rows = db.all<DeviceRow>(
    `SELECT * FROM devices WHERE user_id IN (SELECT value FROM json_each(:people)) ORDER BY seen_at DESC`,
    { people: JSON.stringify(people) }
  );
  return {
    items: people.map((userId) => {
      const own = rows.filter((row) => row.user_id === userId);
      // The first match is the device last seen in this company. If there is none, no device is
      // marked as last here.
      const here = own.find((row) => row.company_id === id);
      // A device used in several companies is one.
      const devices = [...new Map(own.toReversed().map((row) => [row.device_id, row])).values()].toReversed();
      // The Map above keeps the last row written per device, and reversing the rows makes that the
      // newest. A phone used here on Monday and elsewhere on Tuesday is therefore shown once, with
      // Tuesday's time, and can still be the last one here.
      const visit = lastVisit(db, id, userId);
      return {
        user_id: userId,
        devices: devices.map((row) => showDevice(row, row.device_id === here?.device_id)),
        ...(visit && { company_last_access_at: visit })
      };
    })
  };
});

// ---- Access

handle(grantAccess, (given) => {
  const call = within(given, given.body.company_id);
  const { db, company, user, body, now, emit } = call;
  const person = db.one<{ id: string; username: string }>(
    'SELECT id, username FROM users WHERE id = :id AND disabled_at IS NULL',
    { id: body.user_id }
  );
  if (!person) throw notFound('This person');
  // Looks at own members only, so somebody who already comes in through the accountant firm can
  // still be given a membership of his own.
  if (listMembers(db, company.id).some((member) => member.user_id === person.id))
    throw new Refusal(409, 'ALREADY_MEMBER', `${person.username} works there already`);
  // Person, membership and role are settled before the first write below, so a refusal up to here
  // leaves invitations and members as they were.
  const role = findRole(db, company, body.role_id, now);
  withdrawInvitations(db, company.id, person.id, now);
  addMember(db, { companyId: company.id, userId: person.id, roleId: role.id }, now);
  emit('member.joined', { companyId: company.id, userId: person.id });
  // userId is the operator who acted; the person who was added is the subject.
  keepSecurityEvent(call, 'member_added', {
    userId: user.id,
    companyId: company.id,
    subject: person.username,
    details: { role: role.name }
  });
});

/**
 * Access through the firm has no membership here that could be changed or removed. Somebody who is
 * also an own member passes, since his own entry is found first, and so does an id on neither
 * list, which is left to giveRole or dismiss.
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

// The check has to come before dismiss, whose condition compares only the user id and knows
// nothing of the firm.
handle(removeAccess, (given) => {
  const call = within(given, given.body.company_id);
  refuseInherited(call.db, call.company.id, call.body.user_id);
  dismiss(call, (member) => member.user_id === call.body.user_id);
});
