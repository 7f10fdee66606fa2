import { text } from 'node:stream/consumers';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Service } from '#service/core/service.ts';
import { signIn } from '#tests/sign-in.ts';
import { walk } from '#tests/walk.ts';

const user = 'nikola.djukic';

/** Signed in at the company of this user, on one of its pages. */
async function enter(open: (path: string, options: object) => Promise<Page>, path = '/company/invoices') {
  const page = await open('/', { user });
  await page.waitForURL('**/company/**');
  await page.goto(path);
  await rows(page).first().waitFor();
  return page;
}

const rows = (page: Page) => page.locator('tr[data-row]');
const row = (page: Page, words: string) => rows(page).filter({ hasText: words });
const search = (page: Page) => page.getByRole('searchbox', { name: 'Broj ili kupac' });
const openMenu = (page: Page, words: string) =>
  row(page, words)
    .first()
    .getByRole('button', { name: /^Radnje/ })
    .click();

type Found = { id: string; invoice_number: string; e_invoice_id: number; company_id: string };
async function searchFor(page: Page, number: string) {
  await search(page).fill(number);
  await expect.poll(() => rows(page).count()).toBe(1);
}

/** The newest sales invoice of the company for which a condition holds. */
const find = ({ db }: Service, condition: string) =>
  db.one<Found>(
    `SELECT * FROM invoices WHERE sales_type = 'sales' AND ${condition}
       AND company_id = (SELECT id FROM companies WHERE name = 'Sava Oprema d.o.o.')
     ORDER BY invoice_date DESC, id DESC`
  )!;

walk('invoices are narrowed down, and an empty list leads back', async ({ open }) => {
  const page = await enter(open);
  const all = page.getByRole('tab', { name: /^Sve/ });
  await page.getByRole('tab', { name: /^Avansne/ }).click();
  await expect.poll(() => rows(page).first().innerText()).toMatch(/^\s*A-/);

  await search(page).fill('nema je');
  await page.getByText('Nema takvih faktura').waitFor();
  await page.getByRole('button', { name: 'Ukloni filtere' }).click();
  await rows(page).first().waitFor();
  expect(await all.getAttribute('aria-selected')).toBe('true');
  expect(await search(page).inputValue()).toBe('');

  await page.getByRole('button', { name: 'Filteri' }).click();
  await page.getByRole('button', { name: 'Dodaj filter' }).click();
  await page.getByRole('menuitem', { name: 'Iznos' }).click();
  const least = page.getByRole('group', { name: 'Iznos' }).getByLabel('Od');
  const states: [string, string | null][] = [];
  for (const typed of ['99.999.999', '1.2.3', '12,5']) {
    await least.fill(typed);
    await least.press('Enter');
    states.push([await least.inputValue(), await least.getAttribute('aria-invalid')]);
    // The list goes on as it was, under what can't be read.
    if (typed !== '12,5') await page.getByText('Nema takvih faktura').waitFor();
  }
  expect(states).toEqual([
    ['99.999.999,00', null],
    ['1.2.3', 'true'],
    ['12,50', null]
  ]);
  await page.keyboard.press('Escape');

  await rows(page).first().focus();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.locator('[data-panel]').first().waitFor();
  await expect.poll(() => rows(page).nth(1).getAttribute('aria-current')).toBe('true');
});

walk('an invoice is cancelled once it has a reason and a number', async ({ open, running }) => {
  const page = await enter(open);
  const { invoice_number: sent } = find(running.service, `type = '380' AND e_invoice_status = 'Approved'`);
  await searchFor(page, sent);
  await openMenu(page, sent);
  await page.getByRole('menuitem', { name: 'Storniraj fakturu' }).click();

  const dialog = page.getByRole('dialog', { name: `Storniraj fakturu ${sent}` });
  await dialog.getByRole('button', { name: 'Storniraj fakturu' }).click();
  await dialog.getByText('Unesite razlog storniranja.').waitFor();
  await dialog.getByLabel('Razlog').fill('Pogrešna cena');
  await dialog.getByLabel('Broj storno dokumenta').fill(sent);
  await dialog.getByRole('button', { name: 'Storniraj fakturu' }).click();
  await page.getByText('Taj broj već ima drugi dokument.').waitFor();
  await dialog.getByLabel('Broj storno dokumenta').fill(`S-${sent}`);
  await page.keyboard.press('Enter');
  await row(page, 'Stornirana').waitFor();
  await dialog.waitFor({ state: 'detached' });

  await search(page).fill('');
  await rows(page).nth(2).waitFor();
  await openMenu(page, 'Nacrt');
  await page.getByRole('menuitem', { name: 'Poništi fakturu' }).click();
  await page.getByLabel('Razlog').fill('  ');
  await page.getByRole('dialog').getByRole('button', { name: 'Poništi fakturu' }).click();
  await page.getByText('Unesite razlog poništavanja.').waitFor();
  await page.getByLabel('Razlog').fill('Kupac je odustao');
  await page.getByRole('dialog').getByRole('button', { name: 'Poništi fakturu' }).click();
  await row(page, 'Poništena').waitFor();
});

