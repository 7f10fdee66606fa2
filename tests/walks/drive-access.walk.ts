import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

const user = 'milica.saric';

async function openDrive(
  open: (path: string, options: { user: string; theme: 'system' }) => Promise<Page>,
  path = '/company/drive'
) {
  const page = await open('/', { user, theme: 'system' });
  await page.getByText('Sava Oprema d.o.o.').first().click();
  await page.waitForURL('**/company/**');
  await page.goto(`/rs${path}`);
  return page;
}

const choose = async (page: Page, item: string, deed: string) => {
  await page.getByRole('row', { name: item }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: deed, exact: true }).click();
};

walk('a file is shared by a link with a password, and the link is withdrawn', async ({ open }) => {
  const page = await openDrive(open);
  await choose(page, 'Cenovnik 2026.xlsx', 'Podeli');
  const dialog = page.getByRole('dialog', { name: 'Podeli dokument' });
  // A message that was begun isn't lost unasked, even from behind the other tab.
  await dialog.getByRole('tab', { name: 'E-pošta' }).click();
  await dialog.getByRole('textbox', { name: 'Poruka' }).fill('Cene važe do petka');
  await dialog.getByRole('tab', { name: 'Link' }).click();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Nastavi uređivanje' }).click();
  await dialog.getByText('Traži lozinku').click();
  await dialog.getByRole('button', { name: 'Napravi link' }).click();
  await dialog.getByText('Lozinka mora imati bar četiri znaka.').waitFor();
  await dialog.getByRole('textbox', { name: 'Lozinka' }).fill('plavi-most');
  await dialog.getByRole('button', { name: 'Napravi link' }).click();
  expect(await dialog.getByRole('textbox', { name: 'Link za deljenje' }).inputValue()).toMatch(
    /\/s\/[\w-]{20,}$/
  );
  await dialog.getByText('Traži se').waitFor();
  await dialog.getByRole('button', { name: 'Zatvori' }).last().click();

  await page.getByRole('button', { name: 'Upravljanje diskom' }).click();
  await page.getByRole('menuitem', { name: 'Deljeni linkovi' }).click();
  // The drive has a row of that name, too.
  await page.getByRole('heading', { level: 1, name: 'Deljeni linkovi' }).waitFor();
  const links = page.getByRole('row', { name: /Cenovnik 2026\.xlsx/ });
  await links.first().waitFor();
  const before = await links.count();
  await links.first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Povuci link' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Povuci link' }).click();
  await page.getByText('Link je povučen').waitFor();
  await expect.poll(() => links.count()).toBe(before - 1);
});

walk('a colleague gets a folder, more rights, and loses them', async ({ open }) => {
  const page = await openDrive(open);
  await choose(page, 'Izveštaji', 'Ko ima pristup');
  const dialog = page.getByRole('dialog', { name: 'Pristup u firmi' });
  await dialog.getByRole('combobox', { name: /^Ko\b/ }).click();
  await page.getByRole('option', { name: /Nikola Đukić/ }).click();
  await dialog.getByRole('button', { name: 'Dodaj' }).click();
  const right = dialog.getByRole('combobox', { name: 'Pravo: Nikola Đukić' });
  await right.click();
  await page.getByRole('option', { name: 'Menja', exact: true }).click();
  await expect.poll(() => right.textContent()).toContain('Menja');
  await dialog.getByRole('button', { name: 'Ukloni pristup: Nikola Đukić' }).click();
  const question = page.getByRole('dialog', { name: 'Ukloniti pristup?' });
  await question.getByRole('button', { name: 'Ukloni pristup' }).click();
  await right.waitFor({ state: 'detached' });
});

walk('a deleted drive comes back with its files', async ({ open }) => {
  const page = await openDrive(open, '/company/drive?driveView=storage');
  await page.getByRole('button', { name: 'Vrati disk' }).click();
  await page.getByText('Nema obrisanih diskova.').waitFor();
  await page.getByRole('cell', { name: 'Projekat Niš' }).waitFor();
});

walk('the archive’s page opens what its address names, and keeps a place of its own', async ({ open }) => {
  const page = await openDrive(open, '/company/archive');
  await page.getByRole('rowheader', { name: 'Ranije' }).waitFor();
  await page.getByRole('treeitem', { name: /Izveštaji/ }).click();
  await page.getByRole('row', { name: /Popis opreme/ }).click();
  await page.getByRole('complementary', { name: 'Podaci' }).getByText('text/csv').waitFor();

  await page.goBack();
  await page.getByRole('row', { name: /Cenovnik 2026/ }).waitFor();
  await choose(page, 'Cenovnik 2026.xlsx', 'Premesti u otpad');
  await page.getByRole('dialog').getByRole('button', { name: 'Premesti u otpad' }).click();
  await page.getByRole('button', { name: 'Poništi' }).click();
  await page.getByRole('row', { name: /Cenovnik 2026/ }).waitFor();
});

walk('sharing and administration have no barriers', async ({ open }) => {
  const page = await openDrive(open);
  await choose(page, 'Cenovnik 2026.xlsx', 'Podeli');
  await page.getByRole('dialog').getByRole('tab', { name: 'E-pošta' }).click();
  expect(await findBarriers(page)).toEqual([]);
  await page.keyboard.press('Escape');
  await choose(page, 'Izveštaji', 'Ko ima pristup');
  await page.getByRole('dialog').getByText('Vlasnik').waitFor();
  expect(await findBarriers(page)).toEqual([]);

  for (const view of ['permissions', 'sharedLinks', 'auditLogs', 'storage']) {
    await page.goto(`/rs/company/drive?driveView=${view}`);
    await page.getByRole('table').first().waitFor();
    await page.waitForLoadState('networkidle');
    expect(await findBarriers(page), view).toEqual([]);
  }
  await page.keyboard.press('Control+k');
  await page.getByRole('combobox', { name: 'Tražite dokumente' }).fill('račun');
  await page.getByRole('option').first().waitFor();
  expect(await findBarriers(page), 'search').toEqual([]);
});
