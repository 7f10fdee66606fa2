import { text } from 'node:stream/consumers';
import { PDFDocument } from '@cantoo/pdf-lib';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { startService } from '#service/start.ts';
import { signIn } from '#tests/sign-in.ts';
import { walk } from '#tests/walk.ts';

const rows = (page: Page) => page.locator('tr[data-row]');
const row = (page: Page, words: string) => rows(page).filter({ hasText: words });

/** Signed in at the one company of this user, on one of its pages. */
async function enter(open: (path: string, options: object) => Promise<Page>, user: string, path: string) {
  const page = await open('/', { user });
  await page.waitForURL('**/company/**');
  await page.goto(path);
  await rows(page).first().waitFor();
  return page;
}

/** An invoice of Sava Oprema goes to the exchange. */
async function issueToVrsac({ address, service: { db } }: Awaited<ReturnType<typeof startService>>) {
  const { id } = db.one<{ id: string }>("SELECT id FROM companies WHERE name = 'Sava Oprema d.o.o.'")!;
  const item = { name: 'Godišnji servis prese', jm_price: 64_000, quantity: 1, jm: 'H87' };
  const today = new Date().toISOString().slice(0, 10);
  const answer = await fetch(`${address}/v1/company/${id}/invoices`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...(await signIn(address, 'nikola.djukic')) },
    body: JSON.stringify({
      operation_id: `walk-${Date.now()}`,
      invoice: {
        type: '380',
        invoice_date: today,
        promet_date: today,
        currency: 'RSD',
        client_firm_name: 'Vršac Metal d.o.o.',
        client_pib: '100948572',
        client_address: 'Podvršanska 24',
        client_zip: '26300',
        client_city: 'Vršac'
      },
      items: [{ ...item, tax_category: 'S20', tax: '20' }]
    })
  });
  const invoice = (await answer.json()) as { invoice_number: string; e_invoice_id: string };
  return { number: invoice.invoice_number, eInvoiceId: Number(invoice.e_invoice_id) };
}

walk(
  'an invoice arrives at the other company, is approved there, and the seller sees it',
  async ({ open, order, running }) => {
    const { number, eInvoiceId } = await issueToVrsac(running);
    const isArrived = () =>
      running.service.db.one(
        `SELECT 1 FROM invoices WHERE sales_type = 'purchase' AND e_invoice_id = :eInvoiceId`,
        { eInvoiceId }
      );
    await expect.poll(isArrived).toBeTruthy();

    const buyer = await enter(open, 'vrsac.nabavka', '/company/invoices/purchases');
    const invoice = row(buyer, number).filter({ hasText: 'Sava Oprema' });
    expect(await invoice.innerText()).toMatch(/Održavanje[^]*Nova/);
    await buyer.getByRole('button', { name: /^Obaveštenja/ }).click();
    const news = buyer.getByRole('dialog', { name: 'Obaveštenja' });
    await news.getByText(`${number} · Sava Oprema`).click();
    const panel = buyer.getByRole('region', { name: `Faktura ${number}` });
    const approve = panel.getByRole('button', { name: 'Odobri', exact: true });
    await approve.waitFor();
    await panel.getByText('Pregledana').first().waitFor();
    await buyer.waitForURL('**/rs/company/domace/purchases');

    const dialog = buyer.getByRole('dialog', { name: `Odobri fakturu ${number}` });
    const note = dialog.getByLabel('Napomena');
    const ask = async () => {
      await invoice.getByRole('button', { name: /^Radnje/ }).click();
      await buyer.getByRole('menuitem', { name: 'Odobri fakturu' }).click();
    };
    await order({ path: '/document/invoice/accept-reject', kind: 'error', status: 503 });
    await ask();
    await note.fill('Plaćamo u petak');
    await dialog.getByRole('button', { name: 'Odobri fakturu' }).click();
    await buyer.getByText('Odluka o fakturi nije zabeležena').waitFor();
    // What was written outlives the failure.
    await ask();
    expect(await note.inputValue()).toBe('Plaćamo u petak');
    await dialog.getByRole('button', { name: 'Odobri fakturu' }).click();
    await invoice.getByText('Odobrena').waitFor();
    await approve.waitFor({ state: 'detached' });

    const seller = await enter(open, 'nikola.djukic', '/company/invoices');
    await row(seller, number).getByText('Odobrena').waitFor();
  }
);

