/*
 * Serves the console's pages about user accounts: the list, the page of one person, and creating,
 * changing and deleting him. Handlers for one person start at findUser, which treats an ended
 * account as missing. Names and addresses pass through readAccount both on creation and on change,
 * so the same rules hold for both. Where a password is set, its slow hash is made first and the
 * writing follows in one change(). Losing the account, or the admin type, also ends the sessions
 * or the support access that hung on it.
 */
import {
  createAdminUser,
  deleteAdminUser,
  getAdminUser,
  getUserEngagement,
  listAdminUsers,
  resetUserPassword,
  touchFields,
  updateAdminUser,
  type AdminUserDetail,
  type EngagementReminder,
  type RegistrationAttribution
} from '#contract/admin-users.ts';
import type { SecurityAction } from '#contract/audit.ts';
import type { PermissionKey } from '#contract/permissions.ts';
import { isEmail, isUsername } from '#domain/accounts.ts';
import { createAccount, refuseWeakPassword } from '../../account/accounts.ts';
import { endAccount, endSupport } from '../../account/ending.ts';
import { withdrawInvitations } from '../../account/invitations.ts';
import { signOutEverywhere } from '../../account/password-links.ts';
import { hashPassword } from '../../account/passwords.ts';
import { keepSecurityEvent } from '../../account/security-events.ts';
import { personName, rightsAtClient } from '../../core/access.ts';
import { Conditions, folded } from '../../core/conditions.ts';
import type { Database } from '../../core/database.ts';
import { handle, handleSlowly } from '../../core/handle.ts';
import { notFound, Refusal } from '../../core/refusal.ts';
import { rowsWithWords } from '../../core/word-index.ts';
import { readAttribution } from '../operations/attribution.ts';
import { removeMember } from '../../people/members.ts';
import type { DeviceRow } from './devices.ts';
import { userText } from './tables.ts';

// ---- The list

const orders = {
  name: folded('last_name'),
  user_type: 'type',
  access_count: '(SELECT count(*) FROM members WHERE user_id = u.id)',
  device_count: '(SELECT count(DISTINCT device_id) FROM devices WHERE user_id = u.id)',
  company_reminder_count: '(SELECT count(company_id) FROM notifications WHERE user_id = u.id)',
  last_seen_at: 'last_active_at',
  created_at: 'created_at'
} as const;

/**
 * The list query leaves attribution out, so that field is filled only in rows that come from
 * findUser.
 */
type UserRow = {
  id: string;
  username: string;
  email: string;
  first_name: string;
  last_name: string;
  type: 'user' | 'admin';
  disabled_at: string | null;
  created_at: string;
  last_active_at: string | null;
  attribution: string | null;
};

