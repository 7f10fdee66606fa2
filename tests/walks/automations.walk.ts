import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { loseAnswer, walk } from '#tests/walk.ts';

type Open = (path: string, options: object) => Promise<Page>;

async function enter(open: Open, path: string) {
  const page = await open('/?manual=true', { user: 'milica.saric', theme: 'system' });
  await page.getByRole('button', { name: 'Sava Oprema d.o.o.' }).click();
  await page.waitForURL('**/company/**');
  await page.goto(path);
  return page;
}

walk('a template becomes one rule, though its answer was lost', async ({ open, running }) => {
  const { db } = running.service;
  const page = await enter(open, '/rs/company/workflows');
  await page.getByRole('link', { name: /^Novi fajlovi u fascikli/ }).click();
  const next = page.getByRole('button', { name: 'Dalje' });
  await next.click();
  // Nothing chosen would mean everything.
  await page.getByText('Izaberite bar jednu fasciklu, ili sve.').waitFor();
  await page.getByRole('button', { name: 'Dodaj fasciklu' }).click();
  const folders = page.getByRole('dialog');
  await folders.getByText('Izveštaji').click();
  await folders.getByRole('button', { name: 'Dodaj' }).click();
  expect(await findBarriers(page)).toEqual([]);
  await next.click();

  await page.getByRole('combobox', { name: 'Nova osoba' }).fill('revizor@primer.rs; banka@primer.rs');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Ukloni primaoca: banka@primer.rs' }).waitFor();
  await next.click();
  await page.getByText('Link dobijaju 2 osobe.').waitFor();
  await page.getByLabel('Naziv automatizacije').fill('Izveštaji za banku');
  await page.route('**/share/workflows', loseAnswer, { times: 1 });
  const start = page.getByRole('button', { name: 'Uključi' });
  await start.click();
  await page.getByText('ništa neće nastati dvaput').waitFor();
  await start.click();
  await page.getByRole('switch', { name: 'Izveštaji za banku', checked: true }).waitFor();
  const rules = db.all<{ scope: string }>(
    `SELECT scope FROM share_workflows WHERE name = 'Izveštaji za banku'`
  );
  expect(rules.map(({ scope }) => (JSON.parse(scope) as { folder_ids: string[] }).folder_ids.length)).toEqual(
    [1]
  );
});

walk('a rule is changed over nobody’s head, and rests when it is told to', async ({ open, running }) => {
  const { db } = running.service;
  const page = await enter(open, '/rs/company/workflows');
  await page.getByRole('link', { name: 'Izmeni: Ugovori za advokata' }).click();
  await page.getByRole('button', { name: 'Dodaj', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Dokument je arhiviran' }).click();
  expect(await findBarriers(page)).toEqual([]);
  await page.getByRole('radio', { name: 'Izabrane' }).click();
  const save = page.getByRole('button', { name: 'Sačuvaj' });
  await save.click();
  await page.getByText('Izaberite bar jednu vrstu, ili sve.').waitFor();
  await page.getByRole('checkbox').first().check({ force: true });

  db.run(`UPDATE share_workflows SET version = version + 1 WHERE name = 'Ugovori za advokata'`);
  // The second half of a double click comes before anybody can have read what the first has brought.
  await save.dblclick({ delay: 300 });
  await page.getByText(/Neko je u međuvremenu izmenio/).waitFor();
  await save.click();
  await page.getByText('Fajl je otpremljen i još 1').waitFor();

  await page.getByRole('switch', { name: 'Ugovori za advokata' }).click();
  const row = page.getByRole('listitem').filter({ hasText: 'Ugovori za advokata' });
  await row.getByText('Pauzirana').waitFor();
  await page.reload();
  await row.getByText('Pauzirana').waitFor();
});

walk('a folder’s new files are shared from where it lies', async ({ open }) => {
  const page = await enter(open, '/rs/company/drive');
  await page.getByRole('row').filter({ hasText: 'Fotografije' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Automatsko deljenje' }).click();
  await page.getByRole('button', { name: 'Podesi: Podeli nove fajlove' }).click();
  const panel = page.getByRole('dialog');
  await panel.getByRole('button', { name: 'Uključi' }).click();
  await panel.getByText('Izaberite bar jednog primaoca.').waitFor();
  await panel.getByRole('combobox', { name: 'Primaoci' }).click();
  await page.getByRole('option', { name: /^Pravni poslovi/ }).click();
  await page.keyboard.press('Escape');
  await panel.getByRole('button', { name: 'Uključi' }).click();
  await panel.getByRole('switch', { name: 'Podeli nove fajlove: Fotografije', checked: true }).waitFor();
  expect(await findBarriers(page)).toEqual([]);
});
