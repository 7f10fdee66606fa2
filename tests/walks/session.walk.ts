import type { Page, Route } from 'playwright-core';
import { expect } from 'vitest';
import type { Fault } from '#service/core/faults.ts';
import { walk } from '#tests/walk.ts';

const home = /\/rs\/company\/[^/]+$/;

async function signIn(page: Page, user: string) {
  await page.getByLabel('Korisničko ime ili e-pošta').fill(user);
  await page.getByLabel('Lozinka', { exact: true }).fill('velmora2026');
  await page.keyboard.press('Enter');
}

walk('calls that are refused together renew the session once and are answered', async ({ open, order }) => {
  const first = await open('/', { user: 'nikola.djukic' });
  const page = await first.context().newPage();
  // What it still asks for would take up the coming refusals.
  await first.close();
  const renewals: string[] = [];
  page.on('request', (request) => {
    if (request.url().endsWith('/user/refresh-tokens')) renewals.push(request.url());
  });
  // The bell and the home's documents ask at the same time: neither hears of its refusal before the other has asked.
  const asked: Route[] = [];
  await page.route('**/v1/notifications?*', async (route) => {
    asked.push(route);
    await expect.poll(() => asked.length).toBeGreaterThan(1);
    await route.continue();
  });
  await order({ path: '/notifications', kind: 'error', status: 401, code: 'SESSION_EXPIRED', times: 2 });
  await page.goto('/');
  // One at the start, since the token lives in memory, and one for both refused calls.
  await expect.poll(() => renewals.length).toBe(2);
  await page.waitForLoadState('networkidle');
  expect(renewals).toHaveLength(2);
});

walk('a session that the service has ended leads back to the same page', async ({ open }) => {
  const page = await open('/', { user: 'nikola.djukic' });
  await page.waitForURL(home);
  // A dot in the query must not make a file of the address.
  const address = '/rs/company/partners?search=d.o.o';
  await page.goto(address);
  await page.getByRole('heading', { name: 'Partneri' }).waitFor();
  // It ends while the next page loads: any call may be the first to hear of it.
  const end = async (route: Route) => {
    await page.request.post('/v1/user/logout');
    await route.continue();
  };
  await page.route('**/v1/company/*/items*', end, { times: 1 });
  await page.getByRole('link', { name: 'Artikli' }).click();
  await page.waitForURL('/login?return_to=%2Frs%2Fcompany%2Fsellables');
  await page.goto(address);
  await page.waitForURL(/return_to=.*d\.o\.o/);
  await page.reload();
  await signIn(page, 'nikola.djukic');
  await page.waitForURL(address);
});

walk.for([
  [
    'the service has ended the session',
    async (page: Page) => {
      await page.request.post('/v1/user/logout');
      await page.getByRole('button', { name: 'Sačuvaj' }).click();
    }
  ],
  [
    'he has signed out in another window',
    async (page: Page, order: (fault: Fault) => Promise<void>) => {
      // Its answer comes once he is back, and must not sign him out again.
      await order({ path: '/user/logout', kind: 'delay', milliseconds: 5000, times: 3 });
      const other = await page.context().newPage();
      await other.goto('/rs/company/drive');
      await other.getByTitle('Nikola Đukić').click();
      await other.getByRole('button', { name: 'Odjavi se' }).click();
      await other.waitForURL('/login');
    }
  ]
] as const)(
  'what somebody has typed is saved once another window has signed in: %s',
  async ([, endSession], { open, order }) => {
    const page = await open('/', { user: 'nikola.djukic' });
    await page.waitForURL(home);
    await page.goto('/rs/company/notes');
    await page.waitForLoadState('networkidle');
    await page.getByRole('button', { name: 'Nova beleška' }).click();
    await page.getByRole('textbox', { name: 'Naslov' }).fill('Toner za štampač');
    await endSession(page, order);

    const opened = page.context().waitForEvent('page');
    await page.getByRole('button', { name: 'Prijavi se' }).click();
    const beside = await opened;
    await signIn(beside, 'nikola.djukic');
    await beside.waitForURL('**/rs/company/drive*');
    await page.getByRole('button', { name: 'Sačuvaj' }).click();
    await page.getByRole('button', { name: 'Sačuvaj' }).waitFor({ state: 'detached' });
    await page.getByText('Toner za štampač').first().waitFor();
  }
);

walk('the next user gets nothing of the company that the last one worked in', async ({ open }) => {
  const page = await open('/', { user: 'nikola.djukic' });
  await page.waitForURL(home);
  await page.context().clearCookies();
  await page.reload();
  await signIn(page, 'vrsac.prodaja');
  await page.getByText('Firma se ne može otvoriti').waitFor();
  await page.getByRole('link', { name: 'Druga firma' }).click();
  await page.getByRole('button', { name: 'Vršac Metal d.o.o.' }).waitFor();
});

walk('who signs out while the service is away stays signed out', async ({ open, order, running }) => {
  const page = await open('/', { user: 'nikola.djukic' });
  await page.waitForURL(home);
  const second = await page.context().newPage();
  await second.goto(page.url());
  await second.waitForLoadState('networkidle');
  await order({ path: '/user/logout', kind: 'error', status: 503, times: 1 });
  await page.getByTitle('Nikola Đukić').click();
  // The cookie is still good, but this device doesn't use it any more; the window that starts next repeats
  // the sign-out.
  const repeated = page
    .context()
    .waitForEvent('response', (answer) => answer.url().endsWith('/user/logout') && answer.ok());
  await page.getByRole('button', { name: 'Odjavi se' }).click();
  await page.waitForURL('/login');
  await second.waitForURL('/login');
  await repeated;
  const last = running.service.db.one('SELECT revoked_at FROM sessions ORDER BY id DESC LIMIT 1');
  expect(last).not.toEqual({ revoked_at: null });
  expect([page, second].map((window) => new URL(window.url()).pathname)).toEqual(['/login', '/login']);
});

walk('a service that is away at the start is no reason to sign in again', async ({ open, order }) => {
  // The page asks three times by itself, so the user's own try is the one that is answered.
  await order({ path: '/user/refresh-tokens', kind: 'error', status: 503, times: 4 });
  const page = await open('/', { user: 'nikola.djukic' });
  await page.getByRole('heading', { name: 'Server ne odgovara' }).waitFor();
  await page.getByRole('button', { name: 'Pokušaj ponovo' }).click();
  await page.waitForURL(home);
});

walk('a page that is first opened while the service is away says so', async ({ open }) => {
  const page = await open('/', { user: 'nikola.djukic' });
  await page.waitForURL(home);
  await page.waitForLoadState('networkidle');
  // After a call that had no answer the page would come by itself, perhaps before the user has pressed the button.
  const isCode = ({ pathname }: URL) => !pathname.startsWith('/v1/');
  await page.route(isCode, (route) => route.abort('connectionrefused'));
  await page.getByRole('navigation').getByRole('link', { name: 'Partneri' }).click();
  await page.getByRole('heading', { name: 'Server ne odgovara' }).waitFor();
  await page.unrouteAll();
  await page.getByRole('button', { name: 'Pokušaj ponovo' }).click();
  await page.getByRole('heading', { name: 'Partneri' }).waitFor();
});

walk('two windows renew their sessions without spending the same cookie', async ({ open }) => {
  const page = await open('/', { user: 'nikola.djukic' });
  await page.waitForURL(home);
  const second = await page.context().newPage();
  await Promise.all([page.reload(), second.goto(page.url())]);
  for (const window of [page, second]) {
    await window.getByRole('heading', { name: 'Sava Oprema d.o.o.' }).waitFor();
  }
});
