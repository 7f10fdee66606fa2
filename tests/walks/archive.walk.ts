import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

const owner = { user: 'milica.saric', theme: 'system' } as const;
const dialog = (page: Page) => page.getByRole('dialog').last();
const toast = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor();

async function enter(page: Page) {
  await page.getByText('Sava Oprema d.o.o.').first().click();
  await page.getByRole('link', { name: 'Podešavanja firme' }).waitFor();
}

async function openSettings(page: Page, tab: string) {
  await page.getByRole('link', { name: 'Podešavanja firme' }).click();
  await page
    .getByRole('navigation', { name: 'Podešavanja firme' })
    .getByRole('link', { name: 'Arhiva' })
    .click();
  await page.getByRole('tab', { name: tab }).click();
}

walk('types get their rules, and boxes move to another place', async ({ open }) => {
  const page = await open('/?manual=true', owner);
  await enter(page);
  await openSettings(page, 'Vrste i rokovi');
  await page.getByRole('button', { name: 'Dodaj vrstu' }).click();
  await dialog(page).getByLabel('Naziv').fill('Dnevnici smena');
  await dialog(page).getByText('Do uslova').click();
  await dialog(page).getByLabel('Uslov', { exact: true }).fill('Godinu dana po gašenju pogona');
  await dialog(page).getByRole('button', { name: 'Dodaj', exact: true }).click();
  await page.getByText('Godinu dana po gašenju pogona').waitFor();
  expect(await findBarriers(page)).toEqual([]);

  await page.getByRole('button', { name: 'Prevucite u drugu grupu: Dnevnici smena' }).focus();
  await page.keyboard.press('Enter');
  await page.getByText('Pustite ovde').waitFor();
  await page.keyboard.press('Enter');
  await page.getByText('Godinu dana po gašenju pogona').waitFor({ state: 'detached' });

  await page.getByRole('tab', { name: 'Mesta čuvanja' }).click();
  await page.getByRole('button', { name: 'Radnje: Orman 1, polica 2' }).click();
  await page.getByRole('menuitem', { name: 'Premesti' }).click();
  await dialog(page).getByText('Magacin Zemun').click();
  await page.getByText('Orman 1, polica 2').waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Magacin Zemun' }).click();
  await page.getByText('Orman 1, polica 2').waitFor();
});

walk('a book is written, corrected, exported and handed over', async ({ open }) => {
  const page = await open('/?manual=true', owner);
  await enter(page);
  await page.getByRole('link', { name: 'Arhiva' }).click();
  await page.getByRole('tab', { name: 'Arhivska knjiga' }).click();
  const lastYear = new Date().getFullYear() - 1;
  await page.getByRole('link', { name: `${lastYear}.` }).click();
  await page.getByRole('button', { name: 'Otključaj godinu' }).click();
  await dialog(page).getByLabel('Razlog').fill('Pogrešan broj fascikli');
  await dialog(page).getByRole('button', { name: 'Otključaj godinu' }).click();
  await toast(page, 'Godina je otključana');
  await page.getByRole('button', { name: 'Nova stavka' }).waitFor();
  expect(await findBarriers(page)).toEqual([]);

  // What a row tells of its place lies under the dialog that a key opens.
  await page.locator('button', { hasText: 'Orman' }).first().click();
  const place = page.getByText('Adresa: ');
  await place.waitFor();
  await page.keyboard.press('n');
  await page.getByRole('dialog', { name: 'Nova stavka' }).waitFor();
  await expect(place.click({ trial: true, timeout: 1000 })).rejects.toThrow('intercepts pointer events');
  for (const layer of [page.getByRole('dialog', { name: 'Nova stavka' }), place]) {
    await page.keyboard.press('Escape');
    await layer.waitFor({ state: 'detached' });
  }

  await page.keyboard.press('n');
  await dialog(page).getByLabel('Sadržaj').fill('Dnevnik n');
  await dialog(page).getByLabel('Čuva se').click();
  await page.getByRole('option', { name: '5 godina' }).click();
  await dialog(page).getByLabel('Količina').fill('3');
  await dialog(page).getByRole('button', { name: 'Dodaj', exact: true }).click();
  await page.getByRole('cell', { name: 'Dnevnik n', exact: true }).waitFor();

  // What was scanned in a hurry comes first.
  await page.locator('#content').getByRole('link', { name: 'Arhivska knjiga' }).click();
  await page.getByRole('button', { name: 'Pregledaj dokumente' }).click();
  await dialog(page).getByRole('button', { name: 'Klasifikuj: Izvod 142' }).click();
  await toast(page, 'Arhiviran je 1 dokument');
  expect(await findBarriers(page)).toEqual([]);
  await dialog(page).getByRole('button', { name: 'Pregledaj: skan-0412' }).click();
  await dialog(page).getByRole('button', { name: 'Sačuvaj i otvori sledeći' }).click();
  await dialog(page).getByRole('alert').getByText('Obavezno polje').waitFor();
  await dialog(page).getByText('Otpremnice i prijemnice').click();
  await dialog(page).getByRole('button', { name: 'Sačuvaj i otvori sledeći' }).click();
  await dialog(page).getByText('Posle ovog još 1').waitFor();
  await dialog(page).getByRole('button', { name: 'Sačuvaj i otvori sledeći' }).click();
  await dialog(page).getByRole('button', { name: 'Sačuvaj', exact: true }).click();
  await dialog(page).getByText('Nijedan dokument ne čeka pregled.').waitFor();
  await dialog(page).getByRole('button', { name: 'Zatvori' }).click();

  // Without a code it can't be handed over.
  await page.getByRole('heading', { name: 'Ispravite 1 stavku' }).waitFor();
  await page.getByRole('button', { name: 'Ispravi stavke' }).click();
  await dialog(page).getByRole('button', { name: 'Dnevnik n' }).click();
  await dialog(page).getByText('Bez klasifikacione oznake').waitFor();
  await dialog(page).getByLabel('Klasifikaciona oznaka').fill('IX-1');
  await dialog(page).getByRole('button', { name: 'Sačuvaj', exact: true }).click();
  await page.getByRole('cell', { name: 'Dnevnik n', exact: true }).waitFor({ state: 'detached' });

  await page.locator('#content').getByRole('link', { name: 'Arhivska knjiga' }).click();
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Preuzmi prepis', exact: true }).click();
  expect((await download).suggestedFilename()).toMatch(/\.xlsx$/);
  await page.getByRole('heading', { name: 'Potvrdite predaju' }).waitFor();
  await page.getByRole('button', { name: 'Označi kao predato', exact: true }).click();
  await dialog(page).getByRole('button', { name: 'Označi kao predato' }).click();
  await toast(page, 'Predaja je zabeležena');
});