walk('a link opens its invoice once, and keeps what it narrows the list to', async ({ open, running }) => {
  const old = find(running.service, `e_invoice_status = 'Approved' AND invoice_number LIKE '%-0010'`);
  const page = await enter(open, `/company/invoices?invoiceId=${old.id}&status=Storno`);
  const panel = page.locator('[data-panel]').filter({ hasText: old.invoice_number });
  await panel.first().waitFor();
  await page.waitForURL('**/rs/company/domace/invoices?status=Storno');
  await expect.poll(() => rows(page).filter({ hasNotText: 'Stornirana' }).count()).toBe(0);
  await page.getByRole('link', { name: 'Izlazne fakture' }).click();
  await row(page, 'Odobrena').first().waitFor();

  const firstSearch = page.waitForRequest(/\/invoices\/search/);
  await page.goto(`/company/invoices?invoice_number=${old.invoice_number}`);
  expect((await firstSearch).url()).toContain(`search=${old.invoice_number}`);
  await panel.first().waitFor();
  await page.waitForURL('**/rs/company/domace/invoices');
  expect(await search(page).inputValue()).toBe(old.invoice_number);

  await page.goto('/company/invoices?invoiceId=nema');
  await page.getByText('Ovo više ne postoji ili vam nije dostupno').waitFor();
  await page.waitForURL('**/rs/company/domace/invoices');
});

walk('a synchronisation brings the statuses of the exchange into the list', async ({ open, running }) => {
  const { db } = running.service;
  const { invoice_number: number, e_invoice_id: id } = find(running.service, `e_invoice_status = 'Sent'`);
  const page = await enter(open);
  await searchFor(page, number);
  db.run(`UPDATE exchange_invoices SET status = 'Approved', changed_at = :now WHERE id = :id`, {
    id,
    now: new Date().toISOString()
  });

  await page.getByRole('button', { name: 'Radnje' }).first().click();
  await page.getByRole('menuitem', { name: 'Sinhronizuj' }).click();
  const dialog = page.getByRole('dialog', { name: 'Sinhronizacija faktura' });
  await dialog.getByLabel(/^Od\*$/).fill('');
  await dialog.getByRole('button', { name: 'Sinhronizuj' }).click();
  await page.getByText('Izaberite ispravan period sinhronizacije').waitFor();
  await dialog.getByRole('button', { name: 'Poslednja 3 meseca' }).click();
  await dialog.getByRole('button', { name: 'Sinhronizuj' }).click();
  await page.getByText('Sinhronizacija je počela').waitFor();
  await row(page, 'Odobrena').waitFor();
});

walk('list and open invoice follow the exchange when the user comes back', async ({ open, running }) => {
  const { db } = running.service;
  const { id, invoice_number: number } = find(running.service, `e_invoice_status = 'Sent'`);
  const comeBack = async (status: string) => {
    db.run('UPDATE invoices SET e_invoice_status = :status, version = version + 1 WHERE id = :id', {
      id,
      status
    });
    await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  };
  const page = await enter(open);
  await searchFor(page, number);
  await row(page, number).getByRole('checkbox').check();
  await comeBack('Approved');
  await row(page, 'Odobrena').waitFor();
  expect(await row(page, number).getByRole('checkbox').isChecked()).toBe(true);

  await row(page, number).click();
  const panel = page.locator('[data-panel]');
  await panel.getByText('Odobrena').first().waitFor();
  await panel.getByRole('tab', { name: 'Dokument' }).click();
  const paper = await panel.getByRole('document').elementHandle();
  // The window looks for news at most every five seconds.
  await page.waitForTimeout(5000);
  await comeBack('Rejected');
  await panel.getByText('Odbijena').first().waitFor({ state: 'attached' });
  expect(await paper?.evaluate((element) => element.isConnected)).toBe(true);
});

