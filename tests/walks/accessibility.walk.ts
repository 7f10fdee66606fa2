import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

/** A row for each page, with a button that opens a dialog there, if it has one, or a menu whose entry does. */
const pages: [address: string, opener?: string, entry?: string, user?: string][] = [
  ['/rs/company', 'Prilagodi meni'],
  ['/rs/company/domace/invoices', 'Radnje', 'Sinhronizuj'],
  ['/rs/company/strane/invoices'],
  ['/rs/company/domace/purchases'],
  ['/rs/company/domace/advances'],
  ['/rs/company/domace/templates'],
  ['/rs/company/invoices/add/380'],
  ['/rs/company/invoices/add/foreign'],
  ['/rs/company/otpremnice/OUT', 'Radnje', 'Automatizacije'],
  ['/rs/company/otpremnice/add', 'Iz fakture'],
  ['/rs/company/otpremnice/paper'],
  ['/rs/company/partners', 'Novi partner'],
  ['/rs/company/sellables', 'Novi artikal'],
  ['/rs/company/inventory', 'Novi artikal'],
  ['/rs/company/fiscal-receipts', 'Dodaj račun'],
  ['/rs/company/fiscal-receipts/warranties'],
  ['/rs/company/calendar', 'Novi događaj'],
  ['/rs/company/notes', 'Nova beleška'],
  ['/rs/company/spending'],
  ['/rs/company/ap'],
  ['/rs/company/ap/approvals'],
  ['/rs/company/archive'],
  ['/rs/company/arhiva'],
  ['/rs/company/drive'],
  ['/rs/company/workflows'],
  ['/rs/company/workflows?view=contacts', 'Novi kontakt', undefined, 'zoran.stojic'],
  ['/rs/company/shared-with-me'],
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

walk.concurrent.for(pages)(
  '%s has no barriers',
  async ([address, opener, entry, user = 'nikola.djukic'], { open, expect }) => {
    const page = await open(address, { user, theme: 'system' });
    // The way to a company's page leads over the choice of a company, which has a heading, too.
    const frame = address.startsWith('/rs/') ? page.locator('#content') : page;
    await frame.getByRole('heading', { level: 1 }).waitFor();
    await page.waitForLoadState('networkidle');
    expect(await findBarriers(page)).toEqual([]);
    if (!opener) return;
    await page.getByRole('button', { name: opener, exact: true }).first().click();
    if (entry) await page.getByRole('menuitem', { name: entry }).click();
    await page.getByRole('dialog').waitFor();
    expect(await findBarriers(page), `after "${opener}"`).toEqual([]);
  }
);

walk.concurrent.for(entrance)('%s has no barriers', async (address, { open, expect }) => {
  const page = await open(address, { theme: 'system' });
  await page.getByRole('heading', { level: 1 }).waitFor();
  expect(await findBarriers(page)).toEqual([]);
});
