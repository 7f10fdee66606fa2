/*
 * Shows from which devices and in which companies people use the service. The devices table has a
 * row for each person, device and company, so a device used in three companies has three rows that
 * must become one. The company's list does this in memory, the list across users in SQL, and the
 * analytics while streaming through the whole table. Visits come from active_days instead, grouped
 * by person and company.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { listCompanyDevices, type AdminDeviceRecord } from '#contract/admin-companies.ts';
import {
  deviceGroups,
  getDeviceAnalytics,
  listCompanyVisits,
  listUserDevices
} from '#contract/admin-users.ts';
import { normalizePlatform } from '#domain/app-version.ts';
import { Conditions } from '../../core/conditions.ts';
import type { Database } from '../../core/database.ts';
import { dayLength } from '../../core/days.ts';
import { handle, handleSlowly } from '../../core/handle.ts';
import { lastVisit } from '../operations/presence.ts';
import { findAdminCompany } from './companies.ts';
import { listEntries } from './people.ts';

export type DeviceRow = {
  user_id: string;
  /**
   * Identifies a device only together with user_id; the code here compares both.
   */
  device_id: string;
  company_id: string;
  platform: string;
  /**
   * Empty when not known, and then left out of the answer.
   */
  app_version: string;
  /**
   * JSON text of an object with further details. In showDevice its keys win over platform and
   * app_version, but not over seen_at and is_last_here.
   */
  facts: string;
  /**
   * An ISO time, so comparing it as text compares the moments.
   */
  seen_at: string;
};

const showDevice = (row: DeviceRow, isLastHere: boolean): AdminDeviceRecord => ({
  id: `${row.user_id}-${row.device_id}`.slice(0, 64),
  platform: row.platform,
  ...(row.app_version && { app_version: row.app_version }),
  ...(JSON.parse(row.facts) as Partial<AdminDeviceRecord>),
  seen_at: row.seen_at,
  is_last_here: isLastHere
});

// Everybody on the company's list gets an entry, even without a device. Their devices count
// wherever they were used, not just in this company.
handle(listCompanyDevices, ({ db, params }) => {
  const { id } = findAdminCompany(db, params.companyId);
  const people = listEntries(db, id).map((entry) => entry.user_id);
  // The order matters: the code below takes the first match as the latest. The ids travel as one
  // JSON value, so their number does not change the statement.
  const rows = db.all<DeviceRow>(
    `SELECT * FROM devices WHERE user_id IN (SELECT value FROM json_each(:people)) ORDER BY seen_at DESC`,
    { people: JSON.stringify(people) }
  );
  return {
    items: people.map((userId) => {
      const own = rows.filter((row) => row.user_id === userId);
      // The device last used in this very company, which need not be the one last used anywhere.
      // Reversing the rows before they enter the Map makes the newest row of each device the one
      // that stays.
      const here = own.find((row) => row.company_id === id);
      // A device used in several companies is one.
      const devices = [...new Map(own.toReversed().map((row) => [row.device_id, row])).values()].toReversed();
      const visit = lastVisit(db, id, userId);
      return {
        user_id: userId,
        devices: devices.map((row) => showDevice(row, row.device_id === here?.device_id)),
        ...(visit && { company_last_access_at: visit })
      };
    })
  };
});

/** Of the whole service only those count who were here last: all the others would keep everybody waiting. */
const isMeant = (column: string, { user_id: userId, page = 1, per_page: limit = 25 }: Listed) =>
  new Conditions()
    .add(`${column} = ?`, userId)
    .add(
      `${column} IN (SELECT id FROM users WHERE type = 'user' AND ended_at IS NULL ORDER BY last_active_at DESC LIMIT ?)`,
      userId ? undefined : page * limit
    );
/**
 * With a user_id everything of that person counts. Without one, page 2 with 25 a page looks at the
 * 50 people last active.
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
  // Of two rows for a device with the same seen_at the greater company_id wins in latestDevices,
  // so exactly one is left and the join yields a device once.
  const from = `FROM (${latestDevices}) d JOIN users u ON u.id = d.user_id WHERE ${wanted.sql}`;
  const rows = db.all<DeviceRow & { first_name: string; last_name: string }>(
    `SELECT d.*, u.first_name, u.last_name ${from} ORDER BY d.seen_at DESC LIMIT :limit OFFSET :skipped`,
    { ...wanted.values, limit, skipped: (page - 1) * limit }
  );
  // No single company is being asked about here, so no device is marked as the last one in it.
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
  // One group for each person and company, so count(*) is the number of active_days rows in it.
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
  // The grouped query is wrapped for the total, because a plain count would give the size of each
  // group and not the number of groups. Two UUIDs without their dashes make an id of exactly 64
  // characters.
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
 * Anything not recognised counts as a desktop, an empty platform included.
 */
const isMobile = (platform: string) => /android|ios|iphone|ipad/i.test(platform);

/** All devices, each as it was seen last. There may be hundreds of thousands, so others get their answers in between. */
async function* eachDevice(db: Database) {
  let last: DeviceRow | undefined;
  // The newest row so far of the device being read. It is held back until another device begins,
  // since the rows of one device may be split between two batches.
  let device: DeviceRow | undefined;
  for (;;) {
    // Goes on after the key of the last row instead of using an offset, so late batches need not
    // step over all earlier rows.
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
      const isSame = device?.user_id === row.user_id && device.device_id === row.device_id;
      if (device && !isSame) yield device;
      // Rows of one device stand side by side. Seen on day 1, day 5 and day 3 in three companies,
      // it keeps the row of day 5.
      if (!isSame || row.seen_at > device!.seen_at) device = row;
    }
    last = rows.at(-1);
    // The query blocks while it runs, so other requests get their turn after every 1000 rows.
    await nextTurn();
  }
  // No other device follows the last one to push it out.
  if (device) yield device;
}

const mostBuckets = 12;

handleSlowly(getDeviceAnalytics, async ({ db, now }) => {
  const since = (days: number) => new Date(Date.parse(now) - days * dayLength).toISOString();
  // The spans overlap: a device seen three days ago counts in both.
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
    // The row's own columns win over details of the same name, and the normalized platform over
    // both.
    const facts: Record<string, unknown> = {
      ...(JSON.parse(row.facts) as object),
      ...row,
      // A browser and an installed client write it differently.
      platform: normalizePlatform(row.platform)
    };
    // A missing or empty value gets no bucket, so a group may add up to less than total_devices.
    for (const group of groups) {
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
