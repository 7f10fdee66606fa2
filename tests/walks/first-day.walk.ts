import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { walk } from '#tests/walk.ts';

async function register(page: Page, firstName: string) {
  await page.getByRole('button', { name: 'Registruj se' }).click();
  await page.getByLabel('Ime', { exact: true }).fill(firstName);
  await page.getByLabel('Prezime').fill('Novak');
  await page.getByLabel('E-pošta').fill('novak@primer.rs');
  await page.getByLabel('Lozinka', { exact: true }).fill('duga lozinka');
  await page.getByText('Prihvatam uslove').click();
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').getByRole('button', { name: 'Zatvori podešavanje' }).click();
}

async function chooseCountry(page: Page, name: string) {
  await page.getByRole('combobox', { name: 'Zemlja' }).click();
  await page.keyboard.type(name);
  await page.keyboard.press('Enter');
}

walk('a new user finds his company in the register and lands on its home', async ({ open, order }) => {
  const page = await open('/login');
  await register(page, 'Vera');
  await page.waitForURL('/onboarding');
  await page.getByRole('radio', { name: 'Elektronske otpremnice' }).click();
  await page.getByRole('button', { name: 'Nastavi' }).click();

  await chooseCountry(page, 'Srbija');
  await order({ path: '/company-registry/lookup', kind: 'error', status: 503 });
  await page.getByLabel('PIB').fill('102 457 317');
  await page.getByText('Registar nije odgovorio.').waitFor();
  await page.getByRole('button', { name: 'Pokušaj ponovo' }).click();
  await page.getByRole('heading', { name: 'Gradnja Tri Kule d.o.o.' }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByText('Unesite broj telefona.').waitFor();
  await page.keyboard.type('030 421 007');
  await page.keyboard.press('Enter');

  await page.getByRole('button', { name: 'Prvo nacrt' }).click();
  await page.getByRole('button', { name: 'Uđi u radni prostor' }).click();
  await page.waitForURL(/\/rs\/company\/[^/]+$/);
  await page.getByRole('heading', { name: 'Gradnja Tri Kule d.o.o.' }).waitFor();
});

walk('a company that no register knows is typed in', async ({ open }) => {
  const page = await open('/login');
  await register(page, 'Petar');
  await page.getByRole('button', { name: 'Nastavi' }).click();
  await chooseCountry(page, 'Slovenija');
  await page.getByLabel('Poreski broj').fill('12345678');
  await page.getByRole('button', { name: 'Unesi podatke' }).click();

  await page.getByLabel('Naziv firme').fill('Čebelarstvo Žiga');
  await page.getByLabel('Matični broj').fill('1234567000');
  await page.getByLabel('Telefon').fill('+386 1 234 567');
  await page.getByLabel('Poreski broj').fill('81234567');
  await page.keyboard.press('Enter');
  await page.getByRole('alert').filter({ hasText: 'već koristi Velmoru' }).waitFor();
  expect(await page.getByLabel('Naziv firme').inputValue()).toBe('Čebelarstvo Žiga');
  await page.getByLabel('Poreski broj').fill('SI 12345678');
  await page.keyboard.press('Enter');

  await page.getByRole('button', { name: 'Prvo nacrt' }).click();
  await page.getByRole('button', { name: 'Uđi u radni prostor' }).click();
  await page.waitForURL(/\/eu\/company\/[^/]+$/);
});

walk(
  'whoever adds a company at once isn’t led away from it by an answer that comes later',
  async ({ open }) => {
    const page = await open('/login');
    await register(page, 'Ana');
    await page.waitForURL('/onboarding');

    const begun = Promise.withResolvers<void>();
    await page.route('**/user/preferences', async (route) => {
      await begun.promise;
      await route.continue();
    });
    await page.goto('/');
    await page.getByRole('button', { name: 'Nova firma' }).click();
    await chooseCountry(page, 'Slovenija');
    const answered = page.waitForResponse('**/user/preferences');
    begun.resolve();
    await answered;
    await page.getByLabel('Poreski broj').fill('12345678');
    await page.getByRole('button', { name: 'Unesi podatke' }).click();
    await page.getByLabel('Naziv firme').fill('Pekara Ana');
    expect(new URL(page.url()).pathname).toBe('/');
  }
);