handle(listAdminUsers, ({ db, query }) => {
  const {
    page = 1,
    per_page: limit = 25,
    order_by: order = 'last_seen_at',
    is_descending: isDescending = true
  } = query;
  // The page and the total are both built from these conditions, so the count fits the filtered
  // list. The word index narrows the rows, and instr then looks for the words in the same folded
  // text.
  const wanted = new Conditions()
    .add('u.ended_at IS NULL')
    .add('u.type = ?', query.user_type)
    .add(
      query.state === 'disabled' ? 'u.disabled_at IS NOT NULL' : 'u.disabled_at IS NULL',
      Boolean(query.state)
    )
    .add('u.rowid IN (SELECT value FROM json_each(?))', rowsWithWords(db, 'users', query.search))
    .addWords(query.search, `instr(${userText.textOf('u')}, ?) > 0`);
  // The sort expression is taken from the fixed table above, as a column cannot be bound as a
  // value. u.id breaks ties, without which people with equal values could show up on two pages or
  // on none. Page 3 with 25 to a page skips 50 rows.
  const rows = db.all<UserRow>(
    `SELECT u.id, username, email, first_name, last_name, type, disabled_at, created_at, last_active_at FROM users u
     WHERE ${wanted.sql} ORDER BY ${orders[order]} ${isDescending ? 'DESC' : ''}, u.id LIMIT :limit OFFSET :skipped`,
    { ...wanted.values, limit, skipped: (page - 1) * limit }
  );
  return {
    items: rows.map((row) => {
      // The queries below run once for each person on the page, not for all who match.
      const at = { id: row.id };
      const companies = db.all<{ name: string }>(
        `SELECT name FROM members JOIN companies ON companies.id = company_id WHERE user_id = :id ORDER BY members.created_at`,
        at
      );
      const device = db.one<DeviceRow>(
        'SELECT * FROM devices WHERE user_id = :id ORDER BY seen_at DESC LIMIT 1',
        at
      );
      // An aggregate without GROUP BY gives one row even when nothing matches, so the result is
      // there to be unpacked.
      const { devices } = db.one<{ devices: number }>(
        'SELECT count(DISTINCT device_id) AS devices FROM devices WHERE user_id = :id',
        at
      )!;
      // count() passes over NULL: reminders are the notifications that name a company, while
      // nudges are counted with or without one. Of three notifications, two with a company and one
      // a nudge without, this gives 2 and 1.
      const { reminders, nudges } = db.one<{ reminders: number; nudges: number }>(
        `SELECT count(company_id) AS reminders, count(iif(notification_type = 'inactivity_nudge', 1, NULL)) AS nudges
         FROM notifications WHERE user_id = :id`,
        at
      )!;
      // Empty texts go out as null, unlike on the page of one person. The last activity in a
      // company leaves out active days that were kept without a company, and max() gives NULL when
      // there are none.
      return {
        id: row.id,
        username: row.username,
        email: row.email || null,
        first_name: row.first_name || null,
        last_name: row.last_name || null,
        user_type: row.type,
        disabled: row.disabled_at !== null,
        access_count: companies.length,
        device_count: devices,
        company_reminder_count: reminders,
        inactivity_nudge_count: nudges,
        companies_names: companies.map(({ name }) => name).join('|'),
        created_at: row.created_at,
        last_seen_at: row.last_active_at,
        last_company_activity_at:
          db.one<{ at: string | null }>(
            "SELECT max(last_at) AS at FROM active_days WHERE user_id = :id AND company_id <> ''",
            at
          )?.at ?? null,
        last_device_model:
          (device && (JSON.parse(device.facts) as { device_model?: string }).device_model) ?? null,
        last_device_platform: device?.platform ?? null,
        last_device_seen_at: device?.seen_at ?? null
      };
    }),
    total: db.one<{ total: number }>(
      `SELECT count(*) AS total FROM users u WHERE ${wanted.sql}`,
      wanted.values
    )!.total
  };
});

type Account = Pick<UserRow, 'username' | 'email' | 'first_name' | 'last_name'>;

/** The name that somebody has already may come from elsewhere, and stays. */
function readAccount(given: Account, formerName?: string): Account {
  // Trimming comes before the checks, so what is checked is what gets stored.
  const username = given.username.trim();
  const email = given.email.trim();
  const refuse = (field: string, code: string, text: string) => {
    throw new Refusal(400, code, text, { details: { field } });
  };
  // On creation there is no former name, so the new one must always pass. On a change an unaltered
  // name is let through even if it breaks today's rule.
  if (username !== formerName && !isUsername(username))
    refuse('username', 'USERNAME_INVALID', 'This is no user name');
  // An empty address is allowed; only one that was given has to look like an address.
  if (email && !isEmail(email)) refuse('email', 'EMAIL_INVALID', 'This is no address');
  return { username, email, first_name: given.first_name.trim(), last_name: given.last_name.trim() };
}

// What can be refused cheaply is refused before the hash is worked out, and nothing is written
// until the hash is ready.
handleSlowly(createAdminUser, async ({ db, body, now, change }) => {
  const { password, user_type: type } = body;
  const account = readAccount(body);
  refuseWeakPassword(password);
  const passwordHash = await hashPassword(password);
  return change(() => {
    const { id } = createAccount(db, { ...account, passwordHash }, now);
    // createAccount is not told the type, so an administrator is raised to it within the same
    // change.
    if (type === 'admin') db.update('users', id, { type });
    return { id };
  });
});

