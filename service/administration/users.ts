/*
 * Answers the console's requests about people, their accounts, their companies and their devices.
 * Handlers that name a person in their path begin with findUser, which refuses an unknown id, and
 * work on the row it gives. Creating and updating share readAccount for the checks; where a
 * password is hashed, the writes wait for the hash and then run together in change. Each paged
 * list builds its conditions once, for the page and its total alike. The device figures are
 * counted from a generator that reads the table in batches.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  createAdminUser,
  deleteAdminUser,
  deviceGroups,
  getAdminUser,
  getDeviceAnalytics,
  getUserEngagement,
  listAdminUsers,
  listCompanyVisits,
  listUserDevices,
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
import { createAccount, refuseWeakPassword } from '../account/accounts.ts';
import { signOutEverywhere } from '../account/password-links.ts';
import { hashPassword } from '../account/passwords.ts';
import { keepSecurityEvent } from '../account/security-events.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { handle, handleSlowly } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { rowsWithWords } from '../core/word-index.ts';
import { readAttribution } from '../operations/attribution.ts';
import { removeMember } from '../people/members.ts';
import { showDevice, type DeviceRow } from './people.ts';
import { userText } from './tables.ts';

// ---- The list

const orders = {
  name: 'last_name COLLATE NOCASE',
  user_type: 'type',
  access_count: '(SELECT count(*) FROM members WHERE user_id = u.id)',
  device_count: '(SELECT count(DISTINCT device_id) FROM devices WHERE user_id = u.id)',
  company_reminder_count:
    '(SELECT count(*) FROM notifications WHERE user_id = u.id AND company_id IS NOT NULL)',
  last_seen_at: 'last_active_at',
  created_at: 'created_at'
} as const;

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
  // Page and total both take this object, so they cannot disagree about who matches. A search
  // narrows twice: the word index picks rows by rowid, then instr looks for the words in the
  // folded text.
  const wanted = new Conditions()
    .add('u.type = ?', query.user_type)
    .add(
      query.state === 'disabled' ? 'u.disabled_at IS NOT NULL' : 'u.disabled_at IS NULL',
      Boolean(query.state)
    )
    .add('u.rowid IN (SELECT value FROM json_each(?))', rowsWithWords(db, 'users', query.search))
    .addWords(query.search, `instr(${userText.textOf('u')}, ?) > 0`);
  // The order is pasted in as SQL, which holds only because it is looked up in orders and is not
  // the query's own text. The id settles ties, so that people with equal values keep their places
  // from page to page. Page 3 of 25 skips 50 rows.
  const rows = db.all<UserRow>(
    `SELECT u.id, username, email, first_name, last_name, type, disabled_at, created_at, last_active_at FROM users u
     WHERE ${wanted.sql} ORDER BY ${orders[order]} ${isDescending ? 'DESC' : ''}, u.id LIMIT :limit OFFSET :skipped`,
    { ...wanted.values, limit, skipped: (page - 1) * limit }
  );
  return {
    items: rows.map((row) => {
      const at = { id: row.id };
      const companies = db.all<{ name: string }>(
        `SELECT name FROM members JOIN companies ON companies.id = company_id WHERE user_id = :id ORDER BY members.created_at`,
        at
      );
      const device = db.one<DeviceRow>(
        'SELECT * FROM devices WHERE user_id = :id ORDER BY seen_at DESC LIMIT 1',
        at
      );
      const count = (sql: string) =>
        db.one<{ count: number }>(`SELECT count(*) AS count FROM ${sql}`, at)!.count;
      return {
        id: row.id,
        username: row.username,
        email: row.email || null,
        first_name: row.first_name || null,
        last_name: row.last_name || null,
        user_type: row.type,
        disabled: row.disabled_at !== null,
        access_count: companies.length,
        device_count: count('(SELECT DISTINCT device_id FROM devices WHERE user_id = :id)'),
        company_reminder_count: count('notifications WHERE user_id = :id AND company_id IS NOT NULL'),
        // Nothing here writes to people who stay away.
        inactivity_nudge_count: 0,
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
  const username = given.username.trim();
  const email = given.email.trim();
  const refuse = (field: string, code: string, text: string) => {
    throw new Refusal(400, code, text, { details: { field } });
  };
  // On creation there is no former name, so the check is never skipped; on a change it is skipped
  // only for the name he has.
  if (username !== formerName && !isUsername(username))
    refuse('username', 'USERNAME_INVALID', 'This is no user name');
  if (email && !isEmail(email)) refuse('email', 'EMAIL_INVALID', 'This is no address');
  return { username, email, first_name: given.first_name.trim(), last_name: given.last_name.trim() };
}

// Checks come first, then the slow hash, then the writes. Nothing is awaited inside change, so no
// other work of this process comes between the new account and its type.
handleSlowly(createAdminUser, async ({ db, body, now, change }) => {
  const { password, user_type: type } = body;
  const account = readAccount(body);
  refuseWeakPassword(password);
  const passwordHash = await hashPassword(password);
  return change(() => {
    const { id } = createAccount(db, { ...account, passwordHash }, now);
    if (type === 'admin') db.update('users', id, { type });
    return { id };
  });
});

// ---- One person

function findUser(db: Database, id: string) {
  const row = db.one<UserRow>('SELECT * FROM users WHERE id = :id', { id });
  if (!row) throw notFound('This person');
  return row;
}

/**
 * One way in which a person reaches a company. Both permissions fields are JSON text; the role's
 * are null for a membership without a role.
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
  is_inherited: number;
};

/** A stranger's page has sent these words: only the known fields are shown, and only text. */
function showAttribution(known: Record<string, unknown>): RegistrationAttribution {
  const pick = (from: Record<string, unknown>) =>
    Object.fromEntries(
      touchFields.flatMap((key) => {
        const value = from[key];
        return typeof value === 'string' && value ? [[key, value] as const] : [];
      })
    );
  // The last touch is an object within the object and goes through the same sieve. typeof calls
  // null an object too, hence the second test.
  const last = known['last_touch'];
  return {
    ...pick(known),
    ...(typeof last === 'object' && last !== null && { last_touch: pick(last as Record<string, unknown>) })
  };
}

