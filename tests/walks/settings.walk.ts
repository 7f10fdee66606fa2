import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

const owner = { user: 'milica.saric', theme: 'system' } as const;

async function openSettings(page: Page, group: string | RegExp) {
  await page.getByText('Sava Oprema d.o.o.').first().click();
  await page.getByRole('link', { name: 'Podešavanja firme' }).click();
  await page
    .getByRole('navigation', { name: 'Podešavanja firme' })
    .getByRole('link', { name: group })
    .click();
  // Each group is a page of its own, also for the keyboard.
  await page.locator('h1:focus').filter({ hasText: group }).waitFor();
}
const toast = (page: Page, text: string) => page.getByText(text).first().waitFor();

async function confirm(page: Page, deed: string) {
  const question = page.getByRole('dialog').last();
  await question.getByRole('button', { name: deed, exact: true }).click();
  return question;
}

walk('an owner sets the company up alone', async ({ open }) => {
  const page = await open('/?manual=true', owner);
  await openSettings(page, 'Pregled');
  await page.getByRole('link', { name: 'Sredi: Firma nema logo' }).click();

  const picture = await page.screenshot({ clip: { x: 0, y: 0, width: 300, height: 120 } });
  const chooser = page.locator('input[type=file]');
  await chooser.setInputFiles({ name: 'a.gif', mimeType: 'image/gif', buffer: picture });
  await toast(page, 'Logo mora biti PNG ili JPEG slika');
  await chooser.setInputFiles({ name: 'znak.png', mimeType: 'image/png', buffer: picture });
  await page.getByRole('button', { name: 'Okreni udesno' }).click();
  await page.getByRole('button', { name: 'Sačuvaj logo' }).click();
  await page.getByRole('img', { name: 'Logo' }).waitFor();

  await page.getByLabel('Telefon').fill('011 000 4471');
  await page.getByLabel('E-pošta').fill('kancelarija');
  const save = page.getByRole('button', { name: 'Sačuvaj', exact: true });
  await save.click();
  await toast(page, 'Adresa e-pošte izgleda kao');
  await page.getByLabel('E-pošta').fill('kancelarija@savaoprema.rs');
  await save.click();
  await confirm(page, 'Sačuvaj');
  await toast(page, 'Podešavanja su sačuvana');

  await page.getByRole('button', { name: 'Dodaj račun' }).click();
  const account = page.getByRole('dialog', { name: 'Dodaj račun' });
  await account.getByLabel('Banka').fill('Grosdeutsche');
  await account.getByLabel('IBAN').fill('DE89 3704 0044 0532 0130 01');
  await account.getByRole('button', { name: 'Sačuvaj' }).click();
  await account.getByText('IBAN').nth(1).waitFor();
  await account.getByLabel('IBAN').fill('DE89 3704 0044 0532 0130 00');
  await account.getByRole('button', { name: 'Sačuvaj' }).click();
  await page.getByText('DE89 3704 0044 0532 0130 00').waitFor();
  expect(await findBarriers(page)).toEqual([]);

  // What was settled is in order now, and the browser's Back leads there again.
  await page.getByRole('link', { name: /^Pregled/ }).click();
  await page.getByText('Stoji na fakturama.', { exact: true }).waitFor();
  await page.goBack();
  expect(await page.getByLabel('Telefon').inputValue()).toBe('011 000 4471');
});

