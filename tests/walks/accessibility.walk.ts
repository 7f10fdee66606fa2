import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

/** The main pages, each with a button that opens a dialog there, if it has one. */
const pages: [address: string, opener?: string | RegExp][] = [
  ['/rs/company', 'Prilagodi meni'],
  ['/rs/company/domace/invoices', 'Sinhronizuj'],
  ['/rs/company/strane/invoices'],
  ['/rs/company/domace/purchases'],
  ['/rs/company/domace/advances'],
  ['/rs/company/domace/templates'],
  ['/rs/company/invoices/add/380'],
  ['/rs/company/invoices/add/foreign'],
  ['/rs/company/partners', 'Novi partner'],
  ['/rs/company/sellables', 'Novi artikal'],
  ['/rs/company/calendar', 'Novi događaj'],
  ['/rs/company/notes', 'Nova beleška'],
  ['/rs/company/security', 'Uključi kod e-poštom'],
  ['/rs/company/settings?tab=invoices'],
  ['/rs/company/settings?tab=invoices&subtab=numbering'],
  ['/notifications'],
  ['/onboarding'],
  ['/?manual=true', 'Nova firma'],
  ['/?view=settings'],
  ['/rs/company/invoices/add/unknown']
];
const entrance = ['/login', '/reset-password', '/set-password?token=old', '/invite?token=old'];

walk('no page or dialog has barriers', { timeout: 300_000 }, async ({ open }) => {
  const page = await open('/', { user: 'nikola.djukic', theme: 'system' });
  await page.waitForURL(/\/company\//);
  const found: Record<string, string[]> = {};
  const check = async (place: string, element?: string) => {
    const barriers = await findBarriers(page, element);
    if (barriers.length > 0) found[place] = barriers;
  };

  for (const [address, opener] of pages) {
    await page.goto(address);
    await page.getByRole('heading', { level: 1 }).waitFor();
    await page.waitForLoadState('networkidle');
    await check(address);
    if (!opener) continue;
    await page.getByRole('button', { name: opener, exact: true }).first().click();
    await page.getByRole('dialog').waitFor();
    await check(`${address}, ${opener}`);
  }

  await page.context().clearCookies();
  for (const address of entrance) {
    await page.goto(address);
    await page.getByRole('heading', { level: 1 }).waitFor();
    await check(address);
  }
  expect(found).toEqual({});
});
