import type { Page, Route } from 'playwright-core';
import { expect } from 'vitest';
import { signIn } from '#tests/sign-in.ts';
import { loseAnswer, walk } from '#tests/walk.ts';

type Open = (path: string, options: { user: string }) => Promise<Page>;

async function openForm(open: Open, type = '380', company = 'Sava Oprema d.o.o.') {
  const page = await open('/?manual=true', { user: 'milica.saric' });
  await page.getByText(company).click();
  await page.waitForURL(/\/company/);
  await page.goto(`${new URL(page.url()).pathname.split('/company')[0]}/company/invoices/add/${type}`);
  await expect.poll(() => numberOf(page)).not.toBe('');
  return page;
}

const numberOf = (page: Page) => page.getByLabel(/^Broj/).first().inputValue();
const next = (number: string) =>
  number.replace(/\d+$/, (count) => String(Number(count) + 1).padStart(count.length, '0'));

async function chooseBuyer(page: Page, name: string) {
  await page.getByRole('searchbox').fill(name);
  await page
    .getByRole('button', { name: new RegExp(name) })
    .first()
    .click();
}

/** With the keys alone, as who writes many invoices does. */
async function typeLine(page: Page, article: string, quantity: string) {
  await page.getByRole('combobox', { name: 'Naziv' }).fill(article);
  await page.getByRole('option', { name: new RegExp(article) }).waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.keyboard.type(quantity);
  await page.keyboard.press('Enter');
}

const confirm = (page: Page) => page.getByRole('dialog').getByRole('button', { name: 'Nastavi' }).click();
const isIssued = (page: Page, number: string) =>
  page.getByRole('heading', { name: `Faktura ${number}` }).waitFor();

walk('an impatient double Ctrl+Enter writes one invoice', async ({ open }) => {
  const page = await openForm(open);
  const number = await numberOf(page);
  await page.keyboard.press('Control+Enter');
  await page.getByText('Dodajte bar jednu stavku.').waitFor();

  await chooseBuyer(page, 'Vršac Metal');
  await page.getByRole('combobox', { name: 'Naziv' }).and(page.locator(':focus')).waitFor();
  await page.getByText('Može da primi e-fakturu').waitFor();
  await typeLine(page, 'Ulje', '4');
  await page.getByLabel('Popust 1').fill('10');
  await page.getByText('54.000,00 RSD').waitFor();

  // What stands in a field counts, though nobody has left it yet.
  await page.getByLabel('Rok plaćanja').first().fill('31.02.2027.');
  await page.keyboard.press('Control+Enter');
  await page.getByRole('alert').filter({ hasText: 'datum' }).waitFor();
  await page.getByLabel('Rok plaćanja').first().fill('20.12.2099.');
  await page.keyboard.press('Control+Enter');
  await page.keyboard.press('Control+Enter');
  await page.getByRole('dialog').getByRole('button', { name: 'Nastavi' }).dblclick();
  await isIssued(page, number);
  await page.getByRole('main').getByText('Poslata', { exact: true }).waitFor();
  await page.getByRole('link', { name: 'Napravi još jednu' }).click();
  await expect.poll(() => numberOf(page)).toBe(next(number));
});

walk('in a long invoice the next line stays in sight', async ({ open }) => {
  const page = await openForm(open);
  await page.setViewportSize({ width: 1440, height: 480 });
  for (let count = 0; count < 6; count += 1) await typeLine(page, 'Ulje', '1');
  const isCovered = () =>
    page.getByRole('combobox', { name: 'Naziv' }).evaluate((field) => {
      const { x, y, height } = field.getBoundingClientRect();
      return document.elementFromPoint(x + 9, y + height - 4) !== field;
    });
  await expect.poll(isCovered).toBe(false);

  // On a button of this line, Enter presses it.
  await page.getByRole('combobox', { name: 'Naziv' }).fill('Posebna roba');
  await page.getByRole('button', { name: /^Mera: / }).press('Enter');
  await page.getByRole('option', { name: 'kilogram' }).click();
  await page.getByRole('button', { name: 'Mera: kilogram' }).waitFor();
  expect(await page.getByLabel(/^Količina \d/).count()).toBe(6);
});

