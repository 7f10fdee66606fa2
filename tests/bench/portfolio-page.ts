import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import type { Database } from '#service/core/database.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { findHeadlessChromium } from '../../scripts/chromium.mjs';
import { middleOf, type Figure } from './figure.ts';

const places = 10_000;
const tasks = 5000;
const limit = 300;
const rounds = 7;

/** Whoever looks after thousands of buildings sees them, and what they lack, at once. */
export async function measure(): Promise<Figure[]> {
  const running = await startTemporaryService({ pageFolder: join(import.meta.dirname, '../../build') });
  const browser = await chromium.launch({ executablePath: findHeadlessChromium() });
  try {
    const { address, service } = running;
    fill(service.db);
    const context = await browser.newContext({ viewport: { width: 1440, height: 900 }, baseURL: address });
    await context.addInitScript(() => localStorage.setItem('language', 'sr'));
    await context.request.post('/v1/user/login', {
      data: { login: 'zoran.stojic', password: 'velmora2026' }
    });
    const page = await context.newPage();
    await page.goto('/?manual=true');
    await page.getByText('Lipov gaj').first().click();
    await page.locator('.marker .pin').first().waitFor();

    const [map, list]: [number[], number[]] = [[], []];
    for (let round = 0; round < rounds; round += 1) {
      list.push(await timeToOpen(page, 'Zadaci', 'tr[data-row] [type=checkbox]'));
      map.push(await timeToOpen(page, 'Pregled', '.marker .pin'));
    }
    return [
      report(`page: ${places.toLocaleString('en')} places on the map`, map),
      report(`page: first rows of ${tasks.toLocaleString('en')} open tasks`, list)
    ];
  } finally {
    await browser.close();
    await running.stop();
  }
}

/** Measured within the page, from the click on a room of the portfolio to what it shows. */
async function timeToOpen(page: Page, room: string, shown: string) {
  const time = await page.evaluate(
    async ([name, selector]) => {
      const link = [...document.querySelectorAll<HTMLElement>('nav a')].find((one) =>
        one.textContent.includes(name)
      );
      const start = performance.now();
      link?.click();
      while (!document.querySelector(selector)) await new Promise(requestAnimationFrame);
      return performance.now() - start;
    },
    [room, shown] as const
  );
  // What completes the page must not slow down the next one.
  await page.waitForLoadState('networkidle');
  return time;
}

function report(name: string, times: number[]): Figure {
  const time = middleOf(times);
  return { name, value: `${Math.round(time)} ms`, limit: `at most ${limit} ms`, ok: time <= limit };
}

function fill(db: Database) {
  const { id, company_id: companyId } = db.one<{ id: string; company_id: string }>(
    'SELECT id, company_id FROM portfolios'
  )!;
  const numbers = 'WITH RECURSIVE numbers (n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM numbers LIMIT :count)';
  // All over the country; one in ten has no place of its own, and stands in its town.
  db.run(
    `${numbers} INSERT INTO portfolio_entities (id, company_id, portfolio_id, building_id, entity_type, display_name,
       sort_name, address_line, city, country_code, latitude, longitude, documents, processed, waiting)
     SELECT 'b' || n, :companyId, :id, 'b' || n, 'building', 'Zgrada ' || n, 'zgrada ' || n, 'Ulica ' || n, 'Niš', 'RS',
       iif(n % 10, 42.5 + n * 7919 % 10000 / 2900.0, NULL), iif(n % 10, 19.2 + n * 104729 % 10000 / 2900.0, NULL), 4, 4, n % 2
     FROM numbers`,
    { id, companyId, count: places }
  );
  db.run(
    `${numbers} INSERT INTO portfolio_issues (id, company_id, portfolio_id, entity_id, building_id, requirement, status,
       severity, issue_type, subject, created_at)
     SELECT 'i' || n, :companyId, :id, 'b' || n, 'b' || n, 'document:insurance:', 'open', 'error', 'missing_document',
       'Polisa osiguranja', '2026-12-01T08:00:00.000Z' FROM numbers`,
    { id, companyId, count: tasks }
  );
}
