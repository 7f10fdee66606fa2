/*
 * Fills a sample company with a Microsoft 365 connection that looks as if it had been used for
 * sixty days. It stores a key, the settings that point to it, two people of the directory, and one
 * connected files account. The company's system roles and the users must exist before, as they are
 * looked up and not created.
 */
import { v7 as newId } from 'uuid';
import { hashSecret } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { changeSettings } from './settings.ts';

/**
 * Username and role in the directory. The role must be a name in the role_mappings below.
 */
const people = [
  ['milica.saric', 'Administrator'],
  ['nikola.djukic', 'Office']
] as const;

/** A company whose people come from its directory, and one of them has opened his files. No channel is told anything. */
export function addSampleMicrosoft365(db: Database, companyId: string, now: string) {
  // Takes parts of a day too: 0.02 days are about 29 minutes.
  const at = (days: number) => new Date(Date.parse(now) - days * dayLength).toISOString();
  const roles = db.all<{ id: string; key: string }>(
    'SELECT id, key FROM roles WHERE company_id = :companyId AND is_system',
    { companyId }
  );
  // A missing role fails here at once, rather than leaving a mapping without an id.
  const roleId = (key: string) => roles.find((role) => role.key === key)!.id;
  // Made beforehand, because both the key and the settings carry it.
  const keyId = newId();
  db.insert('api_keys', {
    id: keyId,
    company_id: companyId,
    name: 'Microsoft Entra ID',
    key_hash: hashSecret(`vs_${crypto.randomUUID()}`),
    created_at: at(60),
    last_used_at: at(0.02),
    is_reviewed: 1
  });
  const accounts = new Map(
    db
      .all<{ id: string; username: string; email: string; first_name: string; last_name: string }>(
        'SELECT id, username, email, first_name, last_name FROM users'
      )
      .map((user) => [user.username, user])
  );
  const milica = accounts.get('milica.saric')!;
  changeSettings(db, companyId, {
    tenant_id: '3f2a8c1e-5b7d-4e90-a6c3-1d8f0b4e7a52',
    tenant_confirmed: 1,
    display_name: 'Sava Oprema',
    role_mappings: JSON.stringify({
      Administrator: roleId('administrator'),
      Finance: roleId('accounting'),
      Office: roleId('office')
    }),
    teams_events: JSON.stringify(['invoice_received', 'payable_submitted', 'member_joined']),
    scim_enabled: 1,
    scim_key_id: keyId,
    scim_user_id: milica.id
  });
  // The rows have the form that keepPerson writes. With an external_id they count among the people
  // in the settings. Memberships aren't touched.
  for (const [username, role] of people) {
    const { id: userId, email, first_name: givenName, last_name: familyName } = accounts.get(username)!;
    db.insert('directory_people', {
      id: newId(),
      company_id: companyId,
      user_name: email,
      external_id: crypto.randomUUID(),
      active: 1,
      details: JSON.stringify({
        displayName: `${givenName} ${familyName}`,
        name: { givenName, familyName },
        roles: [{ value: role, primary: true }]
      }),
      user_id: userId,
      created_at: at(60),
      updated_at: at(60)
    });
  }
  db.insert('microsoft_files_accounts', {
    id: newId(),
    company_id: companyId,
    user_id: milica.id,
    email: milica.email,
    connected_at: at(60),
    last_used_at: at(1)
  });
}
