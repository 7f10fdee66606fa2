import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { walk } from '#tests/walk.ts';

const user = 'milica.saric';

async function openSettings(page: Page, subtab: string) {
  await page.getByText('Sava Oprema d.o.o.').first().click();
  await page.waitForURL('**/company/**');
  await page.goto(`/company/settings?tab=invoices&subtab=${subtab}`);
}

/** A picture of the given size, made in the page. */
const makePicture = (page: Page, width: number, height: number) =>
  page.evaluate(
    ([wide, high]) => {
      const canvas = document.createElement('canvas');
      [canvas.width, canvas.height] = [wide, high];
      canvas.getContext('2d')?.fillRect(0, 0, wide, high / 2);
      return canvas.toDataURL('image/png').split(',')[1]!;
    },
    [width, height] as const
  );

walk('a company chooses how its invoices look', async ({ open, running }) => {
  const page = await open('/', { user });
  await openSettings(page, 'invoice-style');

  const templates = page.getByRole('radiogroup', { name: 'Šablon' });
  await templates.getByRole('radio', { name: 'Klasični' }).press('End');
  const last = templates.getByRole('radio', { name: 'Reprezentativni' });
  expect(await last.isChecked()).toBe(true);
  expect(await last.evaluate((radio) => radio === document.activeElement)).toBe(true);
  await last.press('ArrowRight');
  expect(await templates.getByRole('radio', { name: 'Poslovni' }).isChecked()).toBe(true);

  await page.getByRole('radio', { name: 'Memorandum' }).click();
  const chooser = page.locator('input[type=file]').first();
  await chooser.setInputFiles({ name: 'a.gif', mimeType: 'image/gif', buffer: Buffer.from('GIF89a') });
  await page.getByText('Izaberite sliku u formatu PNG ili JPEG').waitFor();
  await chooser.setInputFiles({
    name: 'memorandum.png',
    mimeType: 'image/png',
    buffer: Buffer.from(await makePicture(page, 3000, 600), 'base64')
  });
  const stored = page.getByRole('img', { name: 'Slika memoranduma' });
  await stored.waitFor();
  expect(await stored.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(2000);
  await page.locator('canvas.shown').waitFor();

  await page.getByRole('button', { name: 'Sačuvaj' }).click();
  await page.getByText('Podešavanja su sačuvana').waitFor();
  const { style } = running.service.db.one<{ style: string }>(
    `SELECT invoice_style AS style FROM companies WHERE name = 'Sava Oprema d.o.o.'`
  )!;
  expect(JSON.parse(style)).toMatchObject({
    template_id: 'business',
    font_family: 'inter',
    header_mode: 'letterhead'
  });
});

walk('numbers follow the pattern that was put together', async ({ open }) => {
  const page = await open('/', { user });
  await openSettings(page, 'numbering');

  const pattern = page.getByRole('list', { name: 'Sastav broja' });
  await pattern.getByRole('button', { name: 'Ukloni: Redni broj' }).click();
  await page.getByText('Bez rednog broja bi sve fakture imale isti broj.').waitFor();
  await page.getByRole('button', { name: 'Redni broj', exact: true }).click();
  // By mouse to the front, by key one place back.
  const counter = pattern.getByRole('listitem').filter({ hasText: 'Redni broj' });
  await counter.dragTo(pattern.getByRole('listitem').first(), { targetPosition: { x: 2, y: 10 } });
  await pattern.getByRole('button', { name: 'Pomeri: Redni broj' }).press('ArrowRight');
  await page.getByRole('textbox', { name: 'Prefiks: Avansna faktura' }).fill('AV/');
  const year = new Date().getFullYear();
  await page.getByText(`AV/0001${year}-`).waitFor();

  await page.getByRole('tab', { name: 'Izgled faktura' }).click();
  await page.getByRole('dialog', { name: 'Izmene nisu sačuvane' }).getByText('Nastavi uređivanje').click();
  await page.getByRole('button', { name: 'Sačuvaj' }).click();
  await page.getByText('Podešavanja su sačuvana').waitFor();
  await page.reload();
  await page.getByText(`AV/0001${year}-`).waitFor();
});
