import { expect } from 'vitest';
import { walk } from '#tests/walk.ts';

const home = /\/rs\/company\/[^/]+$/;

walk('calls that are refused together renew the session once and are answered', async ({ open, order }) => {
  const page = await open('/', { user: 'nikola.djukic' });
  await page.waitForURL(home);
  await page.waitForLoadState('networkidle');
  const renewals: string[] = [];
  page.on('request', (request) => {
    if (request.url().endsWith('/user/refresh-tokens')) renewals.push(request.url());
  });
  await order({ path: '/company/', kind: 'error', status: 401, code: 'SESSION_EXPIRED', times: 2 });
  await page.reload();
  // One at the start, since the token lives in memory, and one for both refused calls.
  await expect.poll(() => renewals.length).toBe(2);
  await page.waitForLoadState('networkidle');
  expect(renewals).toHaveLength(2);
});

walk('a deep address survives a full load and a sign-in on the way', async ({ open }) => {
  const page = await open('/', { user: 'nikola.djukic' });
  await page.waitForURL(home);
  const address = page.url();
  await page.reload();
  await page.getByRole('heading', { name: 'Sava Oprema d.o.o.' }).waitFor();

  await page.context().clearCookies();
  await page.reload();
  await page.waitForURL(/\/login\?return_to=/);
  await page.getByLabel('Korisničko ime ili e-pošta').fill('nikola.djukic');
  await page.getByLabel('Lozinka', { exact: true }).fill('velmora2026');
  await page.keyboard.press('Enter');
  await page.waitForURL(address);
});

walk('who signs out while the service is away stays signed out', async ({ open, order, running }) => {
  const page = await open('/', { user: 'nikola.djukic' });
  await page.waitForURL(home);
  await order({ path: '/user/logout', kind: 'error', status: 503, times: 1 });
  await page.getByTitle('Nikola Đukić').click();
  await page.getByRole('button', { name: 'Odjavi se' }).click();
  await page.waitForURL(/\/login/);

  // The cookie is still good, but this device doesn't use it any more; the next start repeats the sign-out.
  const repeated = page.waitForResponse((answer) => answer.url().endsWith('/user/logout') && answer.ok());
  await page.goto('/');
  await page.waitForURL(/\/login/);
  await repeated;
  const last = running.service.db.one('SELECT revoked_at FROM sessions ORDER BY id DESC LIMIT 1');
  expect(last).not.toEqual({ revoked_at: null });
});

walk('a service that is away at the start is no reason to sign in again', async ({ open, order }) => {
  await order({ path: '/user/refresh-tokens', kind: 'error', status: 503, times: 1 });
  const page = await open('/', { user: 'nikola.djukic' });
  await page.getByRole('heading', { name: 'Server ne odgovara' }).waitFor();
  expect(page.url()).not.toContain('/login');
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
