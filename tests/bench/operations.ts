import type { Database } from '#service/core/database.ts';
import { beginningOf, dayOf } from '#service/core/days.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { signIn } from '../sign-in.ts';
import { middleTime, type Figure } from './figure.ts';

const companies = 10_000;
const people = 50_000;
const events = 1_000_000;

const dashboard = ['overview', 'activity', 'activity/groups?language=sr', 'usage/ocr', 'usage/ai'];
const lists = [
  'companies',
  'companies?order_by=name&is_descending=false',
  'companies?search=firma 5000',
  'users',
  'users?order_by=name&is_descending=false',
  'users?search=osoba 4999',
  'user-devices',
  'user-devices/company-activity'
];
const analytics = ['guided-onboarding?days=90', 'active-users', 'cohort-retention', 'geo'];

/** How operators see a large service, and that nobody has to wait for what they ask. */
export async function measure(): Promise<Figure[]> {
  const { address, service, stop } = await startTemporaryService();
  try {
    service.db.transaction(() => fillUp(service.db));
    const headers = await signIn(address, 'operator');
    const ask = async (path: string) => {
      const answer = await fetch(`${address}/v1/admin/${path}`, { headers });
      const text = await answer.text();
      if (!answer.ok) throw new Error(`${path} answered ${text}`);
      return JSON.parse(text) as { next: string };
    };
    const figures: Figure[] = [];
    const time = async (name: string, limit: number, work: () => Promise<unknown>) => {
      const taken = await middleTime(work, 9);
      figures.push({
        name,
        value: `${taken.toFixed(1)} ms`,
        limit: `at most ${limit} ms`,
        ok: taken <= limit
      });
    };
    const { next } = await ask('activity?limit=100');
    await time(`feed of ${events.toLocaleString('en')} events`, 15, () => ask('activity'));
    await time('the feed goes on', 15, () => ask(`activity?after=${next}`));
    await time('all that the dashboard asks for', 300, () => Promise.all(dashboard.map(ask)));
    for (const path of [...dashboard, ...analytics.map((name) => `analytics/${name}`)])
      await time(`console: ${path.replace(/\?.*/, '')}`, 50, () => ask(path));
    for (const path of lists) await time(`console: ${path}`, 15, () => ask(path));
    return figures;
  } finally {
    await stop();
  }
}

/** Half of the people work on most days; every twentieth event is a failure. */
function fillUp(db: Database) {
  const now = new Date().toISOString();
  const today = dayOf(now);
  const numbers = 'WITH RECURSIVE numbers (n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM numbers LIMIT :count)';
  db.run(
    `${numbers} INSERT INTO companies (id, name, region, pib, mb, city, country, default_currency, created_at, last_active_at)
     SELECT 'c' || n, 'Firma ' || n, 'rs', n, n, 'Grad ' || (n % 200), 'RS', 'RSD', :now,
       iif(n % 3, strftime('%Y-%m-%dT%H:%M:%fZ', :now, '-' || n || ' minutes'), NULL) FROM numbers`,
    { count: companies, now }
  );
  db.run(
    `${numbers} INSERT INTO users (id, username, email, first_name, last_name, created_at, last_active_at)
     SELECT 'u' || n, 'osoba' || n, n || '@primer.rs', 'Osoba', n,
       strftime('%Y-%m-%dT%H:%M:%fZ', :now, '-' || (n % 1500) || ' days'),
       strftime('%Y-%m-%dT%H:%M:%fZ', :now, '-' || n || ' minutes') FROM numbers`,
    { count: people, now }
  );
  db.run(
    `${numbers} INSERT INTO members (id, company_id, user_id, permissions, created_at)
     SELECT 'm' || n, 'c' || (n % ${companies}), 'u' || n, '[]', :now FROM numbers`,
    { count: people, now }
  );
  for (let days = 0; days < 45; days += 1) {
    const values = { count: people / 2, day: dayOf(beginningOf(today, -days)), now };
    db.run(
      `${numbers} INSERT INTO active_days (company_id, user_id, day, last_at)
       SELECT 'c' || (n % ${companies}), 'u' || n, :day, :now FROM numbers`,
      values
    );
  }
  db.run(
    `${numbers} INSERT INTO devices (user_id, device_id, company_id, platform, app_version, facts, seen_at)
     SELECT 'u' || (n % ${people}), 'd' || n, 'c' || (n % ${companies}), 'web', '', '{}', :now FROM numbers`,
    { count: 2 * people, now }
  );
  db.run(
    `${numbers} INSERT INTO ai_calls (at, company_id, user_id)
     SELECT strftime('%Y-%m-%dT%H:%M:%fZ', :now, '-' || n || ' seconds'), 'c' || (n % 2000), 'u' || (n % ${people}) FROM numbers`,
    { count: 200_000, now }
  );
  db.run(
    `INSERT INTO company_months (month, company_id, ai_calls, ocr_pages)
     SELECT :month, company_id, count(*), count(*) FROM ai_calls WHERE company_id LIKE 'c%' GROUP BY company_id`,
    { month: today.slice(0, 7) }
  );
  db.run(
    `${numbers} INSERT INTO activity_events
       (id, at, company_id, user_id, outcome, action, path, status, code, subject, request_id, ip, user_agent, count)
     SELECT 'e' || n, strftime('%Y-%m-%dT%H:%M:%fZ', :now, '-' || ((:count - n) * 7) || ' seconds'),
       'c' || (n % (1 + n % ${companies})), 'u' || (n % ${people}), iif(n % 20, 'success', 'failure'),
       'POST /company/:companyId/' || iif(n % 3, 'notes', 'invoices'), '/company/x/notes', iif(n % 20, 200, 409 + n % 9),
       '', 'Zapis ' || n, n, '', '', 1 FROM numbers`,
    { count: events, now }
  );
}
