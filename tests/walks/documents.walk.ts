import { text } from 'node:stream/consumers';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { PDFDocument, StandardFonts } from '@cantoo/pdf-lib';
import sharp from 'sharp';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

/** Puts files into the drive and opens them beside the list. */
async function openDrive(open: (path: string, options: { user: string; theme: 'system' }) => Promise<Page>) {
  const page = await open('/?manual=true', { user: 'milica.saric', theme: 'system' });
  await page.getByText('108734526').click();
  await page.getByRole('link', { name: 'Disk' }).click();
  const item = (name: string) => page.locator('[data-drive-item-id]', { hasText: name }).first();
  await item('Ugovori').waitFor();
  const panel = page.locator('[data-panel]:not([inert])');
  return {
    page,
    panel,
    async show(name: string, content: Uint8Array | string) {
      const file = { name, mimeType: 'application/octet-stream', buffer: Buffer.from(content) };
      await page.locator('input[type=file]').first().setInputFiles(file);
      await item(name).dblclick();
      await panel.getByRole('heading', { name, level: 2 }).waitFor();
    }
  };
}

async function makePdf(pages: number) {
  const pdf = await PDFDocument.create();
  const font = await pdf.embedFont(StandardFonts.Helvetica);
  for (let number = 1; number <= pages; number += 1) {
    const page = pdf.addPage([595, 842]);
    page.drawText(number === 40 ? 'Otkazni rok je 90 dana.' : `Strana ${number}`, {
      x: 60,
      y: 700,
      size: 20,
      font
    });
  }
  return pdf.save();
}

walk('a long PDF is read, searched and turned, though few of its pages are drawn', async ({ open }) => {
  const { page, panel, show } = await openDrive(open);
  await show('Zakup.pdf', await makePdf(60));
  const drawn = panel.locator('[role=document] canvas:not([width="1"])');
  await drawn.first().waitFor();
  await panel.getByText('Strana 1', { exact: true }).waitFor({ state: 'attached' });

  await panel.getByRole('button', { name: 'Pronađi' }).click();
  await panel.getByRole('searchbox').fill('otkazni rok');
  await panel.getByText('1 / 1', { exact: true }).waitFor();
  await panel.getByRole('region', { name: 'Strana 40 od 60' }).waitFor();
  await expect.poll(() => panel.locator('[role=document] canvas').count()).toBeLessThan(8);
  await page.keyboard.press('Escape');
  await expect.poll(() => panel.getByLabel('Strana', { exact: true }).inputValue()).toBe('40');

  await panel.getByRole('button', { name: 'Prikaz' }).click();
  await page.getByRole('menuitem', { name: 'Okreni' }).click();
  await expect
    .poll(async () => {
      const box = await panel.getByRole('region', { name: 'Strana 40 od 60' }).boundingBox();
      return box && box.width > box.height;
    })
    .toBe(true);
  expect(await findBarriers(page, '[data-panel]')).toEqual([]);
});

walk('a company opens what it has: tables, pictures, texts and envelopes', async ({ open }) => {
  const { panel, show } = await openDrive(open);
  await show('Cene.csv', 'Šifra;Cena\n0012;1.200,50\n');
  await panel.getByRole('cell', { name: '0012' }).waitFor();

  const picture = sharp({ create: { width: 30, height: 40, channels: 3, background: 'teal' } });
  await show('Skenirano.tiff', await picture.tiff().toBuffer());
  await expect
    .poll(() =>
      panel
        .getByRole('img', { name: 'Skenirano.tiff' })
        .evaluate((image: HTMLImageElement) => image.naturalHeight)
    )
    .toBe(40);

  const pdf = Buffer.from(await makePdf(1)).toString('base64');
  await show(
    'Koverta.xml',
    `<env:Envelope xmlns:env="urn:e"><env:DocumentHeader><env:DocumentPdf>${pdf}</env:DocumentPdf></env:DocumentHeader><Iznos valuta="RSD">1200</Iznos></env:Envelope>`
  );
  await panel.locator('canvas:not([width="1"])').first().waitFor();
  await panel.getByRole('tab', { name: 'XML' }).click();
  await panel.getByRole('button', { name: '1 atribut' }).last().click();
  await panel.getByText('"RSD"').waitFor();

  await show('Pokvaren.pdf', 'ovo nije PDF');
  await panel.getByText('Fajl je oštećen').waitFor();
  const download = panel.page().waitForEvent('download');
  await panel.getByRole('button', { name: 'Preuzmi original' }).click();
  expect(await text(await (await download).createReadStream())).toBe('ovo nije PDF');
});

walk('a document that could not be loaded says so, and loads when asked again', async ({ open }) => {
  const { page, panel, show } = await openDrive(open);
  await page.route('**/download', (route) => route.fulfill({ status: 500, json: {} }), { times: 1 });
  await show('Beleška.txt', 'Poziv u 10');
  await panel.getByText('HTTP 500').waitFor();
  await panel.getByRole('button', { name: 'Pokušaj ponovo' }).click();
  await panel.getByText('Poziv u 10').waitFor();
});