/**
 * First the person's own memberships, then the open clients of the companies he is a member of.
 * The second half must keep the column order of the first, which gives the names. It leaves the
 * phone empty and puts the firm's name in place of the role's. UNION ALL drops nothing: a company
 * reached both ways is listed twice.
 */
const accessSql = `
  SELECT c.id AS company_id, c.name AS company_name, c.type AS company_type, region, phone, members.permissions,
    roles.permissions AS role_permissions, role_id, roles.key AS role_key, roles.name AS role_name, 0 AS is_inherited
  FROM members JOIN companies c ON c.id = members.company_id LEFT JOIN roles ON roles.id = role_id
  WHERE members.user_id = :id
  UNION ALL
  SELECT c.id, c.name, c.type, c.region, '', a.permissions, NULL, NULL, NULL, firms.name, 1
  FROM members JOIN companies firms ON firms.id = members.company_id
  JOIN accountant_clients a ON accountant_id = firms.id AND a.ended_at IS NULL JOIN companies c ON c.id = client_id
  WHERE members.user_id = :id`;

handle(getAdminUser, ({ db, params }): AdminUserDetail => {
  const row = findUser(db, params.userId);
  const at = { id: row.id };
  const access = db.all<AccessRow>(accessSql, at);
  const providers = db.all<{ provider: 'google' | 'microsoft' | 'apple' }>(
    'SELECT DISTINCT provider FROM provider_identities WHERE user_id = :id',
    at
  );
  const hasPassword = db.one('SELECT 1 FROM users WHERE id = :id AND password_hash IS NOT NULL', at);
  const hasSecond = db.one(
    'SELECT 1 FROM two_factor_methods WHERE user_id = :id AND enabled_at IS NOT NULL',
    at
  );
  // Permissions are the union of the membership's own and its role's: ["a"] with ["a", "b"] gives
  // a and b once each. Inherited rows have no phone and so drop out of phones.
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
      is_knjigovodja: Boolean(one.is_inherited),
      permissions: [
        ...new Set(
          [one.permissions, one.role_permissions ?? '[]'].flatMap(
            (text) => JSON.parse(text) as PermissionKey[]
          )
        )
      ],
      role_id: one.role_id ?? '',
      role_key: one.role_key ?? '',
      role_name: one.role_name ?? '',
      is_inherited: Boolean(one.is_inherited),
      region: one.region
    })),
    phones: access
      .filter(({ phone }) => phone)
      .map((one) => ({ number: one.phone, company_id: one.company_id, company_name: one.company_name }))
  };
});

