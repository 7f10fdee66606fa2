import { expect } from 'vitest';
import { atOnce, walk } from '#tests/walk.ts';

const gallery = '/dev/components';

walk('an option is found and chosen with the keys alone', async ({ open }) => {
  const page = await open(gallery);
  const unit = page.getByRole('combobox', { name: 'Jedinica mere' });
  const search = page.getByRole('combobox', { name: 'Traži' });

  await unit.press('Enter');
  await search.press('ArrowUp');
  await search.press('ArrowUp');
  await search.press('Enter');
  expect(await unit.innerText()).toContain('kom');

  await unit.press('Enter');
  for (let press = 0; press < 6; press++) await search.press('ArrowDown');
  await search.press('Enter');
  expect(await unit.innerText()).toContain('sat');

  await unit.press('Enter');
  await search.fill('nema je');
  await search.press('Enter');
  await page.getByText('Nema rezultata').waitFor();
  await search.press('Escape');
  expect(await unit.innerText()).toContain('sat');
  expect(await unit.evaluate((element) => element === document.activeElement)).toBe(true);
});

walk('Backspace takes back the last choice, but first the typed letters', async ({ open }) => {
  const page = await open(gallery);
  const cities = page.getByRole('combobox', { name: 'Gradovi' });
  const search = page.getByRole('combobox', { name: 'Traži' });

  await cities.click();
  await search.fill('š');
  await search.press('Backspace');
  expect(await cities.innerText()).toBe('Niš, Vršac');
  await search.press('Backspace');
  expect(await cities.innerText()).toBe('Niš');
  await page.getByRole('option', { name: 'Čačak' }).click();
  expect(await cities.innerText()).toBe('Niš, Čačak');
});

walk('Escape closes the select before the dialog it stands in', async ({ open }) => {
  const page = await open(gallery);
  const dialog = page.getByRole('dialog', { name: 'Izbor u dijalogu' });
  await page.getByRole('button', { name: 'Otvori dijalog' }).click();

  for (const name of ['Grad u dijalogu', 'Valuta u dijalogu']) {
    await page.getByRole('combobox', { name }).click();
    await page.getByRole('listbox').waitFor();
    await page.keyboard.press('Escape');
    await page.getByRole('listbox').waitFor({ state: 'detached' });
    expect(await dialog.isVisible()).toBe(true);
  }
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
});

walk('a service is asked once for quickly typed text, and again after a failure', async ({ open }) => {
  const page = await open(gallery);
  const search = page.getByRole('combobox', { name: 'Traži' });
  const searches = (count: number) => page.getByText(`Broj pretraga: ${count}`).waitFor();

  await page.getByRole('combobox', { name: 'Partner' }).click();
  await page.getByRole('option', { name: 'Vršac Metal' }).waitFor();
  await searches(1);

  await atOnce(page, () => search.pressSequentially('greška'));
  await search.press('Enter');
  await searches(2);
  const fault = page.getByRole('alert').filter({ hasText: 'Partneri nisu učitani' });
  await fault.getByRole('button', { name: 'Pokušaj ponovo' }).click();
  await searches(3);

  await search.fill('panon');
  await page.getByRole('option', { name: 'Panonija Hlad' }).waitFor();
  await search.press('Enter');
  await page.getByRole('button', { name: 'Poništi izbor' }).waitFor();
  await searches(4);
});

walk('a form points at the required select that has no choice', async ({ open }) => {
  const page = await open(gallery);
  const category = page.getByRole('combobox', { name: 'Kategorija PDV' });
  const fault = page.getByRole('alert').filter({ hasText: 'Izaberite jednu' });

  await page.getByRole('button', { name: 'Proveri' }).click();
  await fault.waitFor();
  expect(await category.evaluate((element) => element === document.activeElement)).toBe(true);
  await category.press('Enter');
  await page.getByRole('option', { name: 'Opšta stopa' }).click();
  await fault.waitFor({ state: 'detached' });
});
