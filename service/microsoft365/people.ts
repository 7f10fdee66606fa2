/*
 * Keeps the people whom a company's directory names in step with its members. keepPerson stores
 * what was sent and then calls bringIn or takeOut, which recognise, join, invite or remove the
 * person. Changes of membership come back through the "during" handlers, which correct the same
 * directory_people row, whoever caused them. Roles are worked out from the stored details and the
 * company's mappings, both when a person is sent and when the mappings change. noteMembers goes
 * the other way and gives members a row whom the directory hasn't named.
 */
import { v7 as newId } from 'uuid';
import { isEmail, nameSlug } from '#domain/accounts.ts';
import { oneLine } from '#domain/one-line.ts';
import { createAccount, findUnclaimed } from '../account/accounts.ts';
import { createInvitation, withdrawInvitations } from '../account/invitations.ts';
import { hasShownAddress, ownersOf } from '../account/password-links.ts';
import { keepSecurityEvent } from '../account/security-events.ts';
import { userById } from '../account/sessions.ts';
import type { User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during, emit } from '../core/events.ts';
import type { CallContext } from '../core/handle.ts';
import { membersOf } from '../notifications/receivers.ts';
import { addMember, removeMember } from '../people/members.ts';
import { keepingAdministrator } from '../people/rights.ts';
import { asList, rolesOf, ScimRefusal, type ScimUser } from './scim-user.ts';
import { findSettings, mappingsOf, type RoleMappings } from './settings.ts';

/** A person as the company's directory describes him. It says who works here; the account stays his own. */
export type Person = {
  id: string;
  company_id: string;
  /**
   * Unique within a company: keepPerson refuses a namesake, and noteMembers relies on it for its
   * conflict clause.
   */
  user_name: string;
  /**
   * Null while the directory hasn't sent an id of its own, as in the rows from noteMembers.
   * recogniseMember may delete such a row, but not one that has an id.
   */
  external_id: string | null;
  /**
   * 1 or 0. It follows the directory, and also the membership when that begins or ends here.
   */
  active: number;
  /**
   * JSON of the ScimUser without userName, externalId and active, which have their own columns.
   */
  details: string;
  /**
   * The account he is a member with. It stays when the membership ends, so that he can come back
   * without an invitation.
   */
  user_id: string | null;
  /**
   * The account that was invited for him, until he joins.
   */
  invited_id: string | null;
  created_at: string;
  updated_at: string;
};

/** What the directory has asked, and from where. */
export type Visit = Pick<CallContext, 'db' | 'service' | 'now' | 'headers' | 'device'>;

/**
 * The columns come after the details, so they win over anything of the same name in the JSON.
 */
export const toUser = ({ user_name, external_id, active, details }: Person): ScimUser => ({
  ...(JSON.parse(details) as Omit<ScimUser, 'userName' | 'externalId' | 'active'>),
  userName: user_name,
  externalId: external_id ?? undefined,
  active: Boolean(active)
});

export const findPerson = (db: Database, companyId: string, id: string) =>
  db.one<Person>('SELECT * FROM directory_people WHERE id = :id AND company_id = :companyId', {
    id,
    companyId
  });

/** Keeps what the directory says of a person, and lets his membership follow it. */
export function keepPerson(visit: Visit, companyId: string, user: ScimUser, former?: Person): Person {
  const { db, now } = visit;
  const { userName, externalId, active, ...details } = user;
  if (!isEmail(userName)) throw new ScimRefusal(400, 'userName is no address', 'invalidValue');
  // He may be sent again under his own name, so a namesake counts only if it is another row.
  const namesake = db.one<{ id: string }>(
    'SELECT id FROM directory_people WHERE company_id = :companyId AND user_name = :userName',
    { companyId, userName }
  );
  if (namesake && namesake.id !== former?.id)
    throw new ScimRefusal(409, `${userName} is here already`, 'uniqueness');
  const record = {
    user_name: userName,
    external_id: externalId ?? null,
    active: Number(active),
    details: JSON.stringify(details),
    updated_at: now
  };
  // former must be the row as it was before this write: bringIn compares its address and role with
  // the new ones.
  const id = former?.id ?? newId();
  if (former) db.update('directory_people', id, record);
  else db.insert('directory_people', { id, company_id: companyId, created_at: now, ...record });
  const person = findPerson(db, companyId, id)!;
  if (person.active) bringIn(visit, person, former);
  else takeOut(visit, person);
  // Read once more, because the steps above and their event handlers write to this row.
  return findPerson(db, companyId, id)!;
}

type Member = { id: string; role_id: string | null };

