import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { emit } from '#service/core/events.ts';
import type { Service } from '#service/core/service.ts';
import { pdfFile } from '#service/drive/sample-files.ts';
import { putMessage } from '#service/email/sample-server.ts';
import { findBarriers } from '#tests/barriers.ts';
import { loseAnswer, walk } from '#tests/walk.ts';

const owner = { user: 'milica.saric', theme: 'system' } as const;
const chooseCompany = (page: Page, name = 'Sava Oprema d.o.o.') => page.getByText(name).first().click();

walk('the settings tell how each connection stands, and lead to what is to be done', async ({ open }) => {
  const page = await open('/rs/company/settings?tab=integrations', owner);
  await chooseCompany(page);
  await page.getByRole('link', { name: /^SEF .*Još nije sinhronizovano/ }).waitFor();
  await page.getByRole('link', { name: /^BizniSoft .*Nije dovršeno/ }).waitFor();
  await page.getByRole('link', { name: 'Poveži: SAP Business One' }).waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await page.getByRole('link', { name: 'Dovrši podešavanje' }).click();
  await page.getByRole('heading', { name: 'Izaberite magacin za još 2 mesta' }).waitFor();
});

/** A bank statement comes by mail. */
async function sendStatement(service: Service, name: string) {
  const address = 'racuni@savaoprema.rs';
  const { bytes } = await pdfFile([name, 'Datum: 12.10.2026.', 'Ukupno: 1.200,00 RSD']);
  const letter = [
    `Message-ID: <${name.replace(/\W/g, '')}@banka.rs>`,
    'From: Savska banka <izvodi@banka.rs>',
    `To: ${address}`,
    `Subject: ${name}`,
    `Date: ${new Date().toUTCString()}`,
    'Content-Type: application/pdf; name="Izvod.pdf"',
    'Content-Disposition: attachment; filename="Izvod.pdf"',
    'Content-Transfer-Encoding: base64',
    '',
    Buffer.from(bytes).toString('base64')
  ].join('\r\n');
  await putMessage(service, address, Buffer.from(letter), { folder: 'INBOX' });
  service.db.transaction(() => emit(service.db, 'email.sample-delivered', { address }));
}

walk('a workflow rests and works as it is told to, and its runs show that', async ({ open, running }) => {
  const page = await open('/rs/company/workflows?view=templates', owner);
  await chooseCompany(page);
  const mail = page.getByRole('listitem').filter({ hasText: 'Dokumenti iz pošte u fascikle' });
  await mail.getByRole('button', { name: 'Pauziraj' }).click();
  await mail.getByText('Pauzirano').waitFor();

  await page.goto('/rs/company/workflows/operations');
  const failed = page.getByRole('row', { name: /racuni@.*Nije uspelo/ });
  await failed.getByRole('button', { name: 'Ponovi' }).click();
  await page.getByText('Tok je pauziran. Prvo ga uključite.').waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await page.getByRole('link', { name: 'Podesi tokove' }).click();

  await mail.getByRole('button', { name: 'Uključi' }).click();
  const routing = page.getByRole('dialog', { name: 'Dokumenti iz pošte u fascikle' });
  await routing.getByRole('checkbox', { name: 'Dobavljač' }).uncheck();
  expect(await findBarriers(page)).toEqual([]);
  await routing.getByRole('button', { name: 'Uključi' }).click();
  await mail.getByText('U upotrebi').waitFor();

  await sendStatement(running.service, 'Izvod broj 901');
  await page.goto('/rs/company/workflows');
  await page.getByRole('link', { name: 'Rad: Dokumenti iz pošte u fascikle' }).click();
  const run = page.getByRole('row', { name: /Izvod broj 901.*Uspelo/ });
  await expect
    .poll(
      async () => {
        await page.getByRole('button', { name: 'Osveži' }).click();
        return run.count();
      },
      { interval: 500 }
    )
    .toBe(1);

  await page
    .getByRole('button', { name: /Rešeno: racuni@/ })
    .first()
    .click();
  await page.getByText('Označeno kao rešeno').waitFor();
});

walk('an invoice goes over Peppol once, to a receiver who was checked', async ({ open, running }) => {
  // Samples are numbered up to the day on which they were made.
  const { number } = running.service.db.one<{ number: string }>(
    `SELECT invoice_number AS number FROM invoices WHERE client_firm_name LIKE 'Učka %' AND type = '380'
       AND sales_type = 'sales' ORDER BY invoice_date DESC, id DESC LIMIT 1`
  )!;
  const page = await open('/eu/company/integrations/peppol', owner);
  await chooseCompany(page, 'Triglav Oprema d.o.o.');
  await page.getByRole('button', { name: 'Pošalji fakturu' }).click();
  const sending = page.getByRole('dialog', { name: 'Pošalji fakturu' });
  await sending.getByRole('combobox', { name: 'Faktura' }).click();
  await page.getByRole('option', { name: new RegExp(`^${number}`) }).click();
  const send = sending.getByRole('button', { name: 'Pošalji' });
  expect(await send.isDisabled()).toBe(true);
  // The buyer's number comes from the invoice, and the Enter key only checks it.
  await sending.getByRole('textbox', { name: 'Broj primaoca' }).press('Enter');
  await sending.getByText('Peppol BIS Billing').waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await page.route('**/peppol/documents', loseAnswer, { times: 1 });
  await send.click();
  await page.getByText('ništa neće nastati dvaput').waitFor();
  await send.click();
  const sent = page.getByRole('row', { name: new RegExp(`${number}.*Isporučeno`) });
  await sent.waitFor();
  expect(await sent.count()).toBe(1);
});
