import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { pdfFile } from '#service/drive/sample-files.ts';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

type Open = (path: string, options?: { user?: string; width?: number; theme?: 'system' }) => Promise<Page>;

async function openTask(open: Open, user: string, name: string) {
  const page = await open('/', { user, theme: 'system' });
  await page.getByRole('link', { name: 'Zadaci' }).click();
  await page.getByRole('row', { name }).first().click();
  await page.getByRole('heading', { name, level: 2 }).waitFor();
  return page;
}

const written = (inDays: number) =>
  `${new Date(Date.now() + inDays * 86_400_000).toISOString().slice(0, 10).split('-').reverse().join('.')}.`;

walk('a policy that has run out is asked for, sent by a stranger and accepted', async ({ open }) => {
  const page = await openTask(open, 'zoran.stojic', 'Polisa osiguranja više ne važi');
  // Their number comes after the page.
  const waiting = page.getByRole('link', { name: /^Zadaci\D*\d/ });
  const before = Number(/\d+/.exec(await waiting.innerText())?.[0]);
  await page.getByRole('button', { name: 'Zatraži' }).click();
  await page.getByRole('textbox', { name: 'E-pošta' }).fill('jovana@stit.example');
  await page.getByRole('textbox', { name: 'Ime primaoca' }).fill('Jovana Perić');
  await page.getByRole('button', { name: 'Pošalji zahtev' }).click();
  const link = page.getByRole('textbox', { name: 'Link koji je primalac dobio' });
  const address = new URL(await link.inputValue()).pathname;
  expect(await findBarriers(page)).toEqual([]);

  const stranger = await open(address, { width: 390, theme: 'system' });
  await stranger.getByRole('heading', { name: /^Polisa osiguranja/ }).waitFor();
  const { bytes } = await pdfFile([
    'Polisa osiguranja imovine',
    'Osigurani objekat: Luka Dunav 5, 26000 Pančevo',
    `Osiguranje traje od ${written(-1)} do ${written(364)} u 24:00 časa.`
  ]);
  const name = 'Nova polisa osiguranja magacina, potpisana.pdf';
  const file = { name, mimeType: 'application/pdf', buffer: Buffer.from(bytes) };
  await stranger.locator('input[type=file]').setInputFiles(file);
  // However long its name is, the file can be taken out again.
  const remove = await stranger.getByRole('button', { name: 'Ukloni' }).boundingBox();
  expect(remove!.x + remove!.width).toBeLessThan(390);
  expect(await findBarriers(stranger)).toEqual([]);
  await stranger.getByRole('button', { name: 'Pošalji dokument' }).click();
  await stranger.getByText(`Fajl „${name}“ je stigao.`).waitFor();

  // It shows by itself, at the latest when the user comes back to the window.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await page.getByRole('button', { name: 'Prihvati' }).click();
  await page.getByText('Prihvaćen').waitFor();
  await expect.poll(async () => Number(/\d+/.exec(await waiting.innerText())?.[0])).toBe(before - 1);
  await page.getByRole('tab', { name: /Završeni/ }).click();
  await page.getByRole('row', { name: 'Polisa osiguranja više ne važi' }).waitFor();

  await stranger.reload();
  await stranger.getByRole('heading', { name: 'Ovaj link više ne važi' }).waitFor();
});

walk('two people on one task hear of each other, and nothing that was typed is lost', async ({ open }) => {
  const task = 'Energetski pasoš uskoro ističe';
  const zoran = await openTask(open, 'zoran.stojic', task);
  const jelena = await openTask(open, 'jelena.peric', task);
  const commentOf = (page: Page) => page.getByRole('textbox', { name: 'Komentar' });
  await jelena.getByRole('button', { name: 'Reši', exact: true }).click();
  await commentOf(jelena).fill('Novi pasoš je kod upravnika.');
  await commentOf(zoran).fill('Zvao sam procenitelja.');
  await commentOf(zoran).press('Enter');
  await zoran.getByText('Zvao sam procenitelja.').waitFor();

  const end = jelena.getByRole('button', { name: 'Reši zadatak' });
  await end.click();
  await jelena.getByRole('button', { name: 'Prikaži novo stanje' }).click();
  await jelena.getByText('Zvao sam procenitelja.').waitFor();
  expect(await commentOf(jelena).inputValue()).toBe('Novi pasoš je kod upravnika.');
  await end.click();
  await jelena.getByText('Rešen: Novi pasoš je kod upravnika.').waitFor();

  // The source opens in the drive, and the way back leads to the task.
  await zoran.getByRole('link', { name: 'Energetski pasoš, Bulevar 12.pdf' }).last().click();
  await zoran.waitForURL(({ pathname, search }) => pathname.endsWith('/drive') && !/driveOpen/.test(search));
  await zoran.goBack();
  await zoran.getByRole('heading', { name: task, level: 2 }).waitFor();
});