/**
 * A userId of null finds nobody, since NULL equals nothing in SQL. Callers rely on that for people
 * without an account.
 */
const findMember = (db: Database, companyId: string, userId: string | null) =>
  db.one<Member>('SELECT id, role_id FROM members WHERE company_id = :companyId AND user_id = :userId', {
    companyId,
    userId
  });

function bringIn(visit: Visit, person: Person, former?: Person) {
  const { db, now } = visit;
  const { id, company_id: companyId } = person;
  // The cases below are tried in order: already a member, known by an account, invited before,
  // new. Each of the first three returns, so only the last sends an invitation.
  const mappings = mappingsOf(findSettings(db, companyId));
  const address = addressOf(toUser(person));
  const owners = ownersOf(db, address);
  // Two accounts with one address don't tell whose it is, so neither is taken.
  const owner = owners.length === 1 ? owners[0] : undefined;
  if (!person.user_id && owner && findMember(db, companyId, owner.id)) {
    // Set on the object too, not only in the table, because the next test reads it from there.
    person.user_id = owner.id;
    recogniseMember(db, person, owner.id);
  }
  // The role of the former record, under today's mappings, is what the directory had given him.
  // followRoles needs it to tell that role from one a colleague chose.
  if (findMember(db, companyId, person.user_id))
    return followRoles(db, person, former && mappedRole(db, former, mappings), mappings);
  // He was a member once and the directory wants him back, so he joins at once.
  if (person.user_id) return join(visit, person, person.user_id);
  // He has his invitation already.
  if (former?.active && addressOf(toUser(former)) === address) return;
  // Reached by somebody new, by one who had been inactive, and by one whose address has changed.
  const account = owner ?? accountFor(db, person, address, now);
  // Without this id neither takeOut could withdraw the invitation nor member.joined find his row
  // when he accepts.
  db.update('directory_people', id, { invited_id: account.id });
  invite(visit, person, account, mappedRole(db, person, mappings));
}

/** The directory calls somebody who works here by another name than his address. */
function recogniseMember(db: Database, { id, company_id: companyId }: Person, userId: string) {
  const other = db.one<Person>(
    'SELECT * FROM directory_people WHERE company_id = :companyId AND user_id = :userId',
    { companyId, userId }
  );
  if (other?.external_id) throw new ScimRefusal(409, 'This address is somebody else’s', 'uniqueness');
  if (other) db.run('DELETE FROM directory_people WHERE id = :id', { id: other.id });
  db.update('directory_people', id, { user_id: userId });
}

function takeOut({ db, now, device }: Visit, person: Person) {
  const { company_id: companyId, user_id: userId, invited_id: invitedId } = person;
  // Comes before the return below, because somebody who is only invited has no membership to end.
  if (invitedId) withdrawInvitations(db, { companyId, userId: invitedId }, now);
  if (!userId || !findMember(db, companyId, userId)) return;
  removeMember(db, { companyId, userId }, now);
  // The actor is sought after the removal. Where no administrator is found, the event stands in
  // the name of the person removed.
  keepSecurityEvent({ db, now, device }, 'member_removed', {
    userId: actorOf(db, companyId)?.id ?? userId,
    companyId,
    subject: db.one<User>(userById, { id: userId })!.username
  });
}

/** A membership of his own begins, of which nobody else has to decide. */
export function join(
  { db, now, device }: Omit<Visit, 'service' | 'headers'>,
  person: Person,
  userId: string
) {
  const { id, company_id: companyId } = person;
  if (person.invited_id) withdrawInvitations(db, { companyId, userId: person.invited_id }, now);
  // Must precede the emit: the handler of member.joined finds the row by this id, and gives the
  // role.
  db.update('directory_people', id, { user_id: userId });
  addMember(db, { companyId, userId }, now);
  emit(db, 'member.joined', { companyId, userId });
  keepSecurityEvent({ db, now, device }, 'member_joined', { userId, companyId });
}

/** By whatever way somebody becomes a member, he is the person whom the directory knows, with the role that it names. */
during('member.joined', (db, { companyId, userId }) => {
  // Whoever accepts an invitation is found by invited_id, whoever joined directly by user_id.
  const person = db.one<Person>(
    `SELECT * FROM directory_people
     WHERE company_id = :companyId AND (user_id = :userId OR (user_id IS NULL AND invited_id = :userId))`,
    { companyId, userId }
  );
  if (!person) return;
  // Only the row becomes active here. The person in hand keeps the value from before, and the next
  // test depends on it.
  db.update('directory_people', person.id, { user_id: userId, invited_id: null, active: 1 });
  // Whom the directory doesn't want here, a colleague has brought back, and has chosen his role.
  if (person.active)
    followRoles(db, { ...person, user_id: userId }, undefined, mappingsOf(findSettings(db, companyId)));
});

