import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

walk('a changed requirement makes tasks once it is applied, also beside a colleague', async ({ open }) => {
  const settings = '/rs/company/asset-assurance/rulebooks';
  const page = await open(settings, { user: 'zoran.stojic', theme: 'system' });
  await page.getByText('Lipov gaj nekretnine d.o.o.').first().click();
  await page.goto(settings);
  const save = page.getByRole('button', { name: 'Sačuvaj nacrt' });
  const notice = page.getByRole('textbox', { name: 'Polisa osiguranja: Javi ranije' });

  await notice.fill('0');
  await save.click();
  await page.getByText('Nije sačuvano: popravite označeno.').waitFor();
  await notice.fill('45');
  await page.getByRole('button', { name: 'Dodaj zahteve' }).click();
  const adding = page.getByRole('dialog', { name: 'Dodaj zahteve' });
  await adding.getByRole('checkbox', { name: 'Građevinska dozvola' }).check();
  expect(await findBarriers(page)).toEqual([]);
  await adding.getByRole('button', { name: 'Dodaj', exact: true }).click();

  // A draft asks for nothing, and a colleague's changes to it aren't lost.
  const colleague = await page.context().newPage();
  await colleague.goto(settings);
  await colleague.getByRole('checkbox', { name: 'Energetski pasoš: Jedinica' }).check();
  await colleague.getByRole('button', { name: 'Sačuvaj nacrt' }).click();
  await colleague.getByText('Nacrt je sačuvan u').waitFor();
  await save.click();
  await page.getByText('Neko je u međuvremenu izmenio ovaj spisak').waitFor();
  expect(await notice.inputValue()).toBe('45');
  expect(await page.getByRole('checkbox', { name: 'Energetski pasoš: Jedinica' }).isChecked()).toBe(true);
  expect(await findBarriers(page)).toEqual([]);

  await page.getByRole('button', { name: 'Primeni' }).click();
  await page.getByText('Zahtevi važe.').waitFor();
  await page.getByRole('link', { name: 'Zadaci', exact: true }).last().click();
  await page.getByText('Građevinska dozvola').first().waitFor();
});
