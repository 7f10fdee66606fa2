import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

const gallery = '/dev/components';

walk('the shared components have no barriers', async ({ open }) => {
  const page = await open(gallery, { theme: 'system' });
  await page.getByRole('heading', { name: 'Data table' }).waitFor();
  expect(await findBarriers(page)).toEqual([]);

  for (const [role, opener, layer] of [
    ['button', /: Početak transporta$/, 'dialog'],
    ['button', 'Više', 'menu'],
    ['button', 'Dijalog', 'dialog'],
    ['button', 'Kalendar', 'dialog'],
    ['combobox', 'Jedinica mere', 'listbox']
  ] as const) {
    await page.getByRole(role, { name: opener, exact: true }).first().click();
    await page.getByRole(layer).waitFor();
    expect(await findBarriers(page, `[role=${layer}]`)).toEqual([]);
    await page.keyboard.press('Escape');
    await page.getByRole(layer).waitFor({ state: 'detached' });
  }

  // Narrow tables show cards, nested rows included.
  await page.setViewportSize({ width: 390, height: 900 });
  await page.getByRole('button', { name: 'Detalji', exact: true }).click();
  await page.getByText('Hidraulična presa HP 60').waitFor();
  expect(await findBarriers(page)).toEqual([]);
});

walk('a date is typed, or chosen with the keys alone', async ({ open }) => {
  const page = await open(gallery);
  const date = page.getByRole('textbox', { name: 'Datum dokumenta' });
  const fault = (words: string) => page.getByRole('alert').filter({ hasText: words });

  await date.fill('31.2.2025');
  await date.press('Enter');
  await fault('Unesite datum').waitFor();
  await date.fill('1.6.25');
  await date.press('Enter');
  await fault('Najkasniji mogući datum je 31.05.2025.').waitFor();
  await date.fill('20/5/25');
  await date.press('Enter');
  expect(await date.inputValue()).toBe('20.05.2025.');

  await page.getByRole('button', { name: /Datum dokumenta$/ }).press('Enter');
  await page.getByRole('grid').waitFor();
  expect(await page.getByRole('button', { name: 'petak, 9. maj' }).isDisabled()).toBe(true);
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('Enter');
  await page.getByRole('grid').waitFor({ state: 'detached' });
  expect(await date.inputValue()).toBe('26.05.2025.');
});

walk('a date with time is put together from day, hour and minute', async ({ open }) => {
  const page = await open(gallery);
  const moment = page.getByRole('textbox', { name: 'Početak transporta' });
  await page.getByRole('button', { name: /: Početak transporta$/ }).click();
  await page.getByRole('button', { name: 'petak, 30. maj' }).click();
  await page.getByRole('group', { name: 'Sati' }).getByRole('button', { name: '07' }).click();
  await page.getByRole('group', { name: 'Minuti' }).getByRole('button', { name: '15' }).click();
  await page.getByRole('button', { name: 'Potvrdi' }).click();
  await page.getByRole('grid').waitFor({ state: 'detached' });
  expect(await moment.inputValue()).toBe('30.05.2025. 07:15');
});

walk('Escape closes the calendar before the dialog it stands in', async ({ open }) => {
  const page = await open(gallery);
  await page.getByRole('button', { name: 'Dijalog', exact: true }).click();
  await page.getByRole('button', { name: /: Dan$/ }).click();
  await page.getByRole('grid').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('grid').waitFor({ state: 'detached' });
  expect(await page.getByRole('dialog', { name: 'Novi podsetnik' }).isVisible()).toBe(true);
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
});

walk('a list that became shorter shows its last page', async ({ open }) => {
  const page = await open(gallery);
  const pages = page.getByRole('group', { name: 'Stranice' }).first();
  await pages.getByRole('button', { name: 'Poslednja stranica' }).click();
  await pages.getByText('201–214 od 214').waitFor();
  await page.getByRole('button', { name: 'Promeni ukupno' }).click();
  await pages.getByText('21–30 od 30').waitFor();
});
