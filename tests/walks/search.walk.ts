import { expect } from 'vitest';
import { walk } from '#tests/walk.ts';

const user = 'nikola.djukic';

walk('documents are found by their text, and a question is understood', async ({ open, order }) => {
  const page = await open('/', { user });
  await page.waitForURL('**/company/**');
  await page.getByRole('button', { name: /^Traži/ }).waitFor();
  await page.keyboard.press('Control+k');
  const field = page.getByRole('combobox', { name: 'Tražite dokumente' });

  await field.fill('z');
  await page.getByText('Unesite bar dva slova.').waitFor();
  await field.fill('elektromotor');
  const hit = page.getByRole('option', { name: /Račun 2026-118 Dunav Elektro/ });
  await hit.getByText('Elektromotor', { exact: true }).waitFor();

  // An outage isn't an empty list, and trying again is enough.
  await order({ method: 'GET', path: '/drive/search', kind: 'error', status: 500 });
  await field.fill('ugovor o zakupu');
  await page.getByText(/^Pretraga nije uspela/).waitFor();
  await page.getByRole('button', { name: 'Pokušaj ponovo' }).click();
  await page.getByRole('option', { name: /Ugovor o zakupu magacina/ }).waitFor();

  await field.fill('računi preko 100.000');
  await field.press('Enter');
  await page.getByText('Iznos: od 100.000').waitFor();
  const answers = page.getByRole('option');
  await answers.first().waitFor();
  expect(await answers.count()).toBe(1);

  await page.getByRole('combobox').press('ArrowDown');
  await page.getByRole('combobox').press('Enter');
  await page.getByRole('heading', { name: 'Račun 2026-118 Dunav Elektro.pdf' }).waitFor();
  await page.getByRole('search').waitFor({ state: 'detached' });
});
