import { text } from 'node:stream/consumers';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { loseAnswer, walk } from '#tests/walk.ts';

const rows = (page: Page) => page.locator('tr[data-row]');

async function enter(open: (path: string, options: object) => Promise<Page>, user: string, path: string) {
  const page = await open('/', { user, theme: 'system' });
  if (user === 'milica.saric') await page.getByText('Sava Oprema d.o.o.').first().click();
  await page.waitForURL('**/company/**');
  await page.goto(path);
  return page;
}

walk('an invoice whose price went up is settled, approved and posted once', async ({ open, running }) => {
  const page = await enter(open, 'vrsac.nabavka', '/rs/company/ap');
  await page.getByRole('searchbox').pressSequentially('T-1251');
  await expect.poll(() => rows(page).count()).toBe(1);
  await rows(page).filter({ hasText: 'Cena se razlikuje' }).filter({ hasText: 'T-1251' }).click();
  await page.getByText(/Cena je 5\s?% viša nego na fakturi T-1180\./).waitFor();
  const submit = page.getByRole('button', { name: 'Pošalji na odobrenje' });
  expect(await submit.count()).toBe(0);
  await page.getByRole('button', { name: 'Prihvati razliku' }).click();
  await submit.click();

  // The answer gets lost on the way; the second press is the same wish.
  const confirm = page.getByRole('button', { name: 'Odobri i proknjiži' });
  await confirm.waitFor();
  await page.route('**/confirm-draft', loseAnswer, { times: 1 });
  await confirm.click();
  await page.getByText('ništa se neće uraditi dvaput').waitFor();
  await page.getByText('Proknjižena').first().waitFor();
  const posted = running.service.db.all(
    `SELECT 1 FROM accounting_documents WHERE document LIKE '%T-1251%' AND company_pib = '100948572'`
  );
  expect(posted).toHaveLength(1);

  await page.getByRole('link', { name: 'Dokazi' }).click();
  await page.getByText('Potpuni').waitFor();
  // He may see the evidence, and not take it along.
  expect(await page.getByRole('button', { name: 'Preuzmi dokaze' }).count()).toBe(0);

  // Rejected after all, it is to be reversed, and nobody pays it.
  await page.goBack();
  await page.getByRole('listitem').filter({ hasText: 'Plaćanje' }).waitFor();
  await page.getByRole('button', { name: 'Otvori fakturu' }).click();
  const invoice = page.getByRole('region', { name: 'Faktura T-1251' });
  await invoice.getByRole('button', { name: 'Odbij', exact: true }).click();
  await invoice.getByLabel('Razlog').fill('Cena nije dogovorena');
  await invoice.getByRole('button', { name: 'Odbij fakturu' }).click();
  await page.getByText(/Stornirajte nalog UF-\d+ i ne plaćajte/).waitFor();
  expect(await page.getByRole('listitem').filter({ hasText: 'Plaćanje' }).count()).toBe(0);
  await page.getByRole('button', { name: 'Nalog je storniran' }).click();
  await page.getByText('Odbijena ili stornirana', { exact: true }).first().waitFor();
});

walk('payables have no barriers', async ({ open }) => {
  const page = await enter(open, 'vrsac.nabavka', '/rs/company/ap');
  await rows(page).first().waitFor();
  await page.getByRole('button', { name: /^Podešeno/ }).click();
  await page.getByRole('dialog').waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await page.keyboard.press('Escape');
  await rows(page).filter({ hasText: 'Knjigovodstvo je odbilo' }).click();
  await page.getByRole('heading', { name: 'Istorija' }).waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await page.getByRole('link', { name: 'Dokazi' }).click();
  await page.getByRole('heading', { name: 'Otisci' }).waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await page.goto('/rs/company/ap/exceptions');
  await rows(page).first().click();
  await page.getByRole('heading', { name: 'Kada se javilo' }).waitFor();
  expect(await findBarriers(page)).toEqual([]);
});

walk('a refused document is sent again, and its evidence taken along', async ({ open }) => {
  const page = await enter(open, 'milica.saric', '/rs/company/ap/exceptions');
  await rows(page).filter({ hasText: 'Knjigovodstvo je odbilo' }).click();
  await page.getByText('Period je zaključen.').first().waitFor();
  await page.getByRole('button', { name: 'Pošalji ponovo' }).click();
  await page.getByRole('link', { name: 'Otvori fakturu' }).click();
  await page.getByText('Proknjižena').first().waitFor();
  await page.getByRole('link', { name: 'Dokazi' }).click();
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('button', { name: 'Preuzmi dokaze' }).click()
  ]);
  expect(download.suggestedFilename()).toMatch(/^ap-evidence-.+\.json$/);
  const file = await text(await download.createReadStream());
  expect(file).toBe(JSON.stringify(JSON.parse(file), null, 2));
  expect(JSON.parse(file)).toMatchObject({ completeness: { complete: true } });
});

walk(
  'who may not see payables hears so, and a failed list can be tried again',
  async ({ open, order, running }) => {
    const stranger = await enter(open, 'nikola.djukic', '/rs/company/ap');
    await stranger.getByText('Nemate pravo na ovu stranicu').waitFor();
    expect(await stranger.getByRole('link', { name: 'Obaveze' }).count()).toBe(0);

    const { id } = running.service.db.one<{ id: string }>(
      "SELECT id FROM companies WHERE pib = '100948572'"
    )!;
    await order({ method: 'GET', path: `/company/${id}/ap/cases`, kind: 'error', status: 503 });
    const page = await enter(open, 'vrsac.nabavka', '/rs/company/ap');
    await page.getByText('Servis trenutno ne odgovara.').waitFor();
    await page.getByRole('button', { name: 'Pokušaj ponovo' }).click();
    await rows(page).first().waitFor();
    await page.getByRole('tab', { name: 'Za odobrenje' }).click();
    await page.waitForURL('**/ap/approvals');
  }
);
