import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { loseAnswer, walk } from '#tests/walk.ts';

const owner = { user: 'milica.saric', theme: 'system' } as const;
const placeOf = (subtab: string) => `/rs/company/settings?tab=api&subtab=${subtab}`;
const chooseCompany = (page: Page) => page.getByText('Sava Oprema d.o.o.').first().click();

walk(
  'a program works with its key once that was reviewed, until it is revoked',
  async ({ open, running }) => {
    const page = await open(placeOf('api-keys'), owner);
    await chooseCompany(page);
    await page.getByRole('button', { name: 'Novi ključ' }).click();
    const adding = page.getByRole('dialog', { name: 'Novi ključ' });
    const create = adding.getByRole('button', { name: 'Napravi ključ' });
    await adding.getByLabel('Naziv').fill('Blagajna');
    await create.click();
    await adding.getByText('Izaberite bar jednu dozvolu').waitFor();
    await adding.getByRole('checkbox', { name: 'Partneri: čita' }).check();
    expect(await findBarriers(page)).toEqual([]);
    // Nobody knows the secret of a key whose answer got lost, but it can be seen and deleted.
    await page.route('**/features/api-keys/', loseAnswer, { times: 1 });
    await create.click();
    await adding.getByText('Odgovor servera nije stigao').waitFor();
    await create.click();
    const secret = await page.getByRole('textbox', { name: 'Ključ' }).inputValue();
    await page.getByRole('button', { name: 'Gotovo' }).click();
    const rows = page.getByRole('row', { name: /Blagajna.*Čeka pregled/ });
    expect(await rows.count()).toBe(2);
    expect(await page.content()).not.toContain(secret);

    const companyId = /company\/([^/?]+)/.exec(page.url())![1];
    const listPartners = async () => {
      const headers = { Authorization: `Bearer ${secret}` };
      return (await fetch(`${running.address}/v1/company/${companyId}/partners`, { headers })).status;
    };
    expect(await listPartners()).toBe(403);
    await rows.first().click();
    const panel = page.getByRole('dialog', { name: 'Blagajna' });
    await panel.getByRole('checkbox', { name: 'Kancelarija' }).check();
    expect(await panel.getByRole('button', { name: 'Uključi ključ' }).isDisabled()).toBe(true);
    await panel.getByRole('checkbox', { name: 'Potvrđujem' }).check();
    await panel.getByRole('button', { name: 'Uključi ključ' }).click();
    await page.getByText('Ključ je uključen').waitFor();
    expect(await listPartners()).toBe(200);

    await page.getByRole('row', { name: /Blagajna.*Radi/ }).click();
    expect(await panel.getByRole('checkbox', { name: 'Kancelarija' }).isChecked()).toBe(true);
    await panel.getByRole('button', { name: 'Opozovi' }).click();
    await page
      .getByRole('dialog', { name: /^Opozvati/ })
      .getByRole('button', { name: 'Opozovi' })
      .click();
    await page.getByRole('row', { name: /Blagajna.*Opozvan/, includeHidden: true }).waitFor();
    expect(await listPartners()).toBe(401);
  }
);

walk('an address hears of events, and each delivery says what came back', async ({ open }) => {
  const page = await open(placeOf('webhooks'), owner);
  await chooseCompany(page);
  await page.getByText('Uključene 0 od 5, upisane 2 od 10 adresa').waitFor();
  await page.getByRole('button', { name: 'Nova adresa' }).click();
  const form = page.getByRole('dialog', { name: 'Nova adresa' });
  const address = form.getByRole('textbox', { name: 'Adresa' });
  await address.fill('http://127.0.0.1/prijem');
  await form.getByRole('checkbox', { name: 'stock.changed' }).check();
  await form.getByRole('button', { name: 'Sačuvaj' }).click();
  await form.getByText('Na ovu adresu ne može da se šalje').waitFor();
  await address.fill('https://magacin.example/zalihe');
  await form.getByRole('button', { name: 'Sačuvaj' }).click();
  await page.getByText('Uključene 1 od 5, upisane 3 od 10 adresa').waitFor();

  await page.getByRole('combobox', { name: 'Događaj' }).click();
  await page.getByRole('option', { name: 'invoice.approved' }).click();
  await page.getByRole('row', { name: /despatch/ }).waitFor({ state: 'detached' });
  await page.getByRole('row', { name: /Nije isporučeno.*invoice.approved/ }).click();
  const delivery = page.getByRole('dialog', { name: 'invoice.approved' });
  await delivery
    .getByText(/^503, posle/)
    .nth(2)
    .waitFor();
  await delivery.getByText('"maintenance"').waitFor();
  expect(await findBarriers(page)).toEqual([]);
});
