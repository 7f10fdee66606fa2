import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { loseAnswer, walk } from '#tests/walk.ts';

walk('a company copies files from OneDrive, and lets its directory in', async ({ open }) => {
  const page = await open('/rs/company/integrations/microsoft365', {
    user: 'milica.saric',
    theme: 'system'
  });
  await page.getByText('Sava Oprema d.o.o.').first().click();
  await page.getByRole('row', { name: 'Ponude' }).click();
  await page.getByRole('row', { name: /Cenovnik ventila/ }).click();
  const choice = page.getByRole('dialog', { name: 'Prenesi na disk' });
  await choice.getByRole('treeitem', { name: 'Ugovori' }).click();
  // After a lost answer, pressing again is safe.
  await page.route('**/import', loseAnswer, { times: 1 });
  const copy = choice.getByRole('button', { name: 'Prenesi ovde' });
  await copy.click();
  await page.getByText('Ne zna se da li je uspelo').waitFor();
  await copy.click();
  await page.getByText('Cenovnik ventila 2026.xlsx je na disku').waitFor();
  expect(await findBarriers(page)).toEqual([]);

  await page.getByRole('tab', { name: 'Ljudi' }).click();
  await page.getByRole('button', { name: 'Dodaj ulogu' }).click();
  await page.keyboard.type('Magacin');
  await page.getByRole('combobox', { name: 'Uloga u Velmori 4' }).click();
  await page.getByRole('option', { name: 'Odobravanje' }).click();
  expect(await findBarriers(page)).toEqual([]);
  await page.getByRole('button', { name: 'Sačuvaj' }).click();
  await page.getByText('Organizacija i uloge su sačuvane').waitFor();
  await page.getByRole('button', { name: 'Napravi nov ključ' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Napravi nov ključ' }).click();
  await page.getByRole('textbox', { name: 'Ključ' }).waitFor();
  await page.getByRole('button', { name: 'Proveri' }).click();
  await page.getByText('Ključ radi').waitFor();

  await page.getByRole('tab', { name: 'Teams' }).click();
  await page.getByRole('switch').click();
  await page.getByText('Upišite adresu kanala').waitFor();
  expect(await findBarriers(page)).toEqual([]);
});
