import { join } from 'node:path';
import { PDFDocument, StandardFonts } from '@cantoo/pdf-lib';
import { utils, write } from '@e965/xlsx';
import { chromium, type Page } from 'playwright-core';
import { defaultSamplePassword } from '#service/samples.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { findHeadlessChromium } from '../../scripts/chromium.mjs';
import { middleOf, type Figure } from './figure.ts';

/** How long a document takes from the click on its name until it can be read. */
export async function measure(): Promise<Figure[]> {
  const running = await startTemporaryService({ pageFolder: join(import.meta.dirname, '../../build') });
  const browser = await chromium.launch({ executablePath: findHeadlessChromium() });
  try {
    const context = await browser.newContext({ baseURL: running.address });
    await context.request.post('/v1/user/login', {
      data: { login: 'milica.saric', password: defaultSamplePassword }
    });
    const page = await context.newPage();
    await page.goto('/?manual=true');
    await page.getByText('108734526').click();
    await page.locator('a[href*="/company/drive"]').first().click();
    return [
      await timed(page, 'Uputstvo.pdf', await makePdf(110), 'canvas:not([width="1"])', 1000),
      await timed(page, 'Promet.xlsx', makeSheet(5000, 10), 'tbody tr:nth-child(20)', 3000)
    ];
  } finally {
    await browser.close();
    await running.stop();
  }
}

async function timed(
  page: Page,
  name: string,
  content: Uint8Array,
  shown: string,
  limit: number
): Promise<Figure> {
  const file = { name, mimeType: 'application/octet-stream', buffer: Buffer.from(content) };
  await page.locator('input[type=file]').first().setInputFiles(file);
  const item = page.locator('[data-drive-item-id]', { hasText: name }).first();
  await item.waitFor();
  const times: number[] = [];
  for (let round = 0; round < 5; round += 1) {
    const start = performance.now();
    await item.dblclick();
    const panel = page.locator('[data-panel]:not([inert])');
    await panel.locator(shown).first().waitFor();
    times.push(performance.now() - start);
    await panel.locator('header button').last().click();
    await panel.waitFor({ state: 'detached' });
  }
  const time = middleOf(times);
  return {
    name: `${name} is there to be read`,
    value: `${Math.round(time)} ms`,
    limit: `at most ${limit} ms; ${Math.round(times[0]!)} ms the first time`,
    ok: time <= limit
  };
}

async function makePdf(pages: number) {
  const pdf = await PDFDocument.create();
  const font = await pdf.embedFont(StandardFonts.Helvetica);
  for (let number = 1; number <= pages; number += 1) {
    const page = pdf.addPage([595, 842]);
    for (let line = 0; line < 50; line += 1) {
      page.drawText(`Strana ${number}, red ${line}: garancija, isporuka i cena`, {
        x: 50,
        y: 780 - line * 14,
        size: 10,
        font
      });
    }
  }
  return pdf.save();
}

function makeSheet(rows: number, columns: number) {
  const cells = Array.from({ length: rows }, (_, row) =>
    Array.from({ length: columns }, (_, column) => row * column)
  );
  const book = utils.book_new();
  utils.book_append_sheet(book, utils.aoa_to_sheet(cells), 'Promet');
  return new Uint8Array(write(book, { type: 'array' }) as ArrayBuffer);
}