// ---- One person

function findUser(db: Database, id: string) {
  // Ended accounts keep their row, so without the second condition they could still be opened and
  // edited here.
  const row = db.one<UserRow>('SELECT * FROM users WHERE id = :id AND ended_at IS NULL', { id });
  if (!row) throw notFound('This person');
  return row;
}

/**
 * One row of accessSql. A null in given marks a membership of his own; anything else marks a
 * client reached through an accountant firm.
 */
type AccessRow = {
  company_id: string;
  company_name: string;
  company_type: string;
  region: 'rs' | 'eu';
  phone: string;
  permissions: string;
  role_permissions: string | null;
  role_id: string | null;
  role_key: string | null;
  role_name: string | null;
  /** What a client lets his accountant firm do. */
  given: string | null;
};

/** A stranger's page has sent these words: only the known fields are shown, and only text. */
function showAttribution(known: Record<string, unknown>): RegistrationAttribution {
  // Keeps a value only if its key is among touchFields and it is a text that is not empty;
  // numbers, objects and unknown keys fall away.
  const pick = (from: Record<string, unknown>) =>
    Object.fromEntries(
      touchFields.flatMap((key) => {
        const value = from[key];
        return typeof value === 'string' && value ? [[key, value] as const] : [];
      })
    );
  // last_touch is a record within the record and gets the same sieve. typeof null is also
  // 'object', hence the second test, and spreading false adds nothing.
  const last = known['last_touch'];
  return {
    ...pick(known),
    ...(typeof last === 'object' && last !== null && { last_touch: pick(last as Record<string, unknown>) })
  };
}

/**
 * The first half finds the companies he belongs to, the second the present clients of those of
 * them that act as accountant firms. UNION ALL matches columns by place, so both halves must keep
 * the same order. In the second half the role is left NULL, the firm's name stands as role_name,
 * and the empty phone keeps a client's number off the person's list of phones.
 */
const accessSql = `
  SELECT c.id AS company_id, c.name AS company_name, c.type AS company_type, region, phone, members.permissions,
    roles.permissions AS role_permissions, role_id, roles.key AS role_key, roles.name AS role_name, NULL AS given
  FROM members JOIN companies c ON c.id = members.company_id LEFT JOIN roles ON roles.id = role_id
  WHERE members.user_id = :id
  UNION ALL
  SELECT c.id, c.name, c.type, c.region, '', members.permissions, roles.permissions, NULL, NULL, firms.name,
    a.permissions
  FROM members JOIN companies firms ON firms.id = members.company_id LEFT JOIN roles ON roles.id = role_id
  JOIN accountant_clients a ON accountant_id = firms.id AND a.ended_at IS NULL JOIN companies c ON c.id = client_id
  WHERE members.user_id = :id`;

