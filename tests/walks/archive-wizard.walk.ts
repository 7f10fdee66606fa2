import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

const owner = { user: 'milica.saric', theme: 'system' } as const;
const dialog = (page: Page) => page.getByRole('dialog').last();

async function enter(page: Page) {
  await page.getByText('Sava Oprema d.o.o.').first().click();
  await page.getByRole('link', { name: 'Podešavanja firme' }).waitFor();
}

const focused = (page: Page, name: string) => page.locator('button:focus', { hasText: name }).waitFor();

walk('a file is archived by the keyboard alone', async ({ open }) => {
  const page = await open('/?manual=true', owner);
  await enter(page);
  // This year's book is open.
  const day = `01.01.${new Date().getFullYear()}.`;
  // The browser needs a moment until it tells of its file dialogs.
  const chooser = page.waitForEvent('filechooser');
  await page.keyboard.press('Control+n');
  await focused(page, 'Izaberi fajl');
  await page.keyboard.press('Enter');
  await (
    await chooser
  ).setFiles({
    name: 'Putni nalog 14.txt',
    mimeType: 'text/plain',
    buffer: Buffer.from(`Putni nalog 14\nDatum: ${day}`)
  });
  await focused(page, 'Dalje');
  await dialog(page).getByText('Pročitan').waitFor();
  await page.keyboard.press('Enter');
  // Name, type and date are there already: Enter takes over what is suggested, and leads on.
  await dialog(page).getByText('Zaposleni / Putni nalozi').waitFor();
  expect(await dialog(page).getByRole('textbox', { name: 'Datum dokumenta' }).inputValue()).toBe(day);
  await page.keyboard.press('Enter');
  await focused(page, 'Dalje');
  await page.keyboard.press('Enter');
  await focused(page, 'Arhiviraj');
  await page.keyboard.press('Enter');
  await page.getByText('Dokument je arhiviran').waitFor();
});

walk('paper without a file gets its place, which the next one has already', async ({ open }) => {
  const page = await open('/?manual=true', owner);
  await enter(page);
  for (const [name, isFirst] of [
    ['Popis alata', true],
    ['Popis zaliha', false]
  ] as const) {
    await page.getByRole('button', { name: 'Novi dokument' }).click();
    await page.getByRole('button', { name: 'Arhiviraj dokument Ctrl N' }).click();
    await dialog(page).getByRole('button', { name: 'Nastavi bez fajla' }).click();
    await dialog(page).getByLabel('Naziv').fill(name);
    await dialog(page).getByPlaceholder('Vrsta ili oznaka').fill('popisne');
    await dialog(page).getByRole('option', { name: 'Popisne liste' }).click();
    expect(await findBarriers(page)).toEqual([]);
    await dialog(page).getByRole('button', { name: 'Dalje' }).click();
    if (isFirst) {
      await dialog(page).getByRole('button', { name: 'Podrum' }).click();
      await dialog(page).getByLabel('Orman 3').check();
    }
    expect(await dialog(page).getByLabel('Orman 3').isChecked()).toBe(true);
    expect(await findBarriers(page)).toEqual([]);
    await dialog(page).getByRole('button', { name: 'Arhiviraj' }).click();
    await dialog(page).waitFor({ state: 'detached' });
  }
});

walk('a file of the drive is archived from its menu, and told that its book is closed', async ({ open }) => {
  const page = await open('/?manual=true', owner);
  await enter(page);
  await page.getByRole('link', { name: 'Disk' }).click();
  const file = page.locator('[data-drive-item-id]', { hasText: 'Uputstvo za prijem robe.txt' });
  await file.click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Arhiviraj' }).click();
  await dialog(page).getByText('Uputstvo za prijem robe.txt').waitFor();
  await dialog(page).getByRole('button', { name: 'Dalje' }).click();
  const lastYear = new Date().getFullYear() - 1;
  await dialog(page).getByRole('textbox', { name: 'Datum dokumenta' }).fill(`30.11.${lastYear}.`);
  await dialog(page).getByPlaceholder('Vrsta ili oznaka').fill('pravilnici');
  await dialog(page).getByRole('option').first().click();
  await dialog(page).getByRole('button', { name: 'Dalje' }).click();
  const warning = `Arhivska knjiga za ${lastYear}. godinu je već predata`;
  await page.locator('[role=status]:focus', { hasText: warning }).waitFor();
  await dialog(page).getByRole('button', { name: 'Arhiviraj' }).click();
  await page.getByText('Dokument je arhiviran').waitFor();
  await file.waitFor();
});
