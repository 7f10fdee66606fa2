import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import type { DriveWorkspace } from '#contract/drive.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { findHeadlessChromium } from '../../scripts/chromium.mjs';
import { signIn } from '../sign-in.ts';
import { addFolder, fill } from './drive.ts';
import { middleOf, type Figure } from './figure.ts';

const crowded = 10_000;
const dropped = 2000;

/** A crowded folder opens at once, and thousands of files on their way leave the page usable. */
export async function measure(): Promise<Figure[]> {
  const running = await startTemporaryService({ pageFolder: join(import.meta.dirname, '../../build') });
  const browser = await chromium.launch({ executablePath: findHeadlessChromium() });
  try {
    const { address, service } = running;
    const headers = await signIn(address, 'nikola.djukic');
    const company = service.db.one<{ id: string }>(`SELECT id FROM companies WHERE pib = '108734526'`)!;
    const answer = await fetch(`${address}/v1/drive/workspaces`, {
      headers: { ...headers, company_id: company.id }
    });
    const drive = ((await answer.json()) as DriveWorkspace[]).find(({ is_system }) => !is_system)!;
    fill(service.db, drive, addFolder(service.db, drive, 'Sve slike'), 0, crowded);
    addFolder(service.db, drive, 'Prevučeno');

    const context = await browser.newContext({ viewport: { width: 1440, height: 900 }, baseURL: address });
    await context.addInitScript(() => localStorage.setItem('language', 'sr'));
    await context.request.post('/v1/user/login', {
      data: { login: 'nikola.djukic', password: 'velmora2026' }
    });
    const page = await context.newPage();
    await page.goto('/?manual=true');
    await page.getByText('Sava Oprema d.o.o.').click();
    await page.getByRole('link', { name: 'Disk' }).click();
    await page.getByRole('treeitem', { name: 'Sve slike' }).waitFor();
    return [await openCrowded(page), await upload(page)];
  } finally {
    await browser.close();
    await running.stop();
  }
}

async function openCrowded(page: Page): Promise<Figure> {
  const times: number[] = [];
  for (let round = 0; round < 9; round += 1) {
    times.push(await timeToOpen(page, 'Sve slike', 'Faktura'));
    await timeToOpen(page, 'Ugovori', 'Ugovor o');
  }
  const time = middleOf(times);
  return {
    name: 'page: folder with 10,000 items',
    value: `${Math.round(time)} ms`,
    limit: 'first rows after at most 300 ms',
    ok: time <= 300
  };
}

/** Measured within the page, from the click to the first row. */
const timeToOpen = (page: Page, folder: string, firstWords: string) =>
  page.evaluate(
    async ([name, words]) => {
      const entry = [...document.querySelectorAll<HTMLElement>('[role=treeitem]')].find((item) =>
        item.textContent.includes(name)
      );
      const start = performance.now();
      entry?.click();
      while (!document.querySelector('[data-drive-item-id] .name')?.textContent.startsWith(words)) {
        await new Promise(requestAnimationFrame);
      }
      return performance.now() - start;
    },
    [folder, firstWords] as const
  );

async function upload(page: Page): Promise<Figure> {
  await page.getByRole('treeitem', { name: 'Prevučeno' }).click();
  await page.getByRole('heading', { name: 'Prevučeno' }).waitFor();
  const files = Array.from({ length: dropped }, (_, number) => ({
    name: `Beleška ${number}.txt`,
    mimeType: 'text/plain',
    buffer: Buffer.from(`Beleška ${number}`)
  }));
  await page.locator('input[type=file]').first().setInputFiles(files);
  const longest = await page.evaluate(async () => {
    let last = performance.now();
    let longestPause = 0;
    const isRunning = () => !/^Otpremljen/.test(document.querySelector('section strong')?.textContent ?? '');
    while (isRunning()) {
      await new Promise(requestAnimationFrame);
      const now = performance.now();
      longestPause = Math.max(longestPause, now - last);
      last = now;
    }
    return longestPause;
  });
  return {
    name: 'page: uploading 2,000 files',
    value: `${Math.round(longest)} ms`,
    limit: 'stands still for at most 200 ms',
    ok: longest <= 200
  };
}
