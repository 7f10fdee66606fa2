import { text } from 'node:stream/consumers';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { startService } from '#service/start.ts';
import { signIn } from '#tests/sign-in.ts';
import { walk } from '#tests/walk.ts';

const rows = (page: Page) => page.locator('tbody tr.row');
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
  expect(head).toContain('Broj,Dobavljač,PIB,Datum,Kategorija,Kategorija — Šifra,Status,');
  expect(lines.length).toBeGreaterThan(0);
  for (const line of lines) expect(line).toContain(',Prevoz,transport,');

  await page.getByRole('button', { name: 'Kategorija', exact: true }).click();
  await expect
    .poll(() => page.getByRole('columnheader', { name: 'Kategorija' }).getAttribute('aria-sort'))
    .toBe('ascending');
});
