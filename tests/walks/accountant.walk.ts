import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { loseAnswer, walk } from '#tests/walk.ts';

type Open = (path: string, options: object) => Promise<Page>;
const rows = (page: Page) => page.locator('tr[data-row]');
const delivery = '/rs/company/workflows?focus=accountant-delivery';

async function enter(open: Open, user: string, company: string, path: string) {
  const page = await open('/', { user, theme: 'system' });
  await page.getByText(company).first().click();
  await page.waitForURL('**/company/**');
  await page.goto(path);
  return page;
}

walk('documents are looked through, and sent to the accountant once', async ({ open, running }) => {
  const page = await enter(open, 'milica.saric', 'Sava Oprema d.o.o.', delivery);
  const waiting = rows(page).filter({ hasText: 'Odobri' }).first();
  await waiting.waitFor();
  expect(await waiting.getByRole('checkbox').isDisabled()).toBe(true);
  expect(await findBarriers(page)).toEqual([]);
  const ready = await rows(page).filter({ hasText: 'Spremno' }).count();
  await waiting.getByRole('button', { name: 'Odobri' }).click();
  await expect.poll(() => rows(page).filter({ hasText: 'Spremno' }).count()).toBe(ready + 1);

  await page.getByRole('checkbox').first().click({ force: true });
  await page.getByRole('button', { name: `Pošalji ${ready + 1} odmah` }).click();
  await page.route('**/accountant-delivery/send', loseAnswer, { times: 1 });
  const confirm = page.getByRole('dialog').getByRole('button', { name: 'Pošalji odmah' });
  await confirm.click();
  await page.getByText('ništa neće nastati dvaput').waitFor();
  await confirm.click();
  await page.getByText(/kren(uo|ula|ulo) knjigovođi/).waitFor();
  await expect.poll(() => rows(page).filter({ hasText: 'Spremno' }).count()).toBe(0);
  const { count } = running.service.db.one<{ count: number }>('SELECT count(*) AS count FROM deliveries')!;
  expect(count).toBe(1);

  await page.getByRole('tab', { name: 'Poslato' }).click();
  await page.getByText('Stiglo').waitFor();
  await page.getByRole('button', { name: /^Prikaži dokumente/ }).click();
  await expect.poll(() => page.locator('.documents li').count()).toBe(ready + 1);
  expect(await findBarriers(page)).toEqual([]);
});

walk('rules take the files of a folder, and attachments of one sender', async ({ open }) => {
  const page = await enter(open, 'milica.saric', 'Sava Oprema d.o.o.', delivery);
  await page.getByRole('tab', { name: 'Pravila' }).click();
  await page.getByRole('button', { name: 'Novo pravilo' }).click();
  await page.getByRole('button', { name: /^Fascikla na disku/ }).click();
  await page.getByRole('button', { name: 'Sačuvaj' }).click();
  await page.getByText('Izaberite fasciklu.').waitFor();
  await page.getByLabel('Fascikla').click();
  await page.getByRole('treeitem', { name: 'Zajednički projekti' }).click();
  await page.getByRole('button', { name: 'Gotovo' }).click();
  await page.getByRole('button', { name: 'Sačuvaj' }).click();
  await rows(page).filter({ hasText: 'Zajednički projekti' }).waitFor();

  await page.getByRole('button', { name: 'Novo pravilo' }).click();
  await page.getByRole('button', { name: /^Prilozi iz pošte/ }).click();
  await page.getByRole('button', { name: /Faktura ŠT-131/ }).click();
  expect(await page.getByRole('checkbox', { name: 'Faktura ŠT-131-26.pdf' }).isChecked()).toBe(true);
  expect(await findBarriers(page)).toEqual([]);
  await page.getByRole('button', { name: 'Dalje', exact: true }).click();
  await page.getByRole('button', { name: 'Dalje', exact: true }).click();
  await page.getByText('Od dosadašnje pošte').waitFor();
  await page.getByRole('button', { name: 'Uključi pravilo' }).click();
  const rule = rows(page).filter({ hasText: 'Faktura ŠT' });
  expect(await rule.getByRole('switch').getAttribute('aria-checked')).toBe('true');

  // It takes mail, so it is paused first, and goes on waiting for its user if he leaves it there.
  await rule.getByText('Faktura ŠT').first().click();
  await page.getByRole('button', { name: 'Pauziraj i izmeni' }).click();
  await page.getByRole('button', { name: 'Pravila' }).click();
  await rule.getByText('Čeka da ga opet uključite').waitFor();
});

walk('an accountant reads and approves an invoice that lies among those of all clients', async ({ open }) => {
  const page = await enter(open, 'ana.kovac', 'Bilans Plus', '/rs/company/accountant/invoices');
  await rows(page).filter({ hasText: '2026-0177' }).click();
  await page.getByRole('tab', { name: 'Dokument', exact: true }).click();
  await page.locator('[data-panel] canvas').first().waitFor();
  await page.getByRole('tab', { name: 'XML' }).click();
  await page.locator('[data-panel]').getByText('<Invoice').first().waitFor();
  await page.getByRole('button', { name: 'Odobri', exact: true }).click();
  await page.getByRole('button', { name: 'Odobri fakturu' }).click();
  await rows(page).filter({ hasText: '2026-0177' }).getByText('Odobrena').waitFor();
});

walk('a company gives an accountant firm access, and ends it', async ({ open }) => {
  const firm = await enter(open, 'ana.kovac', 'Bilans Plus', '/rs/company/accountant/clients');
  await firm.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await firm.getByRole('button', { name: 'Kopiraj link za poziv' }).click();
  await firm.getByText('Link je kopiran').waitFor();
  const link = new URL(await firm.evaluate(() => navigator.clipboard.readText()));

  const client = await open(link.pathname, { user: 'milica.saric', theme: 'system' });
  await client.getByRole('combobox').click();
  await client.getByRole('option', { name: 'Triglav Oprema d.o.o.' }).click();
  expect(await findBarriers(client)).toEqual([]);
  await client.getByRole('button', { name: 'Daj pristup' }).click();
  await client.getByRole('button', { name: 'Otvori firmu' }).click();
  await client.waitForURL('**/eu/company/**');

  await firm.goto('/rs/company/accountant');
  await firm.getByRole('link', { name: /Triglav/ }).waitFor();
  expect(await findBarriers(firm)).toEqual([]);

  await client.goto('/eu/company/settings?tab=access');
  const row = rows(client).filter({ hasText: 'Knjigovođa firme' });
  await row.getByRole('button').click();
  await client.getByRole('menuitem', { name: 'Prekini pristup' }).click();
  await client.getByRole('dialog').getByRole('button', { name: 'Prekini pristup' }).click();
  await row.waitFor({ state: 'detached' });
  await firm.reload();
  await firm.getByRole('link', { name: /Sava Oprema/ }).waitFor();
  expect(await firm.getByRole('link', { name: /Triglav/ }).count()).toBe(0);
});
