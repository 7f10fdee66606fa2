import type { JWTPayload } from 'jose';
import { microsoftDirectory } from '../account/providers.ts';
import type { User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import { membersOf } from '../notifications/receivers.ts';
import { firstMapped, join, setRole, unclaimedOf, type Person } from './people.ts';
import { changeSettings, mappingsOf, type SettingsRow } from './settings.ts';

/** Who somebody is in his organisation's directory, as Microsoft itself has signed it. */
const readClaims = ({ tid, oid, preferred_username: name, roles }: JWTPayload) => ({
  tenantId: typeof tid === 'string' ? tid : '',
  objectId: typeof oid === 'string' ? oid : '',
  name: typeof name === 'string' ? name : '',
  roles: Array.isArray(roles) ? roles.map(String) : []
});
type Claims = ReturnType<typeof readClaims>;

const companiesOf = (db: Database, { tenantId }: Claims) =>
  tenantId
    ? db.all<SettingsRow>(
        `SELECT settings.* FROM microsoft365_settings settings JOIN companies ON companies.id = company_id
         WHERE tenant_id = :tenantId AND tenant_confirmed AND disabled_at IS NULL AND ended_at IS NULL`,
        { tenantId }
      )
    : [];

const findPerson = (db: Database, companyId: string, { objectId, name }: Claims) =>
  db.one<Person>(
    `SELECT * FROM directory_people
     WHERE company_id = :companyId AND active = 1 AND (external_id = :objectId OR user_name = :name)
     ORDER BY external_id = :objectId DESC`,
    { companyId, objectId, name }
  );

/**
 * An organisation gives its people only names in domains that it has shown to be its own. So whoever has the name to
 * which the account was made also owns that address.
 */
microsoftDirectory.findAccount = (db, payload) => {
  const claims = readClaims(payload);
  for (const { company_id: companyId } of companiesOf(db, claims)) {
    const person = findPerson(db, companyId, claims);
    const account = person && unclaimedOf(db, person);
    if (account && account.email.toLowerCase() === claims.name.toLowerCase()) return account;
  }
};

/** Anybody can write somebody else's organisation into the settings of a company of his own. */
function confirmTenant(db: Database, user: User, { tenantId }: Claims) {
  if (!tenantId) return;
  const waiting = db.all<{ company_id: string }>(
    'SELECT company_id FROM microsoft365_settings WHERE tenant_id = :tenantId AND NOT tenant_confirmed',
    { tenantId }
  );
  for (const { company_id: companyId } of waiting)
    if (membersOf(db, companyId, { mayDo: ['*'] }).includes(user.id))
      changeSettings(db, companyId, { tenant_confirmed: 1 });
}

microsoftDirectory.welcome = (call, user, payload) => {
  const { db } = call;
  const claims = readClaims(payload);
  confirmTenant(db, user, claims);
  for (const settings of companiesOf(db, claims)) {
    const companyId = settings.company_id;
    const findMember = () =>
      db.one<{ id: string; role_id: string | null; permissions: string }>(
        'SELECT id, role_id, permissions FROM members WHERE company_id = :companyId AND user_id = :userId',
        { companyId, userId: user.id }
      );
    const person = findPerson(db, companyId, claims);
    if (person && !person.user_id && !findMember()) join(call, person, user.id);
    const member = findMember();
    const roleId = firstMapped(db, companyId, claims.roles, mappingsOf(settings));
    if (!member || !roleId || roleId === member.role_id) continue;
    try {
      setRole(db, companyId, member, roleId);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      // The last administrator stays one, and comes in all the same.
      const { id, role_id, permissions } = member;
      db.update('members', id, { role_id, permissions });
    }
  }
};
