import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

const owner = { user: 'milica.saric', theme: 'system' } as const;

async function openMail(open: (path: string, options: typeof owner) => Promise<Page>) {
  const page = await open('/?manual=true', owner);
  await page.getByText('108734526').click();
  await page.getByRole('link', { name: 'E-pošta' }).click();
  await page.getByText('Faktura ŠT-131/26').waitFor();
  return page;
}

walk('documents from mail go into the drive', async ({ open }) => {
  const page = await openMail(open);
  await page.getByRole('button', { name: 'Primljeno' }).click();
  await page.getByRole('link', { name: 'Dokumenti iz poruka' }).click();
  const row = (name: string) => page.getByRole('row', { name });

  await row('Faktura ŠT-131-26.pdf').getByRole('button', { name: 'Sačuvaj' }).click();
  await page.getByText('Sačuvano u: Disk firme / Računi dobavljača').waitFor();

  await row('skan0042.pdf').getByRole('button', { name: 'Izaberite fasciklu' }).click();
  const folders = page.getByRole('dialog', { name: 'Izaberite fasciklu' });
  await folders.getByText('Ugovori').click();
  await folders.getByRole('button', { name: 'Sačuvaj ovde' }).click();
  await row('skan0042.pdf').waitFor({ state: 'detached' });

  await row('Izvod 118.pdf').getByRole('button', { name: 'Odbij' }).click();
  await row('Izvod 118.pdf').waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Sačuvano 2' }).click();
  await row('skan0042.pdf').getByText('Disk firme / Ugovori').waitFor();
  expect(await findBarriers(page)).toEqual([]);
});

walk('a conversation becomes a rule, which is tried before it is saved', async ({ open }) => {
  const page = await openMail(open);
  await page.getByText('Faktura ŠT-131/26').click();
  await page.getByRole('button', { name: 'Predloži pravilo' }).click();
  await page.getByRole('heading', { name: 'Novo pravilo' }).waitFor();

  await page.getByRole('button', { name: 'Izmeni: Koje poruke' }).click();
  await page.getByRole('button', { name: 'Dodaj uslov' }).click();
  await page.getByRole('button', { name: 'Dalje' }).click();
  await page.getByText('Unesite vrednost u označeno polje.').waitFor();
  await page.getByRole('textbox', { name: 'Vrednost' }).last().fill('transport');
  expect(await findBarriers(page)).toEqual([]);
  await page.getByRole('button', { name: 'Dalje' }).click();
  await page.getByRole('button', { name: 'Dalje' }).click();
  await page.getByRole('button', { name: 'Probaj na postojećim porukama' }).click();
  await page.getByText(/pravilo bi uhvatilo 1\./).waitFor();
  await page.getByLabel('Ime pravila').fill('Prevoz');
  await page.getByRole('button', { name: 'Sačuvaj pravilo' }).click();

  const isOn = page.getByRole('switch', { name: 'Prevoz' });
  await isOn.click();
  await page.getByText('Pravilo miruje').waitFor();
  expect(await isOn.getAttribute('aria-checked')).toBe('false');
});

walk('a mailbox of Gmail brings only what was chosen', async ({ open }) => {
  const page = await openMail(open);
  await page.getByTitle('Izaberite sandučić').click();
  await page.getByRole('button', { name: 'Podešavanja sandučića' }).last().click();
  const dialog = page.getByRole('dialog', { name: 'Podešavanja sandučića' });
  await dialog.getByText('Samo izabrano').click();
  await dialog.getByRole('button', { name: 'Sačuvaj' }).click();
  await dialog.getByText('Izaberite bar jednu kategoriju ili oznaku.').first().waitFor();
  await dialog.getByText('Obaveštenja').click();
  await dialog.getByRole('button', { name: 'Sačuvaj' }).click();
  await page.getByText('Sandučić je sačuvan').waitFor();

  await page.getByTitle('Izaberite sandučić').click();
  await page.getByRole('button', { name: 'racuni@savaoprema.rs' }).click();
  await page.getByText('Izvod broj 118').waitFor();
  await page.getByText('Katalog za oktobar').waitFor({ state: 'detached' });
});
