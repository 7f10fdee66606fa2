import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

walk('a letter is entered, printed, and resolved with its deadline', async ({ open }) => {
  const page = await open('/?manual=true', { user: 'milica.saric', theme: 'system' });
  await page.getByText('Sava Oprema d.o.o.').first().click();
  await page.getByRole('link', { name: 'Arhiva' }).click();
  await page.getByRole('tab', { name: 'Delovodnik' }).click();
  await page.getByRole('searchbox', { name: 'Godina' }).fill('1999');
  await page.getByText('Nema godine za „1999“').waitFor();
  await page.getByRole('button', { name: 'Obriši pretragu' }).last().click();
  expect(await findBarriers(page)).toEqual([]);
  // On the first days of a year its book hides nothing yet.
  await page.getByRole('link', { name: `${new Date().getFullYear() - 1}.` }).click();
  await page.getByRole('button', { name: 'Prikaži skrivene' }).click();
  await page.getByRole('button', { name: 'Ponovo sakrij' }).click();
  await page.getByRole('button', { name: 'Prikaži skrivene' }).waitFor();
  await page.getByRole('link', { name: 'Delovodnik' }).click();
  await page.getByRole('link', { name: `${new Date().getFullYear()}.` }).click();

  await page.getByRole('button', { name: 'Nova stavka' }).click();
  const dialog = page.getByRole('dialog').last();
  await dialog.getByRole('button', { name: 'Dodaj', exact: true }).click();
  await dialog.getByText('Popunite označena polja').waitFor();
  await dialog.getByLabel('Sadržaj').fill('Poziv za vanredni popis');
  const due = dialog.getByRole('textbox', { name: 'Rok izvršenja' });
  await due.fill('31.02.2030.');
  await dialog.getByRole('button', { name: 'Dodaj', exact: true }).click();
  // A day that doesn't exist must not be saved as none.
  await due.and(page.locator(':focus')).waitFor();
  await due.fill('01.01.2030.');
  await dialog.getByRole('button', { name: 'Dodaj', exact: true }).click();
  const entry = page.getByRole('row', { name: 'Poziv za vanredni popis' });
  await entry.getByText('do 01.01.2030.').waitFor();

  expect(await findBarriers(page)).toEqual([]);
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'PDF' }).click();
  expect((await download).suggestedFilename()).toMatch(/^Delovodnik \d{4}\.pdf$/);

  await page.getByRole('link', { name: 'Delovodnik' }).click();
  await page.getByRole('tab', { name: 'Rokovi' }).click();
  const deadline = page.getByRole('row', { name: 'Poziv za vanredni popis' });
  await deadline.getByRole('button', { name: 'Završi' }).click();
  await deadline.waitFor({ state: 'detached' });
  expect(await findBarriers(page)).toEqual([]);
  await page.getByRole('tab', { name: 'Delovodnik' }).click();
  await page.getByRole('link', { name: `${new Date().getFullYear()}.` }).click();
  await entry.getByText('Rešeno').waitFor();
});
