import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { exchangeSyncJob } from '#contract/exchange.ts';
import { addCompany } from '#service/company/creation.ts';
import type { Database } from '#service/core/database.ts';
import { notify } from '#service/notifications/notify.ts';
import { walk } from '#tests/walk.ts';

const user = 'milica.saric';

const findUser = (db: Database) =>
  db.one<{ id: string }>('SELECT id FROM users WHERE username = :user', { user })!.id;

async function enter(page: Page, company: string) {
  await page.getByRole('button', { name: company }).click();
  await page.getByRole('heading', { name: 'Čeka vas' }).waitFor();
}

walk('a synchronisation starts once and brings invoices to decide on', async ({ open, order }) => {
  const page = await open('/?manual=true', { user });
  await enter(page, 'Sava Oprema d.o.o.');
  const invoices = page.getByRole('heading', { name: /^Fakture \d+$/ });
  const countWaiting = async () => Number(/\d+/.exec(await invoices.innerText()));
  const before = await countWaiting();
  let starts = 0;
  page.on('request', (request) => (starts += Number(request.url().endsWith('/job/sef/auto-sync'))));

  const start = page.getByRole('button', { name: 'Sinhronizuj' });
  await order({ path: '/job/sef/auto-sync', kind: 'error', status: 503 });
  await start.click();
  await page.getByText('Sinhronizacija nije pokrenuta').waitFor();
  await start.dblclick();
  await page.getByText('Sinhronizacija je počela').waitFor();
  await page.getByText(/^Novo: \d+ ulaznih faktura/).waitFor();
  expect(starts).toBe(2);
  await expect.poll(countWaiting).toBeGreaterThan(before);
  const after = await countWaiting();

  await page.getByRole('row').filter({ hasText: 'Odobrite ili odbijte' }).first().click();
  await page.getByRole('button', { name: 'Odobri', exact: true }).click();
  await page.getByRole('button', { name: 'Odobri fakturu' }).click();
  await page.getByRole('heading', { name: `Fakture ${after - 1}`, exact: true }).waitFor();
});

walk('a synchronisation that runs already is followed to its end', async ({ open, running }) => {
  const { db } = running.service;
  const { id: companyId } = db.one<{ id: string }>("SELECT id FROM companies WHERE name LIKE 'Sava%'")!;
  const at = () => new Date().toISOString();
  const start = (id: string) =>
    db.insert('jobs', {
      id,
      type: exchangeSyncJob,
      company_id: companyId,
      input: 'null',
      status: 'running',
      created_at: at()
    });
  const finish = (id: string, sales_changes: number) => {
    const none = { purchase_synced: 0, sales_synced: 0, purchase_changes: 0, dispatch_advice_changes: 0 };
    const result = JSON.stringify({ ...none, sales_changes });
    db.update('jobs', id, { status: 'completed', result, finished_at: at() });
  };

  start('first');
  const page = await open('/?manual=true', { user });
  await enter(page, 'Sava Oprema d.o.o.');
  await page.getByText('Fakture se preuzimaju…').waitFor();
  finish('first', 5);
  await page.getByText('Novo: 5 promena statusa').waitFor();

  // Also while the bar still shows the one before.
  start('second');
  await page.getByRole('navigation').getByRole('link', { name: 'Partneri' }).click();
  await page.waitForURL('**/partners');
  await page.getByRole('navigation').getByRole('link', { name: 'Početna' }).click();
  await page.getByText('Fakture se preuzimaju…').waitFor();
  finish('second', 2);
  await page.getByText('Novo: 2 promene statusa').waitFor();
});

walk('the home shows the documents to which others point', async ({ open, running }) => {
  const { db } = running.service;
  const { id } = db.one<{ id: string }>("SELECT id FROM companies WHERE name = 'Triglav Oprema d.o.o.'")!;
  notify(
    db,
    {
      type: 'document_ping',
      title: 'Ugovor o zakupu.pdf',
      company: () => id,
      receivers: () => [findUser(db)],
      groupKey: () => 'Ugovor o zakupu.pdf',
      content: () => ({
        node_id: 'n1',
        workspace_id: 'w1',
        access_scope: 'workspace',
        sender_name: 'Nikola Đukić',
        data: { message: 'Pogledajte član 4' }
      })
    },
    undefined
  );

  const page = await open('/?manual=true', { user });
  await enter(page, 'Triglav Oprema d.o.o.');
  await page.getByRole('img', { name: '1 nepročitano' }).waitFor();
  const ping = page.getByRole('link', { name: 'Ugovor o zakupu.pdf' });
  expect(await ping.innerText()).toContain('Pogledajte član 4');
  expect(await ping.getAttribute('href')).toBe('/eu/company/drive?driveWs=w1&driveOpen=n1');
});

walk('a new company sees its first steps, also at a second try', async ({ open, order, running }) => {
  const { db } = running.service;
  const address = { address: '', city: 'Sombor', zip: '25000', country: 'RS' };
  const facts = { name: 'Mlin Sombor d.o.o.', pib: '104361285', mb: '07459823', ...address };
  const id = addCompany(db, facts, new Date().toISOString(), { userId: findUser(db) });
  await order({ path: `/company/${id}/control-center`, kind: 'error', status: 503 });

  const page = await open(`/rs/company/${id}`, { user });
  await page.getByRole('main').getByRole('button', { name: 'Pokušaj ponovo' }).click();
  await page.getByText('Ostalo je još 5 koraka.').waitFor();
  await page.getByRole('link', { name: 'Dodajte prvog partnera' }).click();
  await page.waitForURL('**/rs/company/partners');
});
