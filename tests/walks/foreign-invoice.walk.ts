import { setTimeout } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { loseAnswer, walk } from '#tests/walk.ts';

const options = { user: 'milica.saric' };
const form = '/rs/company/invoices/add/foreign';

async function enter(page: Page, company: string, address: string) {
  await page.getByText(company).click();
  await page.getByRole('navigation').getByRole('link', { name: 'Partneri' }).waitFor();
  await page.goto(address);
}
const toast = (page: Page, text: string) => page.getByText(text).first().waitFor();

async function chooseBuyer(page: Page, text: string, name: string) {
  await page.getByRole('searchbox').fill(text);
  await page.getByRole('button', { name: new RegExp(`^${name}`) }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Drugi kupac' }).waitFor();
}

async function addLine(page: Page, name: string, price: string) {
  await page.getByPlaceholder('Nova stavka').fill(name);
  await page.keyboard.press('Escape');
  await page.getByRole('textbox', { name: 'Cena', exact: true }).fill(price);
  await page.keyboard.press('Enter');
  await page.getByRole('textbox', { name: 'Naziv 1' }).waitFor();
}

async function save(page: Page, button: string) {
  const saved = page.waitForResponse((answer) => answer.request().method() === 'PUT' && answer.ok());
  await page.getByRole('button', { name: button }).click();
  await saved;
}

walk('an invoice goes to a new buyer abroad, once, and by e-mail', async ({ running, open }) => {
  const page = await open('/?manual=true', options);
  await enter(page, 'Sava Oprema d.o.o.', form);
  await page.getByRole('combobox', { name: 'Tekući račun' }).filter({ hasText: '(EUR)' }).waitFor();

  // Buyers at home aren't offered. On a phone, too, the way on isn't covered by what speaks of it.
  await page.setViewportSize({ width: 390, height: 900 });
  await page.getByRole('searchbox').fill('vršac');
  await page.getByText('Nema takvog partnera.').waitFor();
  await page.getByRole('button', { name: 'Unesi ručno' }).click();
  await page.setViewportSize({ width: 1440, height: 900 });
  // What was searched for needn't be typed again.
  expect(await page.getByLabel('Naziv firme').inputValue()).toBe('vršac');
  await page.getByLabel('Naziv firme').fill('');
  await page.keyboard.press('Control+Enter');
  await toast(page, 'Izaberite kupca ili unesite njegov naziv');
  for (const [label, text] of Object.entries({
    'Naziv firme': 'Đuro Stahl GmbH',
    'Poreski broj': 'ATU70000001',
    Adresa: 'Hauptplatz 1',
    'Poštanski broj': '8010',
    Mesto: 'Graz'
  })) {
    await page.getByLabel(label).fill(text);
  }
  await page
    .getByRole('button', { name: /Zemlja/ })
    .or(page.getByLabel(/Zemlja/))
    .first()
    .click();
  await page.keyboard.type('austrija');
  await page.keyboard.press('Enter');
  await addLine(page, 'Presa HP 60', '8.400');
  await page.getByLabel('Popust na celu fakturu').fill('2,5');
  await page.getByText('8.190').first().waitFor();

  // The answer to the first try is lost, and the user is impatient.
  await page.route('**/invoices', loseAnswer, { times: 1 });
  await page.keyboard.press('Control+Enter');
  await toast(page, 'Ne zna se da li je uspelo');
  await page.keyboard.press('Control+Enter');
  await page.keyboard.press('Control+Enter');
  await page.getByRole('heading', { name: 'Faktura je napravljena' }).waitFor();

  const shown = page.getByRole('document', { name: 'Dokument' });
  await shown.waitFor();
  await page.setViewportSize({ width: 390, height: 900 });
  expect((await shown.boundingBox())!.width).toBeLessThan(390);
  await page.setViewportSize({ width: 1440, height: 900 });

  await page.getByRole('button', { name: 'Pošalji e-poštom' }).click();
  const mail = page.getByRole('dialog', { name: 'Slanje e-poštom' });
  await mail.getByRole('combobox', { name: 'Primaoci' }).fill('graz');
  await mail.getByRole('button', { name: 'Pošalji' }).click();
  await mail.getByText('Ovo nije e-adresa.').waitFor();
  await mail.getByRole('combobox', { name: 'Primaoci' }).fill('office@stahl.at');
  await mail.getByRole('button', { name: 'Pošalji' }).click();
  await mail.getByText('E-pošta je poslata').waitFor();
  await mail.getByRole('button', { name: 'Zatvori' }).last().click();
  await page.getByText('Kopija je poslata kupcu.').waitFor();
  expect(await (await fetch(running.outbox)).text()).toContain('office@stahl.at');

  await page.getByRole('link', { name: 'Sve fakture' }).click();
  const row = page.getByRole('row', { name: /Đuro Stahl GmbH/ });
  await row.waitFor();
  expect(await row.count()).toBe(1);
  await page.goto(form);
  await chooseBuyer(page, 'djuro', 'Đuro Stahl GmbH');
});

walk('a draft for abroad is changed, approved by a colleague, and then stays as it is', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await enter(page, 'Sava Oprema d.o.o.', `${form}?kind=proforma`);
  await chooseBuyer(page, 'karaw', 'Karawanken Stahlbau GmbH');
  await addLine(page, 'Zupčasta pumpa', '415');
  await page.getByRole('button', { name: 'Sačuvaj nacrt' }).click();
  await page.waitForURL('**/invoices/edit/foreign/*');
  await page.getByText('Nacrt dobija broj kada se izda.').waitFor();
  await page.getByRole('textbox', { name: 'Količina 1' }).fill('3');
  await save(page, 'Sačuvaj nacrt');

  await page.goto('/rs/company/strane/invoices');
  await page
    .getByRole('row', { name: /Bez broja/ })
    .filter({ hasText: '1.245' })
    .click();
  await page.getByRole('button', { name: 'Odobri i izdaj' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Odobri i izdaj' }).click();
  await toast(page, 'Dokument FP-');

  // A proforma can still be changed, and keeps its number; its account may come later than the user's click.
  await page.route('**/bank-accounts', async (route) => {
    await setTimeout(2000);
    await route.continue();
  });
  await page.getByRole('button', { name: 'Izmeni predračun' }).click();
  await page.getByRole('textbox', { name: 'Količina 1' }).fill('4');
  const number = await page.getByLabel('Broj fakture').inputValue();
  expect(number).toMatch(/^FP-/);
  await save(page, 'Sačuvaj predračun');
  await page.goto('/rs/company/strane/invoices');
  await page
    .getByRole('row', { name: new RegExp(number) })
    .filter({ hasText: '1.660' })
    .waitFor();
});

walk('a domestic draft opened at the foreign address goes to its own form', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await enter(page, 'Sava Oprema d.o.o.', '/rs/company/domace/invoices');
  await page.getByRole('row', { name: /Nacrt/ }).first().click();
  await page.getByRole('button', { name: 'Izmeni nacrt' }).click();
  await page.waitForURL(/invoices\/edit\/[^/]+$/);
  const id = page.url().split('/').at(-1);
  await page.goto(`/rs/company/invoices/edit/foreign/${id}`);
  await page.waitForURL(new RegExp(`/rs/company/invoices/edit/${id}$`));
});

walk('an issued invoice becomes a template, and the template the next invoice', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await enter(page, 'Sava Oprema d.o.o.', '/rs/company/invoices/templates');
  await page.getByRole('tab', { name: 'Inostrane fakture' }).click();
  await page.getByRole('button', { name: 'Novi šablon' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('button', { name: 'Sačuvaj' }).click();
  await toast(page, 'Unesite naziv šablona');
  await dialog.getByLabel('Naziv šablona').fill(' Creva za Rijeku ');
  await dialog.getByRole('button', { name: 'Sačuvaj' }).click();
  await toast(page, 'Izaberite fakturu');
  await dialog.getByText('Izaberite izdatu fakturu').click();
  await page
    .getByRole('option', { name: /Učka Brodoservis/ })
    .first()
    .click();
  await dialog.getByRole('button', { name: 'Sačuvaj' }).click();

  const card = page.getByRole('listitem').filter({ has: page.getByRole('heading', { name: /Rijeku/ }) });
  await card.getByRole('button', { name: 'Izdaj iz šablona' }).click();
  await dialog.getByText('Učka Brodoservis d.o.o.', { exact: true }).waitFor();
  await dialog.getByRole('combobox', { name: 'Tekući račun' }).filter({ hasText: '(EUR)' }).waitFor();
  await dialog.getByRole('button', { name: 'Izdaj fakturu' }).click();
  await dialog.getByRole('heading', { name: 'Faktura je napravljena' }).waitFor();
  await dialog.getByRole('button', { name: 'Zatvori' }).last().click();

  await card.getByRole('button', { name: /^Radnje/ }).click();
  await page.getByRole('menuitem', { name: 'Preimenuj' }).click();
  await dialog.getByLabel('Naziv šablona').fill('Creva za Rijeku, mesečno');
  await dialog.getByRole('button', { name: 'Sačuvaj' }).click();
  await page.getByRole('heading', { name: 'Creva za Rijeku, mesečno' }).waitFor();
  await card.getByRole('button', { name: /^Radnje/ }).click();
  await page.getByRole('menuitem', { name: 'Obriši šablon' }).click();
  await dialog.getByRole('button', { name: 'Obriši šablon' }).click();
  await card.waitFor({ state: 'detached' });
});

walk('a company abroad writes to buyers at home with the rates of its country', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await enter(page, 'Triglav Oprema d.o.o.', '/eu/company/invoices/add/foreign');
  await chooseBuyer(page, 'celov', 'Celovška Elektro d.o.o.');
  await page.getByPlaceholder('Nova stavka').fill('Dvižna miza');
  await page.getByRole('option', { name: /Dvižna miza/ }).click();
  await page.keyboard.press('Enter');
  expect(await page.getByRole('textbox', { name: 'Mera 1' }).inputValue()).toBe('kos');
  expect(await page.getByRole('textbox', { name: 'PDV 1' }).inputValue()).toBe('22%');
  await page.getByRole('textbox', { name: 'PDV 1' }).fill('9,5');
  await page.getByText('2.014,80').first().waitFor();
  await page.keyboard.press('Control+Enter');
  await page.getByRole('heading', { name: 'Faktura je napravljena' }).waitFor();
});

walk('a company abroad takes an advance off the invoice that follows, from a draft too', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await enter(page, 'Triglav Oprema d.o.o.', '/eu/company/invoices/add/386');
  await chooseBuyer(page, 'učka', 'Učka Brodoservis d.o.o.');
  await addLine(page, 'Predujam', '500');
  await page.keyboard.press('Control+Enter');
  await page.getByRole('heading', { name: 'Faktura je napravljena' }).waitFor();

  await page.goto('/eu/company/invoices/add/foreign');
  await chooseBuyer(page, 'učka', 'Učka Brodoservis d.o.o.');
  await addLine(page, 'Dvigalo', '2.000');
  await page.getByText('Odbij plaćene avanse').click();
  await page.getByRole('checkbox', { name: /^A-/ }).check({ force: true });
  await page.getByText('1.500,00 EUR').waitFor();
  await page.getByRole('button', { name: 'Sačuvaj nacrt' }).click();
  await page.waitForURL('**/invoices/edit/foreign/*');
  await page.reload();
  await page.getByText('1.500,00 EUR').waitFor();
  await page.keyboard.press('Control+Enter');
  await page.getByRole('heading', { name: 'Faktura je napravljena' }).waitFor();
  await page.getByRole('link', { name: 'Sve fakture' }).click();
  await page.getByRole('row', { name: /F-.*1\.500,00/ }).waitFor();
});