/** Sends the invoice while the service can't be heard; the form must stay as it is. */
async function sendInVain(page: Page, fail: (route: Route) => Promise<void>) {
  await page.route(/\/invoices(\/[^/]+\/send)?$/, fail, { times: 1 });
  await page.getByRole('button', { name: 'Pošalji' }).click();
  await confirm(page);
  const alert = page.getByRole('alert').filter({ hasText: 'Ne zna se da li je uspelo' });
  await alert.getByRole('button', { name: 'Zatvori' }).click();
  expect(await page.getByLabel('Količina 1').inputValue()).toBe('4');
}

walk.for(['4', '5'])(
  'neither a service out of reach nor a lost answer doubles an invoice, then of %s',
  async (quantity, { open }) => {
    const page = await openForm(open);
    const number = await numberOf(page);
    await chooseBuyer(page, 'Vršac Metal');
    await page.getByText('Može da primi e-fakturu').waitFor();
    await typeLine(page, 'Ulje', '4');
    await sendInVain(page, (route) => route.abort());
    await sendInVain(page, loseAnswer);

    await page.getByLabel('Količina 1').fill(quantity);
    await page.getByRole('button', { name: 'Pošalji' }).click();
    await confirm(page);
    await isIssued(page, number);
    // What was changed after the lost answer can't reach an invoice that is already out.
    const isLate = await page.getByText(`Dokument ${number} je napravljen već prvim slanjem`).isVisible();
    expect(isLate).toBe(quantity !== '4');
    await page.getByRole('link', { name: 'Napravi još jednu' }).click();
    await expect.poll(() => numberOf(page)).toBe(next(number));
  }
);

walk('what the exchange refuses stays in the form, with the reason', async ({ open, running }) => {
  const page = await openForm(open);
  const number = await numberOf(page);
  await chooseBuyer(page, 'Vršac Metal');
  await page.getByText('Može da primi e-fakturu').waitFor();
  await typeLine(page, 'Ulje', '4');

  await page.request.post('/v1/exchange/behaviour', {
    headers: await signIn(running.address, 'operator'),
    data: { kind: 'refuse', times: 1, reason: 'Kupac je brisan iz registra' }
  });

  await page.getByRole('button', { name: 'Pošalji' }).click();
  await confirm(page);
  await page
    .getByRole('main')
    .getByRole('alert')
    .filter({ hasText: 'Kupac je brisan iz registra' })
    .waitFor();
  expect(await page.getByLabel('Količina 1').inputValue()).toBe('4');
  await page.getByRole('button', { name: 'Pošalji' }).click();
  await confirm(page);
  await isIssued(page, number);
});

walk('what is no number stays as it was typed, and is reckoned as nothing', async ({ open }) => {
  const page = await openForm(open);
  await typeLine(page, 'Ulje', '4');
  const discount = page.getByLabel('Popust 1');
  await discount.focus();
  await page.getByRole('button', { name: /^Opis i popust/ }).click();
  await page.getByLabel('Popust u iznosu, RSD').fill('5oo');
  await page.getByText('Ovo nije broj.').waitFor();
  await page.keyboard.press('Escape');
  expect([await discount.inputValue(), await discount.getAttribute('aria-invalid')]).toEqual(['5oo', 'true']);

  await page.getByRole('button', { name: 'Kalkulator kursa' }).click();
  const dialog = page.getByRole('dialog', { name: 'Kalkulator kursa' });
  await dialog.getByLabel('Kurs', { exact: true }).fill('117,2');
  await dialog.getByLabel('Iznos').fill('1.2.3');
  await dialog.getByText('Ovo nije broj.').waitFor();
  expect(await dialog.getByRole('status').innerText()).toBe('–');
  await dialog.getByLabel('Iznos').fill('1.000');
  await dialog.getByText('117.200,00').waitFor();
});

