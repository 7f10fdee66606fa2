/*
 * Fills a database with invented work so that the operator's pages have something to show. People
 * first get their day of arrival, because it decides from when they are at work; then come visits,
 * AI calls and events for each day, and failures on top. The months are added last, since they
 * count the AI calls written before. Choices follow from day and place by arithmetic, not chance,
 * so the same people give the same picture.
 */
import { v7 as newId } from 'uuid';
import type { Database } from '../../core/database.ts';
import { dayLength, dayOf } from '../../core/days.ts';
import { notify } from '../../notifications/notify.ts';
import { keepEvent, type NewEvent } from './events.ts';
import { bytesIn } from '../../workspace/storage.ts';
import { keepPresence } from './presence.ts';

const ofCompany = '/company/:companyId';
/** What people have done, each with what the record is called. */
const deeds = [
  [`POST ${ofCompany}/invoices/:invoiceId/send`, '2026-0318'],
  ['POST /company/partner', 'Panonija Hlad d.o.o.'],
  ['POST /drive/nodes/:nodeId/upload', 'Ugovor o servisu.pdf'],
  ['POST /archive/documents', 'Zapisnik o popisu'],
  [`POST ${ofCompany}/invoices`, '2026-0319'],
  ['PUT /company/item', 'Sok od višnje 1 l'],
  ['POST /share/links', 'Ponuda za juni'],
  ['POST /document/despatch-advice/send', 'OT-2026-44'],
  ['PUT /drive/nodes/:nodeId/rename', 'Ugovori'],
  [`POST ${ofCompany}/settings`, '']
] as const;
/** What has failed so many times today, and since how many minutes no more. */
const faults = [
  [`POST ${ofCompany}/invoices/:invoiceId/send`, 503, 'EXCHANGE_UNAVAILABLE', 'failure', 17, 6],
  ['POST /email/messages', 422, 'MAILBOX_REFUSED', 'failure', 5, 31],
  ['PUT /drive/nodes/:nodeId/content', 409, 'REVISION_CONFLICT', 'failure', 3, 190],
  [`POST ${ofCompany}/settings`, 403, 'FORBIDDEN', 'denied', 2, 64]
] as const;
/**
 * Dealt out in turn by place; the third is empty, for people who came without a campaign.
 */
const campaigns = [{ utm_campaign: 'Knjigovođe, proleće', ad_id: '23851' }, { utm_source: 'Preporuka' }, {}];
const months = 6;

const laptop = {
  manufacturer: 'Lenovo',
  device_model: 'ThinkPad T14',
  platform_version: 'Windows 11',
  cpu_cores: 8
};
const devices = [
  {
    platform: 'windows',
    app_version: '1.4.0',
    facts: { ...laptop, screen_width: 1920, screen_height: 1200 }
  },
  { platform: 'Windows', app_version: '', facts: { screen_width: 1440, screen_height: 900 } },
  {
    platform: 'macos',
    app_version: '1.3.2',
    facts: { manufacturer: 'Apple', device_model: 'MacBook Air', cpu_cores: 8 }
  }
] as const;

type Member = { userId: string; companyId: string; city: string };