handle(getAdminUser, ({ db, params }): AdminUserDetail => {
  const row = findUser(db, params.userId);
  const at = { id: row.id };
  const access = db.all<AccessRow>(accessSql, at).flatMap(({ role_permissions: more, given, ...one }) => {
    // What he holds is his own permissions together with those of his role, and a member without a
    // role adds an empty list.
    const held = [one.permissions, more ?? '[]'].flatMap((text) => JSON.parse(text) as PermissionKey[]);
    const isInherited = given !== null;
    // At a client, his rights in the firm are weighed against what the client gave it. A client
    // where nothing remains is left out, but a company of his own stays in the list even with no
    // permissions.
    const permissions = isInherited ? rightsAtClient(held, JSON.parse(given) as PermissionKey[]) : held;
    return isInherited && permissions.length === 0
      ? []
      : [{ ...one, isInherited, permissions: [...new Set(permissions)] }];
  });
  const providers = db.all<{ provider: 'google' | 'microsoft' | 'apple' }>(
    'SELECT DISTINCT provider FROM provider_identities WHERE user_id = :id',
    at
  );
  const hasPassword = db.one('SELECT 1 FROM users WHERE id = :id AND password_hash IS NOT NULL', at);
  const hasSecond = db.one(
    'SELECT 1 FROM two_factor_methods WHERE user_id = :id AND enabled_at IS NOT NULL',
    at
  );
  // Sign-in methods are worked out from what is stored: a password hash, linked providers, and a
  // second factor that has been enabled. One that was begun but not enabled does not show.
  return {
    id: row.id,
    username: row.username,
    email: row.email,
    first_name: row.first_name,
    last_name: row.last_name,
    user_type: row.type,
    disabled: row.disabled_at !== null,
    created_at: row.created_at,
    last_seen_at: row.last_active_at,
    auth_methods: [
      ...(hasPassword ? (['password'] as const) : []),
      ...providers.map(({ provider }) => provider),
      ...(hasSecond ? (['two_factor'] as const) : [])
    ],
    registration_attribution: row.attribution ? showAttribution(readAttribution(row.attribution)) : null,
    access: access.map((one) => ({
      company_id: one.company_id,
      company_name: one.company_name,
      company_type: one.company_type,
      is_knjigovodja: one.isInherited,
      permissions: one.permissions,
      role_id: one.role_id ?? '',
      role_key: one.role_key ?? '',
      role_name: one.role_name ?? '',
      is_inherited: one.isInherited,
      region: one.region
    })),
    phones: access
      .filter(({ phone }) => phone)
      .map((one) => ({ number: one.phone, company_id: one.company_id, company_name: one.company_name }))
  };
});

handle(updateAdminUser, ({ db, user, params, body, now }) => {
  const row = findUser(db, params.userId);
  // What the body leaves out keeps its present value, so a change of name alone neither enables
  // nor disables anybody.
  const { user_type: type = row.type, disabled = row.disabled_at !== null } = body;
  // An operator may edit his own name and address, but must stay an enabled admin, or he could
  // lock himself out.
  if (row.id === user.id && (disabled || type !== 'admin'))
    throw new Refusal(409, 'OWN_ACCOUNT', 'Nobody takes away his own access to the console');
  // The body is laid over the row, and readAccount picks its four fields from the result.
  const account = readAccount({ ...row, ...body }, row.username);
  const { username } = account;
  // His own row is left out of the search, or saving without a new name would be refused as taken.
  if (db.one('SELECT 1 FROM users WHERE username = :username AND id <> :id', { username, id: row.id }))
    throw new Refusal(409, 'USERNAME_TAKEN', 'This user name is taken', { details: { field: 'username' } });
  // An account that is disabled already keeps the time when that first happened; enabling it
  // clears the time.
  db.update('users', row.id, {
    ...account,
    type,
    disabled_at: disabled ? (row.disabled_at ?? now) : null
  });
  // Their links lie in a mailbox that may be a stranger's.
  if (account.email !== row.email) withdrawInvitations(db, { userId: row.id }, now);
  // Sessions opened earlier would otherwise outlive the loss of access. A user who was never an
  // admin and stays enabled is not signed out.
  if (disabled || (row.type === 'admin' && type !== 'admin')) {
    signOutEverywhere(db, row.id, now);
    endSupport(db, row.id, { endedBy: user.id, now });
  }
});

// The person is looked up and the password checked before the hash, so a wrong id or a weak
// password costs little.
handleSlowly(resetUserPassword, async (call) => {
  const { db, params, body, now } = call;
  const row = findUser(db, params.userId);
  refuseWeakPassword(body.password);
  const passwordHash = await hashPassword(body.password);
  return call.change(() => {
    db.update('users', row.id, { password_hash: passwordHash });
    // Whoever was signed in with the old password has to sign in again with the new one.
    signOutEverywhere(db, row.id, now);
    keepSecurityEvent(call, 'password_reset', { userId: row.id });
  });
});