walk('received invoices are narrowed to a category and saved as they are shown', async ({ open }) => {
  const page = await enter(open, 'nikola.djukic', '/company/domace/purchases');
  await page.getByTestId('purchase-expense-category-trigger').click();
  await page.getByRole('option', { name: 'Prevoz' }).click();
  await expect.poll(async () => (await rows(page).count()) - (await row(page, 'Prevoz').count())).toBe(0);

  await page.getByRole('button', { name: 'Izvezi' }).click();
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('button', { name: 'CSV' }).click()
  ]);
  const [head, ...lines] = (await text(await download.createReadStream())).trimEnd().split('\r\n');
  expect(head).toContain('Broj;Dobavljač;PIB;Datum;Kategorija;Kategorija — Šifra;Status;');
  expect(lines.length).toBeGreaterThan(0);
  for (const line of lines) expect(line).toContain(';Prevoz;transport;');

  await page.getByRole('button', { name: 'Kategorija', exact: true }).click();
  await expect
    .poll(() => page.getByRole('columnheader', { name: 'Kategorija' }).getAttribute('aria-sort'))
    .toBe('ascending');
});

/** A bill from Bremen, as its supplier's program prints it. */
async function billOf(number: string) {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage([595, 842]);
  const lines = [
    'Brandt OHG - Hafenstr. 12 - 28217 Bremen',
    'Sava Oprema d.o.o.',
    `Rechnung Nr. ${number}`,
    'Rechnungsdatum: 07.05.2026',
    'Bezeichnung   Menge   Preis   Gesamt',
    'Dichtungssatz   25   17,40   435,00',
    'Gesamtbetrag EUR   435,00'
  ];
  for (const [row, line] of lines.entries()) {
    for (const [column, text] of line.split('   ').entries()) {
      page.drawText(text, { x: 40 + column * 130, y: 780 - row * 20, size: 10 });
    }
  }
  return { name: `${number}.pdf`, mimeType: 'application/pdf', buffer: Buffer.from(await pdf.save()) };
}

walk(
  'a foreign bill is read, checked beside its document, and imported over a colleague’s change',
  async ({ open }) => {
    const path = '/company/strane/purchases?invoiceImport=1';
    const page = await enter(open, 'nikola.djukic', path);
    const [chooser] = await Promise.all([
      page.waitForEvent('filechooser'),
      page.getByRole('button', { name: 'Izaberi fajlove' }).click()
    ]);
    const unusable = { name: 'beleška.txt', mimeType: 'text/plain', buffer: Buffer.from('x') };
    await chooser.setFiles([await billOf('26-118'), unusable]);
    await page.getByText(/^Dodato: 1.*izostavljeni/).waitFor();

    const review = async (at: Page) => {
      await at
        .getByRole('listitem')
        .filter({ hasText: '26-118' })
        .getByRole('button', { name: 'Proveri' })
        .click();
      return at.getByRole('textbox', { name: 'Broj', exact: true });
    };
    const number = await review(page);
    expect(await number.inputValue()).toBe('26-118');
    await page.getByText('Isto kao na dokumentu').waitFor();
    await number.focus();
    await page.locator('[data-evidence]').waitFor();

    const colleague = await enter(open, 'nikola.djukic', path);
    await (await review(colleague)).fill('26-119');
    await colleague.getByRole('button', { name: 'Sačuvaj za kasnije' }).click();
    await colleague.getByText('Sačuvano za kasnije').waitFor();

    // What is no number would be imported as another price.
    const price = page.getByLabel('Cena 1');
    await price.fill('17,4o');
    await page.getByRole('button', { name: 'Uvezi fakturu' }).click();
    await price.and(page.locator(':focus')).waitFor();
    await price.fill('17,40');

    await number.fill('26-120');
    await page.getByRole('button', { name: 'Uvezi fakturu' }).click();
    await page.getByText('Neko je u međuvremenu izmenio ovu fakturu').waitFor();
    expect(await number.inputValue()).toBe('26-120');
    await page.getByRole('button', { name: 'Uvezi fakturu' }).click();
    await page.getByText('Faktura je uvezena').first().waitFor();
    await page.keyboard.press('Escape');
    await row(page, '26-120').filter({ hasText: 'Brandt OHG' }).getByText('435,00').waitFor();
  }
);