walk('the list is saved as a file, and invoices of another program come in', async ({ open, running }) => {
  const page = await enter(open);
  await page.getByRole('tab', { name: /^Odobrenja/ }).click();
  await expect.poll(() => rows(page).nth(1).innerText()).toMatch(/^\s*KO-/);
  const count = await rows(page).count();
  await page.getByRole('button', { name: 'Izvezi' }).click();
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('button', { name: 'CSV' }).click()
  ]);
  const lines = (await text(await download.createReadStream())).trimEnd().split('\r\n');
  expect(lines).toHaveLength(count + 1);
  expect(lines[0]).toMatch(/^Broj;Kupac;/);

  const {
    id,
    company_id: companyId,
    invoice_number: number
  } = find(running.service, `type = '380' AND status = 'sent'`);
  const answer = await page.request.get(`/v1/company/${companyId}/invoices/${id}/document/xml`, {
    headers: await signIn(running.address, user)
  });
  const xml = await answer.text();
  const file = (name: string, content: string) => ({
    name,
    mimeType: 'text/xml',
    buffer: Buffer.from(content)
  });

  await page.getByRole('button', { name: 'Nova faktura' }).click();
  await page.getByRole('menuitem', { name: 'Uvezi iz XML fajlova' }).click();
  const dialog = page.getByRole('dialog', { name: 'Uvoz faktura' });
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    dialog.getByRole('button', { name: 'Izaberi fajlove' }).click()
  ]);
  await chooser.setFiles([
    file('nova.xml', xml.replaceAll(number, 'STARI-77')),
    file('ista.xml', xml),
    file('pismo.xml', '<pismo/>')
  ]);
  await dialog.getByRole('button', { name: 'Uvezi (3)' }).click();
  await page.getByText('Uvezena je 1 faktura').waitFor();
  expect(await dialog.getByRole('listitem').allInnerTexts()).toEqual([
    expect.stringMatching(/ista\.xml\s+Faktura sa ovim brojem već postoji\./),
    expect.stringMatching(/pismo\.xml\s+Ovo nije e-faktura\./)
  ]);
  await page.keyboard.press('Escape');
  await page.getByRole('tab', { name: /^Sve/ }).click();
  await searchFor(page, 'stari-77');
});

walk('an advance tells where it was used', async ({ open }) => {
  const page = await enter(open, '/company/domace/advances');
  const used = page.getByRole('button', { name: /^Iskorišćeno/ });
  await used.click();
  expect(await used.getAttribute('aria-pressed')).toBe('true');
  await expect.poll(() => row(page, 'Neiskorišćeno').count()).toBe(0);

  await rows(page).first().getByRole('button', { name: 'Detalji' }).click();
  const invoice = page.getByRole('button', { name: /^\d{4}-\d{4}$/ }).first();
  const number = await invoice.innerText();
  await invoice.click();
  await page
    .locator('[data-panel]')
    .filter({ hasText: `Faktura ${number}` })
    .first()
    .waitFor();
});

walk('ticks last over pages, and all that was found can be saved without a few', async ({ open }) => {
  const page = await enter(open);
  const says = (words: string | RegExp) => page.getByRole('status').filter({ hasText: words }).waitFor();
  const tick = (place: number) => rows(page).nth(place).getByRole('checkbox');
  await tick(1).check();
  await tick(3).click({ modifiers: ['Shift'] });
  await page.getByRole('button', { name: 'Stranica 2' }).click();
  await page.getByText(/^26–50 od/).waitFor();
  await tick(0).check();
  await says('Izabrana 4 reda');

  await page.getByRole('checkbox', { name: 'Izaberi sve' }).check();
  await says('Izabrano 28 redova');
  const all = page.getByRole('button', { name: /^Izaberi svih/ });
  const total = Number((await all.innerText()).replace(/\D/g, ''));
  await all.click();
  await tick(0).uncheck();
  await page.getByRole('button', { name: 'Izvezi' }).click();
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('button', { name: 'CSV' }).click()
  ]);
  const lines = (await text(await download.createReadStream())).trimEnd().split('\r\n');
  expect(lines).toHaveLength(total);
});

walk('who comes back to a list finds it as he left it', async ({ open }) => {
  const page = await enter(open);
  await search(page).fill('vršac');
  await expect.poll(() => rows(page).filter({ hasNotText: 'Vršac Metal' }).count()).toBe(0);
  await search(page).press('ArrowDown');
  expect(
    await rows(page)
      .first()
      .evaluate((element) => element === document.activeElement)
  ).toBe(true);

  await page.getByRole('link', { name: 'Partneri' }).click();
  await page.getByRole('heading', { name: 'Partneri' }).waitFor();
  await page.getByRole('searchbox', { name: 'Traži' }).fill('dunav');
  await page.getByText('1–1 od 1').waitFor();
  await page.goBack();
  await search(page).waitFor();
  expect(await search(page).inputValue()).toBe('vršac');
  await row(page, 'Vršac Metal').first().waitFor();
  await page.getByRole('link', { name: 'Partneri' }).click();
  await page.getByText('1–1 od 1').waitFor();
});
