import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { loseAnswer, walk } from '#tests/walk.ts';

const options = { user: 'milica.saric' };

async function enter(page: Page, company: string, place: string) {
  await page.getByText(company).click();
  await page.getByRole('navigation').getByRole('link', { name: place }).click();
  await page.getByRole('heading', { name: place, exact: true }).waitFor();
  await page.getByRole('row').nth(2).waitFor();
}
const toast = (page: Page, text: string) => page.getByText(text).first().waitFor();

walk('a partner comes from the register, and is there once though an answer was lost', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await enter(page, 'Sava Oprema d.o.o.', 'Partneri');
  await page.getByRole('button', { name: 'Novi partner' }).click();
  await page.getByRole('button', { name: 'Nađi u registru' }).click();

  const lookup = page.getByRole('dialog', { name: 'Registar privrednih subjekata' });
  const search = async (text: string) => {
    await lookup.getByLabel('Naziv, PIB ili matični broj').fill(text);
    await page.keyboard.press('Enter');
  };
  await search('gr');
  await lookup.getByText('Unesite bar tri slova naziva.').waitFor();
  await search('111830274');
  await lookup.getByText('Registar trenutno ne odgovara.').waitFor();
  await search('gradska ravni');
  await lookup.getByText('Registar nema takvu firmu.').waitFor();
  await search('102188565');
  await lookup.getByRole('button', { name: /Gradska uprava.*JBKJS 70213/ }).click();
  await lookup.waitFor({ state: 'detached' });

  const form = page.getByRole('dialog', { name: 'Novi partner' });
  expect(await form.getByLabel(/^JBKJS/).inputValue()).toBe('70213');
  const save = form.getByRole('button', { name: 'Dodaj' });
  await save.click();
  await toast(page, 'Unesite poštanski broj');
  await page.keyboard.type('17544');

  await page.route('**/company/partner', loseAnswer, { times: 1 });
  await save.click();
  await toast(page, 'Ne zna se da li je uspelo');
  await form.getByLabel('Telefon').fill('017 555 333');
  await save.click();
  await toast(page, 'Partner je dodat');

  const row = page.getByRole('row', { name: /Gradska uprava/ });
  await row.first().waitFor();
  expect(await row.count()).toBe(1);
  await row.click();
  const details = page.getByRole('dialog', { name: 'Podaci partnera' });
  expect(await details.getByLabel('Telefon').inputValue()).toBe('017 555 333');
  await details.getByLabel('Mesto').fill('Ravni Brest kod Bora');
  await details.getByRole('button', { name: 'Sačuvaj' }).click();
  await page.getByRole('cell', { name: 'Ravni Brest kod Bora' }).waitFor();

  await row.getByRole('button').click();
  await page.getByRole('menuitem', { name: 'Obriši' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Obriši' }).click();
  await row.waitFor({ state: 'detached' });
});

walk('abroad a company needs its VAT number, and a person no number at all', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await enter(page, 'Triglav Oprema d.o.o.', 'Partneri');
  await page.getByRole('button', { name: 'Novi partner' }).click();
  const form = page.getByRole('dialog', { name: 'Novi partner' });
  for (const [label, text] of Object.entries({
    Naziv: 'Ana Kos',
    'PDV broj': '81234567',
    Adresa: 'Glavni trg 2',
    'Poštanski broj': '2000',
    Mesto: 'Maribor'
  })) {
    await form.getByLabel(label).fill(text);
  }
  await form.getByRole('button', { name: 'Dodaj' }).click();
  await toast(page, 'PDV broj počinje oznakom zemlje');
  await form.getByRole('radio', { name: 'Fizičko lice' }).click();
  await form.getByLabel('PDV broj').fill('');
  await form.getByRole('button', { name: 'Dodaj' }).click();
  await page.getByRole('row', { name: /Ana Kos/ }).waitFor();
});

walk(
  'a buyer is found by keyboard, in the register too, and the registers correct his data',
  async ({ open }) => {
    const page = await open('/?manual=true', options);
    await enter(page, 'Sava Oprema d.o.o.', 'Partneri');
    await page.goto('/rs/company/invoices/add/380');
    const field = page.getByRole('searchbox', { name: 'Naziv, PIB ili matični broj' });
    await field.fill('zlatna mlekara');
    await page.getByRole('button', { name: /^Mlekara Zlatna Dolina/ }).waitFor();
    await page.keyboard.press('Enter');
    // The dairy has moved since it became a partner.
    await page.getByText('Industrijska zona bb').waitFor();

    await page.getByRole('button', { name: 'Drugi kupac' }).click();
    await field.click();
    await page.getByRole('region', { name: 'Nedavni' }).getByText('Mlekara Zlatna Dolina').waitFor();
    await page.keyboard.press('Escape');
    await page.getByRole('region', { name: 'Nedavni' }).waitFor({ state: 'detached' });
    await field.fill('škola');
    await page.getByRole('button', { name: /^Osnovna škola.*JBKJS 02417/ }).waitFor();
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('Enter');
    await page.getByText(/PIB 104510933/).waitFor();
  }
);

walk('an article is written, changed and deleted', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await enter(page, 'Sava Oprema d.o.o.', 'Artikli');
  await page.getByRole('button', { name: 'Novi artikal' }).click();
  const form = page.getByRole('dialog');
  await form.getByLabel('Naziv').fill('Čelična sajla');
  await form.getByLabel('Šifra').fill('ČS-8');
  await form.getByLabel('Cena bez PDV').fill('1.248,5');
  await form.getByRole('radio', { name: 'Materijal' }).click();
  await form.getByLabel('Kategorija PDV').click();
  await page.getByRole('option', { name: /^S10/ }).click();
  await form.getByRole('button', { name: 'Dodaj' }).click();

  const row = page.getByRole('row', { name: /Čelična sajla/ });
  await row.filter({ hasText: '1.248,50 RSD' }).filter({ hasText: '10%' }).waitFor();
  await row.click();
  expect(await form.getByLabel('Cena bez PDV').inputValue()).toBe('1248,5');
  await form.getByLabel('Cena bez PDV').fill('oko hiljadu');
  await form.getByRole('button', { name: 'Sačuvaj' }).click();
  await form.getByText('Unesite cenu kao broj.').waitFor();
  await form.getByLabel('Cena bez PDV').fill('1300');
  await form.getByRole('button', { name: 'Sačuvaj' }).click();
  await row.filter({ hasText: '1.300,00 RSD' }).waitFor();

  await row.getByRole('button').click();
  await page.getByRole('menuitem', { name: 'Obriši' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Obriši' }).click();
  await row.waitFor({ state: 'detached' });
});
