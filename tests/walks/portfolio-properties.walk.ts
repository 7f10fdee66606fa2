import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { loseAnswer, walk } from '#tests/walk.ts';

walk('a building gets a unit, which moves to another one, and both are on the map', async ({ open }) => {
  const page = await open('/', { user: 'zoran.stojic', theme: 'system' });
  await page.getByRole('link', { name: 'Objekti' }).click();
  await page.getByRole('row', { name: /Bulevar 12/ }).waitFor();

  // The answer gets lost on its way; trying again makes no second building.
  const dialog = page.getByRole('dialog');
  await page.getByRole('button', { name: 'Dodaj objekat' }).click();
  await dialog.getByLabel('Naziv').fill('Stari mlin');
  await dialog.getByLabel('Mesto').fill('Vršac');
  await page.route('**/entities', loseAnswer, { times: 1 });
  await dialog.getByRole('button', { name: 'Dodaj objekat' }).click();
  await dialog.getByText('ništa neće nastati dvaput').waitFor();
  await dialog.getByRole('button', { name: 'Dodaj objekat' }).click();
  await page.getByRole('heading', { name: 'Stari mlin', level: 1 }).waitFor();

  await page.getByRole('button', { name: 'Dodaj jedinicu' }).first().click();
  await dialog.getByLabel('Naziv').fill('Lokal 9');
  await dialog.getByRole('button', { name: 'Dodaj jedinicu' }).click();
  await page.getByRole('row', { name: /Lokal 9.*Slobodno/ }).click();
  await page.getByRole('heading', { name: 'Lokal 9', level: 1 }).waitFor();

  await page.getByRole('button', { name: 'Više', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Premesti' }).click();
  await dialog.getByText('Već je ovde').waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await dialog.getByRole('radio', { name: /Magacin Pančevo/ }).check();
  await dialog.getByRole('button', { name: 'Premesti u: Magacin Pančevo' }).click();
  await page.getByRole('link', { name: 'Magacin Pančevo' }).click();
  await page.getByRole('row', { name: /Lokal 9/ }).waitFor();
  expect(await findBarriers(page)).toEqual([]);

  await page.getByRole('link', { name: 'Pregled' }).click();
  const rows = page.getByRole('row', { name: /Stari mlin.*Vršac/ });
  await rows.click();
  expect(await rows.count()).toBe(1);
  expect(await findBarriers(page)).toEqual([]);
  // Its pin is the chosen one, and leads back to the building.
  await page.getByRole('group', { name: 'Mapa objekata' }).getByRole('link', { name: 'Stari mlin' }).click();
  await page.getByText('Još nema jedinica').waitFor();
});
