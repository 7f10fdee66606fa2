import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

const open = { user: 'milica.saric', theme: 'system' } as const;
const chooseCompany = (page: Page) => page.getByText('Sava Oprema d.o.o.').first().click();

walk('stock comes from BizniSoft once its places have warehouses', async ({ open: openPage }) => {
  const page = await openPage('/rs/company/integrations/biznisoft', open);
  await chooseCompany(page);
  await page.getByRole('heading', { name: 'Izaberite magacin za još 2 mesta' }).waitFor();
  const sync = page.getByRole('button', { name: 'Osveži zalihe' });
  expect(await sync.isDisabled()).toBe(true);
  await page.getByText('Uplate, RSD').waitFor();
  expect(await findBarriers(page)).toEqual([]);

  await page.getByRole('button', { name: 'Otvori mesta' }).click();
  // The keyboard stands on the first place without a warehouse.
  await page.keyboard.press('Enter');
  await page.getByRole('option', { name: 'Prodavnica Pančevo' }).click();
  await page.getByRole('heading', { name: 'Izaberite magacin za još 1 mesto' }).waitFor();
  await page.getByText('Magacin je sačuvan').waitFor();
  await page.getByLabel('Vaš magacin: Servis').click();
  await page.getByRole('option', { name: 'Servisna radionica' }).click();
  await sync.click();
  await page.getByText('Zalihe su osvežene').waitFor();

  await page.getByRole('link', { name: 'Zalihe', exact: true }).click();
  await page.getByRole('combobox', { name: 'Magacin', exact: true }).click();
  await page.getByRole('option', { name: /Prodavnica Pančevo/ }).click();
  await page.getByRole('tab', { name: /Promene/ }).click();
  await page.getByRole('cell', { name: 'BizniSoft' }).first().waitFor();
});

walk('a stored password goes to no other server, and what fails says why', async ({ open: openPage }) => {
  const page = await openPage('/rs/company/integrations/biznisoft', open);
  await chooseCompany(page);
  await page.getByRole('button', { name: 'Uredi' }).click();
  const save = page.getByRole('button', { name: 'Sačuvaj vezu' });
  expect(await save.isDisabled()).toBe(false);
  await page.getByRole('textbox', { name: 'Server' }).fill('lozinka.example');
  expect(await save.isDisabled()).toBe(true);
  await page.getByLabel('Lozinka', { exact: false }).first().fill('pogrešna');
  expect(await findBarriers(page)).toEqual([]);
  await save.click();
  await page.getByText('Veza je sačuvana').waitFor();
  await page.getByRole('button', { name: 'Uvezi artikle' }).click();
  await page.getByText('Baza je odbila korisnika ili lozinku').first().waitFor();
  await page.getByRole('button', { name: 'Uvezi mesta' }).click();
  await page.getByText('Mesta nisu uvezena. Baza je odbila').waitFor();
  expect(await page.getByText('Maloprodaja Bulevar').count(), 'the places stay').toBeGreaterThan(0);

  await page.getByRole('button', { name: 'Odspoji' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Odspoji' }).click();
  await page.getByRole('heading', { name: 'Povežite bazu BizniSofta' }).waitFor();
  await page.getByRole('link', { name: 'BizniSoft' }).waitFor({ state: 'detached' });
});
