import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { startService } from '#service/start.ts';
import { loseAnswer, walk } from '#tests/walk.ts';

const list = '/rs/company/domace/invoices';
const company = 'Sava Oprema d.o.o.';
const user = 'milica.saric';

/** The sales list of the sample company, or an invoice that the address names. */
async function enter(page: Page, target = '') {
  await page.getByText(company).click();
  await page.waitForURL(/\/company\//);
  await page.goto(list + target);
  await page.getByRole('row').nth(2).waitFor();
}

/** The newest invoice of the company that stands so at the exchange and takes no part in advances. */
const findInvoice = (
  { service }: Awaited<ReturnType<typeof startService>>,
  salesType: 'sales' | 'purchase',
  exchangeStatus: string
) =>
  service.db.one<{ id: string; invoice_number: string; e_invoice_id: number }>(
    `SELECT id, invoice_number, e_invoice_id FROM invoices
     WHERE company_id = (SELECT id FROM companies WHERE name = :company)
       AND sales_type = :salesType AND e_invoice_status = :exchangeStatus
       AND id NOT IN (SELECT invoice_id FROM invoice_links) AND type = '380'
     ORDER BY invoice_date DESC`,
    { company, salesType, exchangeStatus }
  )!;

async function askForStorno(page: Page, panel: ReturnType<Page['getByRole']>) {
  await panel.getByRole('button', { name: 'Radnje' }).click();
  await page.getByRole('menuitem', { name: 'Storniraj fakturu' }).click();
}

walk('an invoice keeps what is typed, wherever its panel goes', async ({ open, running }) => {
  const { invoice_number: number } = findInvoice(running, 'sales', 'Approved');
  const page = await open('/?manual=true', { user });
  await enter(page, `?invoice_number=${number}`);
  const panel = page.getByRole('region', { name: `Faktura ${number}` });
  await panel.getByText('Za plaćanje').waitFor();
  await panel.getByRole('tab', { name: 'Dokument' }).click();
  await panel.getByRole('region', { name: 'Strana 1 od 1' }).waitFor();
  await panel.getByRole('tab', { name: 'XML' }).click();
  await panel.getByText('<cbc:InvoiceTypeCode>380').waitFor();
  await panel.getByRole('tab', { name: 'Sertifikati' }).click();
  await panel.getByText('Serijski broj').first().waitFor();

  await askForStorno(page, panel);
  const reason = panel.getByLabel('Razlog');
  await reason.fill('Pogrešna cena');
  await reason.press('Escape');
  await page.getByRole('dialog', { name: 'Izmene nisu sačuvane' }).getByText('Nastavi uređivanje').click();
  for (const deed of ['Preko celog prozora', 'Pored stranice', 'Umanji dokument']) {
    await panel.getByRole('button', { name: deed }).click();
  }
  await page.getByRole('navigation', { name: 'Umanjeni dokumenti' }).getByText(number).click();
  expect(await reason.inputValue()).toBe('Pogrešna cena');
  expect(await panel.getByRole('tab', { name: 'Sertifikati' }).getAttribute('aria-selected')).toBe('true');

  // Closing the panel, leaving the company and signing out ask first.
  const question = page.getByRole('dialog', { name: 'Odbaciti izmene?' });
  const keep = () => question.getByText('Nastavi uređivanje').click();
  await panel.getByRole('button', { name: 'Zatvori' }).click();
  await keep();
  await page.getByTitle('Druga firma').click();
  await keep();
  await page.getByRole('button', { name: 'Milica Šarić' }).click();
  await page.getByRole('button', { name: 'Odjavi se' }).click();
  await keep();
  expect(await reason.inputValue()).toBe('Pogrešna cena');
  await page.getByTitle('Druga firma').click();
  await question.getByRole('button', { name: 'Odbaci izmene' }).click();
  await page.waitForURL(/manual=true/);
});

walk('a storno whose answer was lost cancels once, and the list follows', async ({ open, running }) => {
  const { invoice_number: number } = findInvoice(running, 'sales', 'Approved');
  const page = await open('/?manual=true', { user });
  await enter(page, `?invoice_number=${number}`);
  const panel = page.getByRole('region', { name: `Faktura ${number}` });
  await askForStorno(page, panel);
  const storno = panel.getByRole('button', { name: 'Storniraj fakturu' });
  await storno.click();
  await panel.getByText('Unesite razlog storniranja.').waitFor();
  await panel.getByLabel('Broj storno dokumenta').fill(`S-${number}`);
  await panel.getByLabel('Razlog').fill('Pogrešna cena');

  await page.route('**/document/invoice/storno', loseAnswer);
  await storno.click();
  await page.getByText('Ne zna se da li je uspelo').waitFor();
  await page.unroute('**/document/invoice/storno');
  await storno.click();
  await page.getByText('Faktura je stornirana').waitFor();
  await panel.getByText('Stornirana').first().waitFor();
  await page.getByRole('row', { name: number }).getByText('Stornirana').waitFor();
});

walk('a received invoice is approved, and the sender hears of it', async ({ open, running }) => {
  const { db } = running.service;
  const invoice = findInvoice(running, 'purchase', 'Approved');
  // Whether the samples leave one undecided is a matter of the day.
  db.run(`UPDATE exchange_invoices SET status = 'Sent' WHERE id = :id`, { id: invoice.e_invoice_id });
  db.run(`UPDATE invoices SET e_invoice_status = 'Sent' WHERE e_invoice_id = :id`, {
    id: invoice.e_invoice_id
  });
  const page = await open('/?manual=true', { user });
  await enter(page, `?invoiceId=${invoice.id}`);
  await page
    .getByRole('region', { name: /^Faktura/ })
    .getByText('Pregledana')
    .first()
    .waitFor();
  await page.getByRole('button', { name: 'Odobri', exact: true }).click();
  await page.getByRole('button', { name: 'Odobri fakturu' }).click();
  await page.getByText('Faktura je odobrena').waitFor();
  const statuses = db.all<{ e_invoice_status: string }>(
    'SELECT e_invoice_status FROM invoices WHERE e_invoice_id = :id',
    { id: invoice.e_invoice_id }
  );
  expect(statuses.map(({ e_invoice_status: status }) => status)).toEqual(['Approved', 'Approved']);
});

walk(
  'in a narrow window the panel lies over the page, and pressing beside it puts it away',
  async ({ open }) => {
    const page = await open('/?manual=true', { user, width: 800 });
    await enter(page);
    await page.getByRole('row').nth(5).click();
    const panel = page.getByRole('region').filter({ hasText: 'Za plaćanje' });
    await panel.waitFor();
    await page
      .getByRole('button', { name: 'Umanji dokument' })
      .first()
      .click({ position: { x: 20, y: 300 } });
    await panel.waitFor({ state: 'hidden' });
    await page.getByRole('button', { name: 'Zatvori sve' }).click();
    await page.getByRole('navigation', { name: 'Umanjeni dokumenti' }).waitFor({ state: 'detached' });
  }
);

walk('a draft that a colleague issues becomes an invoice under the reader', async ({ open, running }) => {
  const page = await open('/?manual=true', { user });
  await enter(page, '?status=draft');
  await page.getByRole('row').nth(1).click();
  await page.getByRole('button', { name: 'Izmeni nacrt' }).waitFor();
  running.service.db.run(
    `UPDATE invoices SET status = 'not_sef', version = version + 1 WHERE status = 'draft'`
  );
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await page.getByRole('tab', { name: 'XML' }).waitFor();
});

walk('signing is refused in a browser', async ({ open }) => {
  const page = await open('/?manual=true', { user });
  await enter(page);
  await page.getByRole('tab', { name: 'Predračuni' }).click();
  await page.getByRole('row', { name: /P-20/ }).first().click();
  await page.getByRole('button', { name: 'Potpiši elektronski' }).click();
  await page.getByText('Za elektronsko potpisivanje je potrebna desktop aplikacija.').waitFor();
  expect(await page.getByRole('button', { name: 'Potpiši', exact: true }).count()).toBe(0);
});

walk('a quick e-invoice goes to the exchange once', async ({ open, running }) => {
  const page = await open('/?manual=true', { user });
  await enter(page);
  await page.getByRole('button', { name: 'Nova faktura' }).click();
  await page.getByRole('menuitem', { name: 'Brza e-faktura' }).click();
  const dialog = page.getByRole('dialog', { name: 'Izdaj e-fakturu' });
  await dialog.getByRole('searchbox').fill('Zlatar');
  await dialog.getByRole('button', { name: /^Zlatar Drvo/ }).click();
  await dialog.getByRole('combobox', { name: 'Stavke' }).fill('servis');
  await page
    .getByRole('option', { name: /servis/i })
    .first()
    .waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await dialog.getByText('Za plaćanje').waitFor();

  const count = () =>
    running.service.db.one<{ count: number }>('SELECT COUNT(*) AS count FROM exchange_invoices')!.count;
  const before = count();
  await dialog.getByRole('button', { name: 'Posalji na SEF' }).dblclick();
  await dialog.waitFor({ state: 'detached' });
  expect(count()).toBe(before + 1);
});