walk('a colleague is invited into a new role, which opens for him just what it says', async ({ open }) => {
  const page = await open('/?manual=true', owner);
  await openSettings(page, 'Ljudi i pristup');
  await page.getByRole('button', { name: 'Uloge' }).click();
  const roles = page.getByRole('dialog', { name: 'Uloge' });
  await roles.getByRole('button', { name: 'Nova uloga' }).click();
  await roles.getByLabel('Naziv uloge').fill('Prodaja');
  await roles.getByRole('checkbox', { name: 'Prodaja: Podešavanja firme' }).check();
  await roles.getByRole('button', { name: 'Sačuvaj' }).click();
  await roles.waitFor({ state: 'detached' });

  const give = async (role: string, answer?: () => Promise<unknown>) => {
    await page.getByRole('row', { name: /Nikola Đukić/ }).click();
    const drawer = page.getByRole('dialog', { name: 'Nikola Đukić' });
    await drawer.getByRole('combobox', { name: 'Uloga' }).click();
    await page.getByRole('option', { name: role }).click();
    await drawer.getByRole('button', { name: 'Sačuvaj' }).click();
    await answer?.();
    await page.getByRole('row', { name: new RegExp(`Nikola Đukić.*${role}`) }).waitFor();
  };
  await give('Prodaja');

  const colleague = await open('/rs/company/settings?tab=access', { user: 'nikola.djukic' });
  await colleague.getByText('Nemate dozvolu').first().waitFor();
  await colleague.getByRole('link', { name: /^Firma Podaci/ }).click();
  await colleague.getByLabel('Naziv firme').waitFor();
  expect(await colleague.getByRole('link', { name: /^Izvoz podataka/ }).count()).toBe(0);
  await give('Administrator');
  await colleague.reload();
  await colleague.getByRole('link', { name: /^Izvoz podataka/ }).waitFor();

  // With less to say again, he would read on by the key of his program.
  await colleague.goto('/rs/company/settings?tab=api&subtab=api-keys');
  await colleague.getByRole('button', { name: 'Novi ključ' }).click();
  await colleague.getByLabel('Naziv').fill('Cenovnik na sajtu');
  await colleague.getByRole('checkbox', { name: 'Partneri: čita' }).check();
  await colleague.getByRole('button', { name: 'Napravi ključ' }).click();
  await colleague.getByRole('button', { name: 'Gotovo' }).click();
  await give('Prodaja', async () => {
    const question = page.getByRole('dialog', { name: 'Smanjiti prava: Nikola Đukić?' });
    await question.getByRole('checkbox', { name: /Cenovnik na sajtu/ }).check();
    await question.getByRole('button', { name: 'Promeni ulogu' }).click();
  });
  await page.locator('tr:focus', { hasText: 'Nikola Đukić' }).waitFor();

  await page.getByRole('button', { name: 'Dodaj osobu' }).click();
  const adding = page.getByRole('dialog', { name: 'Dodaj osobu' });
  await adding.getByLabel('Korisničko ime').fill('nikola.djukic');
  await adding.getByLabel('E-pošta').fill('nova@primer.rs');
  await adding.getByRole('combobox', { name: 'Uloga' }).click();
  await page.getByRole('option', { name: /Prodaja/ }).click();
  await adding.getByRole('button', { name: 'Pošalji pozivnicu' }).click();
  await adding.getByText('Ovo korisničko ime je zauzeto').waitFor();
  await adding.getByLabel('Korisničko ime').fill('nova.osoba');
  await adding.getByRole('button', { name: 'Pošalji pozivnicu' }).click();
  await page.getByRole('row', { name: /nova\.osoba.*Pozivnica do/ }).waitFor();

  await page.getByRole('tab', { name: 'Dnevnik rada' }).click();
  await page
    .getByRole('row', { name: /Uloga: Prodaja/ })
    .first()
    .waitFor();
  await page.goto('/rs/company/settings?tab=api&subtab=api-keys');
  await page.getByRole('row', { name: /Cenovnik na sajtu.*Opozvan/ }).waitFor();
});

walk('in two windows at once nobody writes over the other unawares', async ({ open }) => {
  const [first, second] = [await open('/?manual=true', owner), await open('/?manual=true', owner)];
  for (const page of [first, second]) {
    await openSettings(page, 'Firma');
    // Read later, the record would have the other's change already.
    await page.getByLabel('Mesto').waitFor();
  }
  const write = async (page: Page, city: string) => {
    await page.getByLabel('Mesto').fill(city);
    await page.getByRole('button', { name: 'Sačuvaj', exact: true }).click();
    return confirm(page, 'Sačuvaj');
  };
  await first.getByLabel('Telefon').fill('011 555 010');
  await write(first, 'Zemun');
  await toast(first, 'Podešavanja su sačuvana');
  const question = await write(second, 'Pančevo');
  await question.getByText(/u međuvremenu/).waitFor();
  await confirm(second, 'Sačuvaj');
  await toast(second, 'Podešavanja su sačuvana');
  expect(await second.getByLabel('Telefon').inputValue()).toBe('011 555 010');
});

walk('goods leave the warehouse with a reason, and never more than there are', async ({ open }) => {
  const page = await open('/?manual=true', owner);
  await page.getByText('Sava Oprema d.o.o.').first().click();
  await page.getByRole('link', { name: 'Zalihe' }).click();
  await page.getByRole('row', { name: /Hidraulična presa/ }).click();
  const panel = page.getByRole('dialog', { name: /Hidraulična presa/ });
  await panel.getByRole('button', { name: 'Izdaj sa stanja' }).click();
  await panel.getByLabel('Količina').fill('5000');
  await panel.getByLabel('Zašto').fill('Izložba');
  await panel.getByRole('button', { name: /^Izdaj/ }).click();
  await panel.getByText(/na stanju je samo/).waitFor();
  await panel.getByLabel('Količina').fill('2');
  await panel.getByRole('button', { name: 'Izdaj 2 kom' }).click();
  await panel.getByText('Izložba').waitFor();
  expect(await findBarriers(page)).toEqual([]);
});