walk('a draft is kept, changed and sent', async ({ open, running }) => {
  // Who has paid in advance is a matter of the day on which the samples were made.
  const advance = running.service.db.one<{ invoice_number: string; client_firm_name: string }>(
    `SELECT invoice_number, client_firm_name FROM invoices JOIN advances ON invoice_id = invoices.id
     WHERE company_id = (SELECT id FROM companies WHERE name = 'Sava Oprema d.o.o.')
       AND sales_type = 'sales' AND currency = 'RSD' AND e_invoice_status = 'Approved'
     ORDER BY amount - used DESC`
  )!;
  const page = await openForm(open);
  const number = await numberOf(page);
  await chooseBuyer(page, advance.client_firm_name);
  await page.getByText('Može da primi e-fakturu').waitFor();
  await typeLine(page, 'Ulje', '4');
  await page.getByText('Odbij plaćene avanse').click();
  await page.getByRole('checkbox', { name: advance.invoice_number }).check({ force: true });
  await page.getByLabel('Iznos za odbitak, RSD').fill('999999999');
  await page.getByLabel('Iznos za odbitak, RSD').press('Tab');
  // An invoice can't take more than it charges.
  expect(await page.getByLabel('Iznos za odbitak, RSD').inputValue()).toBe('60000');
  await page.getByLabel('Iznos za odbitak, RSD').fill('20000');
  // What is no number would be kept as another one.
  for (const [label, typed, meant] of [
    ['Cena 1', '125oo', '12500'],
    ['Količina 1', '4o', '4'],
    ['Iznos za odbitak, RSD', '2000o', '20000']
  ] as const) {
    const cell = page.getByLabel(label);
    await cell.fill(typed);
    await cell.press('Tab');
    expect(await cell.inputValue()).toBe(typed);
    await page.getByRole('button', { name: 'Sačuvaj nacrt' }).click();
    await cell.and(page.locator(':focus')).waitFor();
    await cell.fill(meant);
  }
  await page.getByRole('button', { name: 'Sačuvaj nacrt' }).click();

  await page.getByRole('heading', { name: /Izmena nacrta/ }).waitFor();
  await page.reload();
  await page.getByLabel('Količina 1').fill('6');
  await page.getByText('70.000,00 RSD').waitFor();
  await page.getByRole('link', { name: 'Partneri' }).click();
  await page.getByRole('dialog').getByText('Nastavi uređivanje').click();
  await page.getByRole('button', { name: 'Milica Šarić' }).click();
  await page.getByRole('button', { name: 'Odjavi se' }).click();
  await page.getByRole('dialog').getByText('Nastavi uređivanje').click();

  await page.getByLabel('Količina 1').fill('4');
  await sendInVain(page, loseAnswer);
  // A held key doesn't answer the question that it has brought.
  await page.getByRole('button', { name: 'Pošalji' }).focus();
  await page.keyboard.down('Enter');
  await page.getByRole('dialog').locator('button:focus').waitFor();
  await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  await confirm(page);
  await isIssued(page, number);
});

walk('a credit note names what it corrects, and a correction has no discounts', async ({ open }) => {
  const page = await openForm(open, '381');
  await chooseBuyer(page, 'Vršac Metal');
  await page.getByLabel('Izdate fakture').click();
  await page.getByRole('option').first().click();
  await page.getByRole('button', { name: /^Ukloni: / }).waitFor();

  await typeLine(page, 'Ulje', '4');
  await page.getByLabel('Kategorija PDV').click();
  await page.getByRole('option', { name: /^N,/ }).click();
  expect(await page.getByLabel('Količina 1').inputValue()).toBe('-1');
  await page.getByText('-12.500,00 RSD').waitFor();

  await page.getByRole('button', { name: 'Pregled' }).click();
  await page.getByText('Brojevi osnovnih faktura sa e-Fakture').waitFor();
});

walk('a company abroad has its own units and rates, and asks no exchange', async ({ open }) => {
  const page = await openForm(open, '381', 'Triglav Oprema d.o.o.');
  await page.getByRole('button', { name: 'Unesi ručno' }).click();
  await page.getByLabel('Naziv firme').fill('Gorska Koča');
  await page.getByLabel('Poreski broj').fill('SI12345678');
  await page.getByLabel('Adresa').fill('Planinska 1');
  await page.getByLabel('Poštanski broj').fill('4270');
  await page.getByLabel('Mesto').fill('Jesenice');
  await page.getByRole('combobox', { name: 'Naziv' }).fill('Peleti');
  await page.getByRole('textbox', { name: 'Mera' }).fill('paleta');
  await page.getByRole('textbox', { name: 'PDV' }).fill('22');
  await page.getByRole('textbox', { name: 'Cena' }).fill('310,5');
  await page.keyboard.press('Enter');
  expect(await page.getByRole('textbox', { name: 'Mera 1' }).inputValue()).toBe('paleta');
  await page.getByRole('button', { name: 'Izdaj fakturu' }).click();
  await page.getByText('Navedite fakturu').waitFor();
  await page.getByLabel('Broj fakture').fill('2026-118');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Izdaj fakturu' }).click();
  await page.getByText('Faktura je napravljena').waitFor();
  await page.getByRole('link', { name: 'Sve fakture' }).click();
  await page.getByRole('row', { name: /CN-.*378,81/ }).waitFor();
});