handle(updateAdminUser, ({ db, user, params, body, now }) => {
  const row = findUser(db, params.userId);
  const isLess = body.disabled || body.user_type !== 'admin';
  if (row.id === user.id && isLess)
    throw new Refusal(409, 'OWN_ACCOUNT', 'Nobody takes away his own access to the console');
  // The present name is handed over so that one which does not meet the rule cannot block a change
  // of something else.
  const account = readAccount(body, row.username);
  const { username } = account;
  // The person's own row is left out, otherwise saving without a new name would be refused as
  // taken.
  if (db.one('SELECT 1 FROM users WHERE username = :username AND id <> :id', { username, id: row.id }))
    throw new Refusal(409, 'USERNAME_TAKEN', 'This user name is taken', { details: { field: 'username' } });
  // Someone disabled already keeps the time at which it first happened, however often he is saved;
  // enabling clears it, and a later disabling starts anew.
  db.update('users', row.id, {
    ...account,
    type: body.user_type,
    disabled_at: body.disabled ? (row.disabled_at ?? now) : null
  });
  // Whoever is disabled or stops being an administrator is signed out, so that no session goes on
  // with the old rights. Becoming an administrator signs nobody out.
  if (body.disabled || (row.type === 'admin' && body.user_type !== 'admin'))
    signOutEverywhere(db, row.id, now);
});

handleSlowly(resetUserPassword, async (call) => {
  const { db, params, body, now } = call;
  const row = findUser(db, params.userId);
  refuseWeakPassword(body.password);
  const passwordHash = await hashPassword(body.password);
  return call.change(() => {
    db.update('users', row.id, { password_hash: passwordHash });
    signOutEverywhere(db, row.id, now);
    // Kept under the person whose password it is, not under the administrator who set it.
    keepSecurityEvent(call, 'password_changed', { userId: row.id });
  });
});

// The memberships go one by one before the account, so that removeMember can refuse for each
// company. One refusal ends the deletion before the users row is reached.
handle(deleteAdminUser, (call) => {
  const { db, user, params, now } = call;
  const row = findUser(db, params.userId);
  if (row.id === user.id) throw new Refusal(409, 'OWN_ACCOUNT', 'Nobody deletes himself');
  const companies = db.all<{ company_id: string; name: string }>(
    `SELECT company_id, name FROM members JOIN companies ON companies.id = company_id WHERE user_id = :id`,
    { id: row.id }
  );
  for (const { company_id: companyId, name } of companies) {
    try {
      removeMember(db, { companyId, userId: row.id }, now);
      // Here the event belongs to the administrator who acts; the removed person is its subject,
      // by name.
      keepSecurityEvent(call, 'member_removed', { userId: user.id, companyId, subject: row.username });
    } catch (error) {
      // Only this refusal is put in other words: with several companies the administrator must
      // learn which one stands in the way, as in "Sava would be left without an administrator".
      if (!(error instanceof Refusal) || error.code !== 'LAST_ADMINISTRATOR') throw error;
      throw new Refusal(409, 'LAST_ADMINISTRATOR', `${name} would be left without an administrator`);
    }
  }
  db.run('DELETE FROM users WHERE id = :id', { id: row.id });
});

// ---- How the service has met him