handle(deleteAdminUser, (call) => {
  const { db, user, params, now } = call;
  const row = findUser(db, params.userId);
  if (row.id === user.id) throw new Refusal(409, 'OWN_ACCOUNT', 'Nobody deletes himself');
  // The companies are read before anything is removed, as the loop takes away the very memberships
  // this query goes by.
  const companies = db.all<{ company_id: string; name: string }>(
    `SELECT company_id, name FROM members JOIN companies ON companies.id = company_id WHERE user_id = :id`,
    { id: row.id }
  );
  for (const { company_id: companyId, name } of companies) {
    // removeMember does not name the company, so its refusal is turned into one that tells the
    // operator where another administrator is needed first. Errors of other kinds pass on as they
    // are.
    try {
      removeMember(db, { companyId, userId: row.id }, now);
      keepSecurityEvent(call, 'member_removed', { userId: user.id, companyId, subject: personName(row) });
    } catch (error) {
      if (!(error instanceof Refusal) || error.code !== 'LAST_ADMINISTRATOR') throw error;
      throw new Refusal(409, 'LAST_ADMINISTRATOR', `${name} would be left without an administrator`);
    }
  }
  // The account ends last, when no membership hangs on it any more.
  endAccount(db, row.id, { endedBy: user.id, now });
});

// ---- How the service has met him

handle(getUserEngagement, ({ db, params }) => {
  const { id, username } = findUser(db, params.userId);
  // The LEFT JOIN keeps notices that belong to no company; their company_name goes out as an empty
  // text.
  const notices = db.all<{
    id: string;
    category: EngagementReminder['category'];
    occurred_at: string;
    read_at: string | null;
    company_name: string | null;
  }>(
    `SELECT n.id, category, occurred_at, read_at, name AS company_name FROM notifications n
     LEFT JOIN companies ON companies.id = company_id WHERE user_id = :id ORDER BY occurred_at DESC LIMIT 100`,
    { id }
  );
  // Attempts are sought by the account and by the name that was typed, since one may be kept
  // without a user_id. An attempt found both ways is the same row twice, and UNION makes it one.
  // Each half needs its own subquery to have its own order and limit, and 50 from each are enough
  // to hold the 50 newest overall.
  const signIns = db.all<{
    id: string;
    at: string;
    failure_reason: string | null;
    ip: string;
    user_agent: string;
  }>(
    `SELECT * FROM (SELECT id, at, failure_reason, ip, user_agent FROM login_history WHERE user_id = :id
       ORDER BY at DESC LIMIT 50)
     UNION
     SELECT * FROM (SELECT id, at, failure_reason, ip, user_agent FROM login_history WHERE login = :username
       ORDER BY at DESC LIMIT 50)
     ORDER BY at DESC LIMIT 50`,
    { id, username }
  );
  // Sign-ins are left out because login_history has them already. Events with the same time and
  // action are shown once: one act noted for three companies at one moment becomes a single line.
  // With min(id), SQLite takes ip and user_agent from that same row.
  const changes = db.all<{ id: string; at: string; action: SecurityAction; ip: string; user_agent: string }>(
    `SELECT min(id) AS id, at, action, ip, user_agent FROM security_events
     WHERE user_id = :id AND action NOT IN ('signed_in', 'sign_in_refused')
     GROUP BY at, action ORDER BY at DESC, action DESC LIMIT 50`,
    { id }
  );
  // The two lists are merged newest first, up to 100 entries together. toSorted is stable, so at
  // equal times a sign-in stands before a change.
  return {
    reminders: notices.map((notice) => ({
      id: notice.id,
      category: notice.category,
      channel: 'in_app',
      status: 'sent',
      last_error: '',
      push_accepted: false,
      is_read: notice.read_at !== null,
      company_name: notice.company_name ?? '',
      sent_at: notice.occurred_at
    })),
    activity: [
      ...signIns.map(({ failure_reason: failure, ip, ...one }) => ({
        ...one,
        action: failure ? ('sign_in_refused' as const) : ('signed_in' as const),
        is_failure: failure !== null,
        ip_address: ip
      })),
      ...changes.map(({ ip, ...one }) => ({ ...one, is_failure: false, ip_address: ip }))
    ].toSorted((one, other) => other.at.localeCompare(one.at))
  };
});