/** A month of work as operators see it, in which the people of the samples have come one after the other. */
export function addSampleActivity(db: Database, now: string) {
  const ago = (milliseconds: number) => new Date(Date.parse(now) - milliseconds).toISOString();
  const people = db.all<{ id: string }>("SELECT id FROM users WHERE type = 'user' ORDER BY created_at, id");
  // The first came 38 days ago and each further one four days later: 38, 34, 30. The tenth came 2
  // days ago, and an eleventh would lie in the future, since 38 - 40 = -2.
  const joined = new Map(people.map(({ id }, place) => [id, 38 - place * 4]));
  for (const [place, { id }] of people.entries()) {
    db.update('users', id, {
      created_at: ago(joined.get(id)! * dayLength),
      attribution: encodeURIComponent(JSON.stringify(campaigns[place % campaigns.length]))
    });
  }
  const members = db.all<Member>(
    `SELECT user_id AS userId, company_id AS companyId, city
     FROM members JOIN companies ON companies.id = company_id ORDER BY user_id, company_id`
  );
  // One device for each membership, so somebody in two companies gets two rows here.
  for (const [place, { userId, companyId }] of members.entries()) {
    const { facts, ...device } = devices[place % devices.length]!;
    const seen = { user_id: userId, company_id: companyId, seen_at: ago((place * 11 + 2) * 60_000) };
    db.insert('devices', {
      ...seen,
      ...device,
      device_id: `${device.platform} ${userId}`,
      facts: JSON.stringify(facts)
    });
  }
  // 6 × 30 = 180 days, so the companies are older than the people's first day and reach back about
  // as far as the months below.
  db.run('UPDATE companies SET created_at = :since', { since: ago(months * 30 * dayLength) });
  const events: NewEvent[] = [];
  for (let day = 38; day >= 0; day -= 1) {
    for (const [place, { userId, companyId, city }] of members.entries()) {
      // Seven days of ten are working days, since day * 7 runs through all ten last digits: for
      // place 0, day 3 gives 1 and is worked, day 1 gives 7 and is free. A member who isn't of
      // type "user" has no day of joining; the comparison with undefined is false, and he never
      // works.
      const isAtWork = day <= joined.get(userId)! && (day * 7 + place * 5) % 10 < 7;
      if (!isAtWork) continue;
      const at = ago(day * dayLength + (place * 11 + 2) * 60_000);
      keepPresence(db, { userId, companyId, at });
      db.insert('ai_calls', { at, company_id: companyId, user_id: userId });
      // Counts down to 0 inclusive, so a working day has one to four deeds: day 3 at place 0
      // starts at 3 and makes four.
      for (let count = (day + place) % 4; count >= 0; count -= 1) {
        const [action, subject] = deeds[(day + place * 3 + count) % deeds.length]!;
        events.push({
          ...{ id: newId(), at: ago(day * dayLength + (place * 11 + count * 7 + 2) * 60_000) },
          ...{ companyId, userId, city, subject, action, status: 200, outcome: 'success' }
        });
      }
    }
  }
  // Needs at least one member, as the places wrap around their number.
  for (const [place, [action, status, code, outcome, count, minutes]] of faults.entries()) {
    const { companyId, userId, city } = members[place % members.length]!;
    const at = ago(minutes * 60_000);
    events.push({ id: newId(), at, companyId, userId, city, action, status, code, outcome, count });
  }
  // The events were made by day and member, with the failures at the end. Sorting by time keeps
  // them in the order in which they would have happened.
  for (const event of events.sort((one, other) => (one.at < other.at ? -1 : 1)))
    keepEvent(db, { ...event, path: pathOf(event), requestId: newId(), milliseconds: 40 });
  notify(
    db,
    {
      type: 'inactivity_nudge',
      title: 'notifications.events.inactivityNudge',
      company: () => null,
      receivers: () =>
        db.all<{ id: string }>("SELECT id FROM users WHERE username = 'marko.stojic'").map(({ id }) => id),
      groupKey: () => 'inactivity_nudge'
    },
    undefined,
    ago(5 * dayLength)
  );
  // These two have come by the first steps.
  db.run(
    `INSERT INTO first_steps (user_id, goal, company_id, configuration_done_at, active_at)
     SELECT user_id, 'efakture', company_id, :now, iif(username = 'vrsac.prodaja', :now, NULL)
     FROM members JOIN users ON users.id = user_id WHERE username IN ('vrsac.prodaja', 'vrsac.nabavka')`,
    { now }
  );
  // A person may be in several companies and a company has several people, so the ids are made
  // distinct first; a second row for the same month and company would break the primary key.
  addMonths(db, [...new Set(members.map(({ companyId }) => companyId))], dayOf(now).slice(0, 7));
}

/**
 * Turns the action into a path as it might have been called. The company's own id goes in first,
 * then one remaining parameter gets a fresh id, so "PUT /drive/nodes/:nodeId/rename" becomes
 * "/drive/nodes/", an id and "/rename".
 */
const pathOf = ({ action, companyId }: NewEvent) =>
  action
    .replace(/^\w+ /, '')
    .replace(':companyId', companyId ?? '')
    .replace(/:\w+/, newId());

function addMonths(db: Database, companies: string[], present: string) {
  // Calls by month and company under one key, the month as "2026-03", a space and the company's
  // id.
  const asked = new Map(
    db
      .all<{ key: string; calls: number }>(
        "SELECT substr(at, 1, 7) || ' ' || company_id AS key, count(*) AS calls FROM ai_calls GROUP BY key"
      )
      .map(({ key, calls }) => [key, calls])
  );
  const [year = 0, month = 0] = present.split('-').map(Number);
  for (let back = 0; back < months; back += 1) {
    // Date.UTC counts months from 0 and rolls over into the year before: from February 2026, back
    // = 3 gives 2 - 1 - 3 = -2, which is November 2025.
    const name = new Date(Date.UTC(year, month - 1 - back)).toISOString().slice(0, 7);
    /** What is there now has come evenly. */
    const grown = (area: 'drive' | 'mail', companyId: string) =>
      Math.round((bytesIn(area, db, companyId) * (months - back)) / (months + 1));
    for (const [place, companyId] of companies.entries()) {
      // Grows towards the present and with the company's place: the first company has 1 in the
      // oldest month and 6 now, thus 13 and 78 pages.
      const size = (months - back) * (place + 1);
      // The present month gets no sizes and they stay NULL, as for any month that still lasts. For
      // the months before, grown gives 5/7 of today's bytes one month back and 1/7 five months
      // back.
      db.insert('company_months', {
        ...{ month: name, company_id: companyId, signatures: 3 + ((size * 7) % 20) },
        ...{
          ocr_pages: size * 13,
          ocr_documents: size * 4,
          ai_calls: asked.get(`${name} ${companyId}`) ?? 0
        },
        ...(back > 0 && { drive_bytes: grown('drive', companyId), mail_bytes: grown('mail', companyId) })
      });
    }
  }
}
