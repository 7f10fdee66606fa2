import { join } from 'node:path';
import { PDFDocument, StandardFonts } from '@cantoo/pdf-lib';
import { utils, write } from '@e965/xlsx';
import { strToU8, zipSync } from 'fflate';
import { chromium, type Page } from 'playwright-core';
import { defaultSamplePassword } from '#service/samples.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { findHeadlessChromium } from '../../scripts/chromium.mjs';
import { middleOf, type Figure } from './figure.ts';

/** How long a document takes from the click until it can be read, or edited. */
export async function measure(): Promise<Figure[]> {
  const running = await startTemporaryService({ pageFolder: join(import.meta.dirname, '../../build') });
  const browser = await chromium.launch({ executablePath: findHeadlessChromium() });
  try {
    const context = await browser.newContext({ baseURL: running.address });
    await context.addInitScript(() => localStorage.setItem('language', 'sr'));
    await context.request.post('/v1/user/login', {
      data: { login: 'milica.saric', password: defaultSamplePassword }
    });
    const page = await context.newPage();
    await page.goto('/?manual=true');
    await page.getByText('108734526').click();
    await page.locator('a[href*="/company/drive"]').first().click();
    return [
      await timed(page, 'Uputstvo.pdf', await makePdf(110), 'canvas:not([width="1"])', 1000),
      await timed(page, 'Promet.xlsx', makeSheet(5000, 10), 'tbody tr:nth-child(20)', 3000),
      await timed(page, 'Ugovor.docx', makeText(3), '[role=toolbar]', 2000, 'edited'),
      await timed(page, 'Promet 2.xlsx', makeSheet(5000, 10), '[role=toolbar]', 3000, 'edited')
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
  limit: number,
  purpose: 'read' | 'edited' = 'read'
): Promise<Figure> {
  const file = { name, mimeType: 'application/octet-stream', buffer: Buffer.from(content) };
  await page.locator('input[type=file]').first().setInputFiles(file);
  const item = page.locator('[data-drive-item-id]', { hasText: name }).first();
  await item.waitFor();
  const times: number[] = [];
  for (let round = 0; round < 5; round += 1) {
    const panel = page.locator('[data-panel]:not([inert])');
    const edit = panel.getByRole('button', { name: 'Uredi', exact: true });
    if (purpose === 'edited') {
      await item.dblclick();
      await edit.waitFor();
    }
    const start = performance.now();
    await (purpose === 'edited' ? edit.click() : item.dblclick());
    await panel.locator(shown).first().waitFor();
    times.push(performance.now() - start);
    await panel.getByRole('button', { name: 'Zatvori', exact: true }).click();
    await panel.waitFor({ state: 'detached' });
  }
  const time = middleOf(times);
  return {
    name: `${name} is there to be ${purpose}`,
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

function makeText(pages: number) {
  const main = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml';
  const schemas = 'http://schemas.openxmlformats.org';
  const line = '<w:r><w:t>Zakupac plaća zakupninu do petog u mesecu, na račun zakupodavca.</w:t></w:r>';
  const parts = {
    '[Content_Types].xml': `<Types xmlns="${schemas}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/word/document.xml" ContentType="${main}"/></Types>`,
    '_rels/.rels': `<Relationships xmlns="${schemas}/package/2006/relationships"><Relationship Id="rId1" Type="${schemas}/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/></Relationships>`,
    'word/document.xml': `<w:document xmlns:w="${schemas}/wordprocessingml/2006/main"><w:body>${`<w:p>${line}</w:p>`.repeat(pages * 40)}</w:body></w:document>`
  };
  return zipSync(Object.fromEntries(Object.entries(parts).map(([name, text]) => [name, strToU8(text)])));
}

function makeSheet(rows: number, columns: number) {
  const cells = Array.from({ length: rows }, (_, row) =>
    Array.from({ length: columns }, (_, column) => row * column)
  );
  const book = utils.book_new();
  utils.book_append_sheet(book, utils.aoa_to_sheet(cells), 'Promet');
  return new Uint8Array(write(book, { type: 'array' }) as ArrayBuffer);
}