walk('what has expired is disposed of on record', async ({ open }) => {
  const page = await open('/?manual=true', owner);
  await enter(page);
  await openSettings(page, 'Izlučivanje');
  await page.getByRole('button', { name: 'Izluči isteklo' }).click();
  await dialog(page).getByText('Proverite uslov').waitFor();
  // Whether it is met, only a person knows.
  expect(await dialog(page).getByRole('checkbox', { name: 'Dokumentacija viljuškara' }).isChecked()).toBe(
    false
  );
  await dialog(page).getByRole('button', { name: 'Dalje' }).click();
  await dialog(page).getByRole('button', { name: 'Izluči 3 stavke' }).click();
  await dialog(page).getByText('Popunite označena polja').waitFor();
  await dialog(page).getByLabel('Broj').fill('IZ-1');
  await dialog(page).getByRole('button', { name: 'Izluči 3 stavke' }).click();
  await toast(page, 'Izlučene su 3 stavke');

  const row = page.getByRole('row', { name: 'IZ-1' });
  await row.getByRole('button').last().click();
  const download = page.waitForEvent('download');
  await page.getByRole('menuitem', { name: 'Sačuvaj PDF' }).click();
  expect((await download).suggestedFilename()).toBe('Zapisnik o izlučivanju IZ-1.pdf');
});

walk('deadlines are ended one at a time, by a double click and by Enter', async ({ open }) => {
  const page = await open('/?manual=true', owner);
  await enter(page);
  await page.goto('/company/deadlines');
  const ends = page.getByRole('button', { name: /^Završi: / });
  await ends.first().waitFor();
  const all = await ends.count();
  await ends.first().hover();
  await press(page, 1);
  await expect.poll(() => ends.count()).toBe(all - 1);
  // The next row lies under the pointer now.
  await press(page, 2);
  await page.reload();
  await ends.first().waitFor();
  expect(await ends.count()).toBe(all - 1);

  await ends.nth(1).focus();
  for (let left = await ends.count(); left > 0; left -= 1) {
    expect(await page.locator('button:focus').getAttribute('aria-label')).toMatch(/^Završi: /);
    await page.keyboard.press('Enter');
    await expect.poll(() => ends.count()).toBe(left - 1);
    await page.locator(left > 1 ? 'button:focus' : 'h1:focus').waitFor();
  }
});

async function press(page: Page, clickCount: number) {
  await page.mouse.down({ clickCount });
  await page.mouse.up({ clickCount });
}