handle(getUserEngagement, ({ db, params }) => {
  const { id, username } = findUser(db, params.userId);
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
  // Also finds attempts under the user name that are not tied to the person's id. The match is
  // with the present name, so after a renaming such attempts under the old one are no longer
  // found.
  const signIns = db.all<{
    id: string;
    at: string;
    failure_reason: string | null;
    ip: string;
    user_agent: string;
  }>(
    `SELECT id, at, failure_reason, ip, user_agent FROM login_history WHERE user_id = :id OR login = :username
     ORDER BY at DESC LIMIT 50`,
    { id, username }
  );
  // Several events of one kind at one moment count as one. SQLite then takes ip and user_agent
  // from the row with the lowest id, because min(id) is the only aggregate.
  const changes = db.all<{ id: string; at: string; action: SecurityAction; ip: string; user_agent: string }>(
    `SELECT min(id) AS id, at, action, ip, user_agent FROM security_events WHERE user_id = :id
     GROUP BY at, action ORDER BY at DESC LIMIT 50`,
    { id }
  );
  // Up to 50 sign-ins and 50 changes become one series, newest first. Times are compared as text,
  // so both tables must write them in the same form.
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

// ---- Devices

/** Of the whole service only those count who were here last: all the others would keep everybody waiting. */
const isMeant = (column: string, { user_id: userId, page = 1, per_page: limit = 25 }: Listed) =>
  new Conditions()
    .add(`${column} = ?`, userId)
    .add(
      `${column} IN (SELECT id FROM users WHERE type = 'user' ORDER BY last_active_at DESC LIMIT ?)`,
      userId ? undefined : page * limit
    );
/**
 * What both lists below take. With a user_id only that person counts, of whatever type. Without it
 * isMeant takes the page * limit users active last: page 1 of 25 looks at 25 people, page 3 at 75,
 * so the total may grow with the page.
 */
type Listed = { user_id?: string; page?: number; per_page?: number };

/** One row a device, however many companies are used from it: the last time counts. */
const latestDevices = `
  SELECT d.* FROM devices d WHERE NOT EXISTS (
    SELECT 1 FROM devices later WHERE later.user_id = d.user_id AND later.device_id = d.device_id
      AND (later.seen_at, later.company_id) > (d.seen_at, d.company_id)
  )`;

handle(listUserDevices, ({ db, query }) => {
  const { page = 1, per_page: limit = 25 } = query;
  const wanted = isMeant('d.user_id', query);
  // Page and total share this text. Where two rows of a device have the same time, latestDevices
  // keeps the one with the higher company_id, so that a tie does not show the device twice.
  const from = `FROM (${latestDevices}) d JOIN users u ON u.id = d.user_id WHERE ${wanted.sql}`;
  const rows = db.all<DeviceRow & { first_name: string; last_name: string }>(
    `SELECT d.*, u.first_name, u.last_name ${from} ORDER BY d.seen_at DESC LIMIT :limit OFFSET :skipped`,
    { ...wanted.values, limit, skipped: (page - 1) * limit }
  );
  return {
    items: rows.map((row) => ({
      ...showDevice(row, false),
      user_id: row.user_id,
      first_name: row.first_name,
      last_name: row.last_name
    })),
    total: db.one<{ total: number }>(`SELECT count(*) AS total ${from}`, wanted.values)!.total
  };
});

handle(listCompanyVisits, ({ db, query }) => {
  const { page = 1, per_page: limit = 25 } = query;
  const wanted = isMeant('a.user_id', query).add("a.company_id <> ''");
  // Grouping makes one row of each person and company, so count(*) gives the number of their
  // active_days rows and max(last_at) the latest visit. The join leaves out companies that have
  // ended.
  const from = `FROM active_days a JOIN users u ON u.id = a.user_id JOIN companies c ON c.id = a.company_id AND c.ended_at IS NULL
    WHERE ${wanted.sql} GROUP BY a.user_id, a.company_id`;
  type Visit = {
    user_id: string;
    first_name: string;
    last_name: string;
    company_id: string;
    company_name: string;
    company_pib: string;
    last_activity_at: string;
    active_days: number;
  };
  // Neither id names the pair alone, so both are joined; two UUIDs without hyphens make exactly 64
  // characters and lose nothing by the cut. The total counts the groups from outside, as count(*)
  // beside GROUP BY would count within each.
  return {
    items: db
      .all<Visit>(
        `SELECT a.user_id, u.first_name, u.last_name, a.company_id, c.name AS company_name, c.pib AS company_pib,
           max(last_at) AS last_activity_at, count(*) AS active_days ${from}
         ORDER BY last_activity_at DESC LIMIT :limit OFFSET :skipped`,
        { ...wanted.values, limit, skipped: (page - 1) * limit }
      )
      .map((visit) => ({
        id: `${visit.user_id}${visit.company_id}`.replaceAll('-', '').slice(0, 64),
        ...visit
      })),
    total: db.one<{ total: number }>(`SELECT count(*) AS total FROM (SELECT 1 ${from})`, wanted.values)!.total
  };
});

/**
 * A platform with none of these words in it, an empty one too, counts as a desktop.
 */
const isMobile = (platform: string) => /android|ios|iphone|ipad/i.test(platform);

/** All devices, each as it was seen last. There may be hundreds of thousands, so others get their answers in between. */
async function* eachDevice(db: Database) {
  // last is where the reading stands, device the best row so far of the device being read. Both
  // outlive a batch, because one device's rows may be split between two.
  let last: DeviceRow | undefined;
  let device: DeviceRow | undefined;
  for (;;) {
    // Goes on behind the last key and not by OFFSET, so rows added or deleted between two batches
    // do not shift the place.
    const rows: DeviceRow[] = db.all(
      `SELECT * FROM devices WHERE (user_id, device_id, company_id) > (:userId, :deviceId, :companyId)
       ORDER BY user_id, device_id, company_id LIMIT 1000`,
      {
        userId: last?.user_id ?? '',
        deviceId: last?.device_id ?? '',
        companyId: last?.company_id ?? ''
      }
    );
    if (rows.length === 0) break;
    for (const row of rows) {
      // The ORDER BY puts the rows of one device side by side, so a change of user or device means
      // that the one before is complete. With A at 10:00, A at 12:00 and B at 09:00, reaching B
      // yields A with 12:00.
      const isSame = device?.user_id === row.user_id && device.device_id === row.device_id;
      if (device && !isSame) yield device;
      if (!isSame || row.seen_at > device!.seen_at) device = row;
    }
    last = rows.at(-1);
    // db.all holds the event loop while it reads; here other requests get their turn.
    await nextTurn();
  }
  // No further row pushes the last device out, so it is yielded here; an empty table yields
  // nothing.
  if (device) yield device;
}

/**
 * Values beyond these are dropped, not summed up, so a group's buckets may add up to less than
 * total_devices.
 */
const mostBuckets = 12;

handleSlowly(getDeviceAnalytics, async ({ db, now }) => {
  // The limits are compared with seen_at as text, which needs both in the form that toISOString
  // writes.
  const since = (days: number) => new Date(Date.parse(now) - days * dayLength).toISOString();
  const [week, month] = [since(7), since(30)];
  const people = new Set<string>();
  const counts = {
    total_devices: 0,
    desktop_count: 0,
    mobile_count: 0,
    active_last_7d: 0,
    active_last_30d: 0
  };
  const groups = deviceGroups.map((key) => ({ key, counts: new Map<string, number>() }));
  for await (const row of eachDevice(db)) {
    people.add(row.user_id);
    counts.total_devices += 1;
    counts[isMobile(row.platform) ? 'mobile_count' : 'desktop_count'] += 1;
    if (row.seen_at >= week) counts.active_last_7d += 1;
    if (row.seen_at >= month) counts.active_last_30d += 1;
    // The row's own columns are spread last and win over facts of the same name.
    const facts: Record<string, unknown> = { ...(JSON.parse(row.facts) as object), ...row };
    for (const group of groups) {
      // A device without a value for this group is left out of it, not counted under an empty
      // name.
      const value = String(facts[group.key] ?? '');
      if (value) group.counts.set(value, (group.counts.get(value) ?? 0) + 1);
    }
  }
  return {
    total_users: people.size,
    ...counts,
    groups: groups.map((group) => ({
      key: group.key,
      buckets: [...group.counts]
        .map(([key, count]) => ({ key, count }))
        .toSorted((one, other) => other.count - one.count)
        .slice(0, mostBuckets)
    }))
  };
});