// user_id is left alone, so bringIn can let him join again later.
during('member.removed', (db, membership) => {
  db.run(
    'UPDATE directory_people SET active = 0 WHERE company_id = :companyId AND user_id = :userId',
    membership
  );
});

/** Should the directory want him again, he needs another account. */
during('person.ended', (db, { userId }) => {
  // With both ids gone, bringIn looks for him by his address again, as for somebody new.
  db.run('UPDATE directory_people SET user_id = NULL WHERE user_id = :userId', { userId });
  db.run('UPDATE directory_people SET invited_id = NULL WHERE invited_id = :userId', { userId });
});

// ---- Roles

/** Of several roles the first that means something here. */
export const firstMapped = (db: Database, companyId: string, names: string[], mappings: RoleMappings) =>
  names
    .filter((name) => Object.hasOwn(mappings, name))
    .map((name) => mappings[name]!)
    .find((id) =>
      db.one('SELECT 1 FROM roles WHERE id = :id AND company_id = :companyId', { id, companyId })
    );

/**
 * With the roles Sales and Office and a mapping for Office alone, Sales is passed over and the
 * role of Office is the result. Undefined means that nothing he has leads to a role that exists
 * here.
 */
const mappedRole = (db: Database, person: Person, mappings: RoleMappings) =>
  firstMapped(db, person.company_id, rolesOf(toUser(person)), mappings);

/** What a colleague has given him here stays, unless the directory names a role, or takes back the one it has given. */
function followRoles(db: Database, person: Person, given: string | undefined, mappings: RoleMappings) {
  const { company_id: companyId } = person;
  // Callers have made sure that he is a member.
  const member = findMember(db, companyId, person.user_id)!;
  const next = mappedRole(db, person, mappings);
  // Say the directory had given A. If it now names B, he gets B. If it names nothing, he loses A
  // while he still has it, but keeps C if a colleague has chosen that meanwhile.
  if (next ? next === member.role_id : !given || given !== member.role_id) return;
  setRole(db, companyId, member, next);
}

/**
 * Permissions granted one by one go with the old role. Without a roleId he is left with no role.
 */
export function setRole(db: Database, companyId: string, { id }: Member, roleId: string | undefined) {
  keepingAdministrator(db, companyId, () =>
    db.update('members', id, { role_id: roleId ?? null, permissions: '[]' })
  );
}

/** Directories send a person again only when he changes there, so new mappings reach him from here. */
export function remapRoles(db: Database, companyId: string, former: RoleMappings, next: RoleMappings) {
  // The join leaves out people who are only invited; member.joined gives them their role by the
  // mappings of that day.
  const people = db.all<Person>(
    `SELECT directory_people.* FROM directory_people
     JOIN members ON members.user_id = directory_people.user_id AND members.company_id = directory_people.company_id
     WHERE directory_people.company_id = :companyId AND active = 1`,
    { companyId }
  );
  // One call goes around the whole loop, which is why it writes by itself: setRole would enter
  // keepingAdministrator anew for each person.
  keepingAdministrator(db, companyId, () => {
    for (const person of people) {
      const given = mappedRole(db, person, former);
      const wanted = mappedRole(db, person, next);
      const member = findMember(db, companyId, person.user_id)!;
      // If Office led to A and now leads to B, he gets B. If it leads nowhere any more, he loses
      // A, but another role that he has stays.
      if (given === wanted || (!wanted && member.role_id !== given)) continue;
      db.update('members', member.id, { role_id: wanted ?? null, permissions: '[]' });
    }
  });
}

// ---- Accounts

/** Where his mail arrives. Its name in the directory is an address too, but perhaps without a mailbox. */
function addressOf({ userName, emails }: ScimUser) {
  // The primary entry goes before the one for work, and that before the first. Only the chosen one
  // is tested: if it holds no address, userName is taken and the other entries aren't tried.
  const entries = asList(emails);
  const main =
    entries.find(({ primary }) => primary) ?? entries.find(({ type }) => type === 'work') ?? entries[0];
  const address = typeof main?.value === 'string' ? main.value.trim() : '';
  return isEmail(address) ? address : userName;
}

/** The account that was made for him, while it is nobody's. */
export const unclaimedOf = (db: Database, { invited_id: id, company_id: companyId }: Person) =>
  findUnclaimed(db, { companyId, id });

