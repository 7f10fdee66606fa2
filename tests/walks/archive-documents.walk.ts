import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

walk('an archived document is found by its tag, looked at, and compared with its copy', async ({ open }) => {
  const page = await open('/', { user: 'nikola.djukic', theme: 'system' });
  await page.getByRole('link', { name: 'Arhiva' }).click();
  const row = (name: string) => page.locator('tr[data-row]').filter({ hasText: name });
  const inventory = row('Popis opreme').first();
  await inventory.click();

  const details = page.getByRole('complementary', { name: 'Popis opreme' });
  await details.getByRole('textbox', { name: 'Nova oznaka' }).fill('#revizija');
  await page.keyboard.press('Enter');
  await details.getByRole('button', { name: '#revizija', exact: true }).click();
  await expect.poll(() => page.locator('tr[data-row]').count()).toBe(1);
  await page.getByRole('button', { name: 'Prikaži i bez oznake #revizija' }).click();
  await row('Izvod 74').first().waitFor();

  await details.getByRole('tab', { name: 'Komentari' }).click();
  await details.getByRole('textbox', { name: 'Novi komentar' }).fill('Proveriti sa knjigovođom.');
  // A look at another document in between costs no word.
  await row('Izvod 74').first().click();
  await inventory.click();
  await details.getByRole('button', { name: 'Dodaj komentar' }).click();
  await details.getByText('Proveriti sa knjigovođom.').first().waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await details.getByRole('button', { name: 'Otvori', exact: true }).click();
  const file = page
    .locator('header')
    .filter({ has: page.getByRole('heading', { name: 'Popis opreme.pdf' }) });
  await file.getByRole('button', { name: 'Zatvori' }).click();

  await page
    .getByRole('checkbox', { name: /Izvod 74/ })
    .first()
    .check();
  await page
    .getByRole('checkbox', { name: /Izvod 101/ })
    .first()
    .check();
  await page.getByRole('button', { name: 'Dodaj oznake' }).click();
  await page.getByRole('dialog').getByRole('textbox').fill('banka, izvodi');
  await page.getByRole('dialog').getByRole('button', { name: 'Dodaj' }).click();
  await row('Izvod 101').filter({ hasText: '#banka' }).waitFor();

  await page.getByRole('tab', { name: 'Duplikati' }).click();
  await page.getByRole('button', { name: 'Traži duplikate' }).first().click();
  await row('Popis opreme KONAČNO.pdf').waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await row('Popis opreme KONAČNO.pdf').click();
  await page.getByRole('heading', { name: 'Poređenje dokumenata' }).waitFor();
  await expect.poll(() => page.getByRole('heading', { name: /^Popis opreme.*pdf$/ }).count()).toBe(2);
});
