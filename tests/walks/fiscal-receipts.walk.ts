import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { expect } from 'vitest';
import { drawCode } from '#service/fiscal-receipts/photo.double.ts';
import { writeVerificationAddress } from '#service/fiscal-receipts/verification.ts';
import { walk } from '#tests/walk.ts';

const rows = (page: Page) => page.locator('tr[data-row]');

async function enter(open: (path: string, options: object) => Promise<Page>, path: string) {
  const page = await open('/', { user: 'nikola.djukic' });
  await page.waitForURL('**/company/**');
  await page.goto(path);
  return page;
}

/** A receipt on a table, photographed a little askew. */
async function photograph(total: number) {
  const address = writeVerificationAddress({
    pfr_number: '7KXQ2M4P-7KXQ2M4P-999001',
    total_amount: total,
    issued_at: new Date().toISOString(),
    buyer_raw: '10:108734526'
  });
  const code = await drawCode(address, 600);
  return sharp({ create: { width: 1200, height: 1000, channels: 3, background: '#cfc8ba' } })
    .composite([{ input: code, left: 300, top: 180 }])
    .rotate(-7, { background: '#777' })
    .jpeg()
    .toBuffer();
}

walk('a photo becomes a receipt, which gets its warranty and stands among the others', async ({ open }) => {
  const page = await enter(open, '/rs/company/fiscal-receipts');
  // On the first of a month it has no receipts yet.
  await page.getByRole('group', { name: 'Period' }).getByRole('button').nth(1).click();
  await page.getByRole('menuitem', { name: 'Sve vreme' }).click();
  await rows(page).first().waitFor();

  await page.getByRole('button', { name: 'Dodaj račun' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.locator('input[type=file]').setInputFiles({
    name: 'beleska.txt',
    mimeType: 'text/plain',
    buffer: Buffer.from('Kupiti toner')
  });
  await dialog.getByRole('button', { name: 'Dodaj račun' }).click();
  await dialog.getByText('nije prepoznat fiskalni račun').waitFor();
  const photo = await photograph(7_654_321);
  await dialog
    .locator('input[type=file]')
    .setInputFiles({ name: 'IMG_20.jpg', mimeType: 'image/jpeg', buffer: photo });
  await dialog.getByText('Izabrano: IMG_20.jpg').waitFor();
  await dialog.getByRole('button', { name: 'Dodaj račun' }).click();
  await dialog.waitFor({ state: 'detached' });

  // The shop is known by its earlier receipts.
  const receipt = page.getByRole('region', { name: 'Gvožđara Čekić PR' });
  await receipt.getByText('76.543,21').waitFor();
  await receipt.getByAltText('QR').waitFor();
  await receipt.getByRole('button', { name: 'Garancija' }).click();
  await receipt.getByLabel('Trajanje, u godinama').fill('0');
  await receipt.getByRole('button', { name: 'Sačuvaj' }).click();
  await receipt.getByText('Upišite od 1 do 30 godina.').waitFor();
  await receipt.getByLabel('Trajanje, u godinama').fill('3');
  await receipt.getByRole('button', { name: 'Sačuvaj' }).click();
  await receipt.getByRole('button', { name: 'Garancija 3 godine' }).waitFor();
  await rows(page).filter({ hasText: '76.543,21' }).getByText('3 god.').waitFor();

  await page.getByRole('tab', { name: 'Garancije' }).click();
  await page.getByRole('heading', { name: 'Aktivne garancije' }).waitFor();
  await page.getByText('76.543,21').first().waitFor();
  await page.getByRole('button', { name: /Klima uređaj.*za 2 dana/ }).waitFor();
});

walk('marks, months and links work without opening or losing anything', async ({ open, order, running }) => {
  const page = await enter(open, '/rs/company/fiscal-receipts');
  await page.getByRole('button', { name: 'Prethodni mesec' }).click();
  const first = rows(page).filter({ hasText: 'Pumpa Jarčina 3' }).first();
  const mark = first.getByRole('button', { name: 'Označi kao garanciju' });
  await mark.waitFor();
  await order({ method: 'PUT', path: '/fiscal-receipts', kind: 'error', status: 503 });
  await mark.click();
  await page.getByText('Garancija nije sačuvana').waitFor();
  await mark.click();
  await first.getByRole('button', { name: 'Ukloni oznaku garancije' }).waitFor();
  expect(await page.getByAltText('QR').count()).toBe(0);

  const sum = page.locator('footer dd').last();
  const before = await sum.textContent();
  await page.getByRole('button', { name: 'Prethodni mesec' }).click();
  await expect.poll(() => sum.textContent()).not.toBe(before);
  expect(await page.getByRole('button', { name: 'Sledeći mesec' }).isEnabled()).toBe(true);

  const { id } = running.service.db.one<{ id: string }>(
    "SELECT id FROM fiscal_receipts WHERE vendor_name = 'Servis Guma Točak'"
  )!;
  await page.goto(`/rs/company/fiscal-receipts?fiscalReceiptId=${id}`);
  await page.getByRole('region', { name: 'Servis Guma Točak' }).getByAltText('QR').waitFor();
  await expect.poll(() => new URL(page.url()).search).toBe('');
});
