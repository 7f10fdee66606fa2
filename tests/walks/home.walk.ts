import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { notify } from '#service/notifications/notify.ts';
import { walk } from '#tests/walk.ts';

const user = 'milica.saric';

async function enter(page: Page, company: string) {
  await page.getByRole('button', { name: company }).click();
  await page.getByRole('heading', { name: 'Čeka na vas' }).waitFor();
}

const countOf = async (page: Page, group: RegExp) =>
  Number((await page.getByRole('heading', { name: group }).textContent())?.match(/\d+/)?.[0]);

walk('a synchronisation is started once and brings what waits for a decision', async ({ open, order }) => {
  const page = await open('/?manual=true', { user });
  await enter(page, 'Sava Oprema d.o.o.');
  const before = await countOf(page, /^Fakture \d/);
  let starts = 0;
  page.on('request', (request) => (starts += Number(request.url().endsWith('/job/sef/auto-sync'))));

  const start = page.getByRole('button', { name: 'Sinhronizuj' });
  await order({ path: '/job/sef/auto-sync', kind: 'error', status: 503 });
  await start.click();
  await page.getByText('Sinhronizacija nije pokrenuta.').waitFor();
  await start.dblclick();
  await page.getByText('Sinhronizacija je počela').waitFor();
  await page.getByText(/^Novo: \d+ ulazn/).waitFor();
  expect(starts).toBe(2);

  const after = await countOf(page, /^Fakture \d/);
  expect(after).toBeGreaterThan(before);

  const waiting = page.getByRole('row').filter({ hasText: 'Prihvatite ili odbijte' }).first();
  const number = await waiting.getByRole('button').textContent();
  await waiting.click();
  const panel = page.getByRole('region', { name: `Faktura ${number?.trim()}` });
  await panel.getByRole('button', { name: 'Prihvati' }).click();
  await page.getByRole('heading', { name: `Fakture ${after - 1}` }).waitFor();
});

walk('a job that ran when the page was reloaded is followed again', async ({ open }) => {
  const page = await open('/?manual=true', { user });
  await enter(page, 'Sava Oprema d.o.o.');
  await page.getByRole('button', { name: 'Sinhronizuj' }).click();
  await page.getByText('Sinhronizacija je počela').waitFor();
  await page.reload();
  await page.getByText(/^(Novo:|Nema ničeg)/).waitFor();
});