/** Whoever was invited to a mistyped address is invited anew. */
function accountFor(db: Database, person: Person, email: string, now: string): User {
  // Nobody has taken the account over yet, so its address can be corrected in place and no second
  // account arises.
  const unclaimed = unclaimedOf(db, person);
  if (unclaimed) {
    db.update('users', unclaimed.id, { email });
    return { ...unclaimed, email };
  }
  // The parts of a name are stored as the directory sent them, so each is tested for being a text.
  // displayName serves as the first name only where both parts are empty; with a last name alone
  // the first stays empty.
  const { displayName = '', name = {} } = toUser(person);
  const [first = '', last = ''] = [name.givenName, name.familyName].map((part) =>
    typeof part === 'string' ? oneLine(part).trim() : ''
  );
  return createAccount(
    db,
    {
      username: freeUsername(db, email),
      email,
      first_name: first || (last ? '' : oneLine(displayName)),
      last_name: last
    },
    now
  );
}

/** "Marko.Ilić@firma.rs" becomes "marko.ilic", or "marko.ilic2" where that is taken. */
function freeUsername(db: Database, address: string) {
  const [before = ''] = address.split('@');
  // Cut to 28 letters before any number is added, and filled up with zeros to at least 3: "a"
  // becomes "a00", and nothing at all "000".
  const name = before.split('.').map(nameSlug).filter(Boolean).join('.').slice(0, 28).padEnd(3, '0');
  // The first try has no number, so the second person of a name gets 2.
  for (let count = 1; ; count += 1) {
    const username = count === 1 ? name : `${name}${count}`;
    if (!db.one('SELECT 1 FROM users WHERE username = :username', { username })) return username;
  }
}

/** In whose name the directory acts: who has let it in, or another administrator where he has left. */
function actorOf(db: Database, companyId: string) {
  // Undefined if the company has no administrator; callers then name the person himself.
  const administrators = membersOf(db, companyId, { mayDo: ['*'] });
  const known = findSettings(db, companyId)?.scim_user_id;
  const id = administrators.find((userId) => userId === known) ?? administrators[0];
  return id === undefined ? undefined : db.one<User>(userById, { id });
}

function invite(visit: Visit, person: Person, account: User, roleId: string | undefined) {
  const { company_id: companyId, user_name: subject } = person;
  const { db, now } = visit;
  const { name } = db.one<{ name: string }>('SELECT name FROM companies WHERE id = :companyId', {
    companyId
  })!;
  const invitedBy = actorOf(db, companyId) ?? account;
  // Must come before the new invitation is made, or it would withdraw that one as well.
  withdrawInvitations(db, { companyId, userId: account.id }, now);
  createInvitation(visit, {
    company: { id: companyId, name },
    user: account,
    invitedBy,
    roleId,
    permissions: [],
    isByDirectory: true
  });
  // The subject is his name in the directory, which may differ from the address that was invited.
  keepSecurityEvent(visit, 'member_invited', { userId: invitedBy.id, companyId, subject });
}

/** Whoever works here is in the directory's sight too, by the address that he has shown to be his. */
export function noteMembers(db: Database, companyId: string, now: string) {
  // Left out are members who have a row already, and those whose address another member's account
  // shares, as it wouldn't tell which of them is meant.
  const unknown = db.all<{ id: string; email: string; first_name: string; last_name: string }>(
    `SELECT users.id, email, first_name, last_name FROM members JOIN users ON users.id = members.user_id
     WHERE members.company_id = :companyId AND ${hasShownAddress}
       AND NOT EXISTS (SELECT 1 FROM directory_people known
                       WHERE known.user_id = users.id AND known.company_id = members.company_id)
       AND NOT EXISTS (SELECT 1 FROM users same JOIN members others ON others.user_id = same.id
                       WHERE same.email = users.email AND same.id <> users.id
                         AND others.company_id = members.company_id)`,
    { companyId }
  );
  if (unknown.length === 0) return;
  db.transaction(() => {
    // If the directory has sent this address already, its row is kept and only gets the account,
    // provided that it has none yet. A row with an account stays untouched.
    for (const { id: userId, email, first_name: givenName, last_name: familyName } of unknown)
      db.run(
        `INSERT INTO directory_people (id, company_id, user_name, active, details, user_id, created_at, updated_at)
         VALUES (:id, :companyId, :email, 1, :details, :userId, :now, :now)
         ON CONFLICT (company_id, user_name) DO UPDATE SET user_id = :userId, active = 1 WHERE user_id IS NULL`,
        {
          id: newId(),
          companyId,
          email,
          details: JSON.stringify({
            displayName: `${givenName} ${familyName}`.trim(),
            name: { givenName, familyName }
          }),
          userId,
          now
        }
      );
  });
}
