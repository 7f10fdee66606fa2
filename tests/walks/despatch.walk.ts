import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { signIn } from '#tests/sign-in.ts';
import { loseAnswer, walk } from '#tests/walk.ts';

const rows = (page: Page) => page.locator('tr[data-row]');
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

/** Signed in at the one company of this user, on one of its pages. */
async function enter(open: (path: string, options: object) => Promise<Page>, user: string, path: string) {
  const page = await open('/', { user });
  await page.waitForURL('**/company/**');
  await page.goto(path);
  return page;
}

/** By keyboard alone: receiver, goods, quantity. */
async function write(page: Page, goods: string, quantity: string) {
  const receiver = page.getByPlaceholder('Naziv ili PIB firme');
  await receiver.fill('Vršac');
  await page.getByRole('button', { name: /^Vršac Metal/ }).waitFor();
  await receiver.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.getByText('Sedište, Beogradski put 41').waitFor();
  await page.getByPlaceholder('Nova stavka').and(page.locator(':focus')).waitFor();
  await page.keyboard.type(goods);
  await page.keyboard.press('Enter');
  await page.keyboard.type(quantity);
  await page.keyboard.press('Enter');
}

walk('goods go to the other company, and both agree on what has arrived', async ({ open }) => {
  const sender = await enter(open, 'nikola.djukic', '/company/otpremnice/add');
  await write(sender, 'Cement 25 kg', '40,5');
  const numberOf = () => sender.getByRole('textbox', { name: 'Broj', exact: true }).inputValue();
  await expect.poll(numberOf).not.toBe('');
  const number = await numberOf();
  await sender.keyboard.press('Control+Enter');
  const sent = sender.getByRole('region', { name: `Otpremnica ${number}` });
  await sent.getByRole('button', { name: 'Pokreni prevoz' }).click();
  await sent.getByRole('button', { name: 'Pokreni prevoz' }).click();
  await rows(sender).filter({ hasText: number }).getByText('U vožnji').waitFor();

  const receiver = await enter(open, 'vrsac.nabavka', '/company/otpremnice/IN');
  await rows(receiver).filter({ hasText: number }).click();
  const received = receiver.getByRole('region', { name: `Otpremnica ${number}` });
  await received.getByRole('button', { name: 'Potvrdi prijem robe' }).click();
  // From here on Enter leads to what comes next, which stands in another place each time.
  await received.getByRole('button', { name: 'Potvrdi prijem', exact: true }).press('Enter');
  await received.locator('button:focus', { hasText: 'Napravi prijemnicu' }).press('Enter');
  const accepted = received.getByLabel('Primljeno: Cement 25 kg');
  await accepted.fill('41');
  await received.getByText('Više nego što je poslato').waitFor();
  await accepted.fill('40');
  await received.getByText('Odbijate 0,5 kom').waitFor();
  await received.getByRole('button', { name: 'Pošalji prijemnicu' }).press('Enter');
  await rows(receiver).filter({ hasText: number }).getByText('Prijem potvrđen').waitFor();
  await received.locator('button:focus').waitFor();

  await sender.goto('/company/prijemnice/IN');
  await rows(sender).first().click();
  const receipt = sender.getByRole('region', { name: /^Prijemnica/ });
  await receipt.getByRole('cell', { name: '0,5 kom' }).waitFor();
  await receipt.getByRole('button', { name: 'Prihvati' }).click();
  await receipt.getByRole('button', { name: 'Prihvati' }).click();
  await receipt.getByRole('button', { name: number }).click();
  await sent.getByText('Završena').first().waitFor();
});

walk('however the exchange behaves, each dispatch exists once', async ({ open, running }) => {
  const { db } = running.service;
  const count = (goods: string) =>
    db.one<{ count: number }>(
      `SELECT COUNT(*) AS count FROM despatch_advices WHERE direction = 'OUT' AND instr(content, :goods)`,
      { goods }
    )!.count;
  const order = async (behaviour: object) =>
    expect(
      (
        await fetch(`${running.address}/v1/exchange/behaviour`, {
          method: 'POST',
          headers: { 'Content-Type': 'application/json', ...(await signIn(running.address, 'operator')) },
          body: JSON.stringify(behaviour)
        })
      ).ok
    ).toBe(true);

  const page = await enter(open, 'nikola.djukic', '/company/otpremnice/add');
  const other = await page.context().newPage();
  await other.goto('/company/otpremnice/add');
  await write(page, 'Kreč', '3');
  await write(other, 'Pesak', '4');
  await order({ kind: 'refuse', reason: 'Primalac nije prijavljen' });
  await button(page, 'Pošalji').click();
  await page.getByRole('alert').filter({ hasText: 'Primalac nije prijavljen' }).first().waitFor();
  expect(count('Kreč')).toBe(0);

  // The answer is lost on its way back; meanwhile the other form sends under the number that both were offered.
  await page.route('**/despatch-advice/send', loseAnswer, { times: 1 });
  await button(page, 'Pošalji').dblclick();
  await expect.poll(() => count('Kreč')).toBe(1);
  await button(other, 'Pošalji').click();
  await other.waitForURL('**/otpremnice/OUT**');
  await button(page, 'Pošalji').click();
  await page.waitForURL('**/otpremnice/OUT**');
  expect([count('Kreč'), count('Pesak')]).toEqual([1, 1]);
});

walk('a storno that fails keeps its reason, and is done once', async ({ open, order, running }) => {
  const page = await enter(open, 'nikola.djukic', '/company/otpremnice/OUT');
  await rows(page).filter({ hasText: 'Poslata' }).first().click();
  const panel = page.getByRole('region', { name: /^Otpremnica OT/ });
  await panel.getByRole('button', { name: 'Radnje' }).click();
  await page.getByRole('menuitem', { name: 'Storniraj otpremnicu' }).click();
  const storno = panel.getByRole('button', { name: 'Storniraj', exact: true });
  await storno.click();
  await page.getByText('Morate uneti razlog storniranja').waitFor();
  await panel.getByLabel('Razlog storniranja').fill('Pogrešna roba');
  await order({ path: '/document/despatch-advice/storno', kind: 'error', status: 503 });
  await storno.click();
  await page.getByText('Greška pri storniranju otpremnice').waitFor();
  expect(await panel.getByLabel('Razlog storniranja').inputValue()).toBe('Pogrešna roba');
  await storno.click();
  await page.getByText('Otpremnica je stornirana').waitFor();
  const steps = running.service.db.all(
    "SELECT 1 FROM despatch_events WHERE reason = 'Pogrešna roba' AND user_name <> ''"
  );
  expect(steps).toHaveLength(1);
});

walk('what was written once is used again', async ({ open }) => {
  const page = await enter(open, 'nikola.djukic', '/company/otpremnice/add');
  await button(page, 'Iz fakture').click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /Vršac Metal/ })
    .first()
    .click();
  await page.getByText('Sedište, Beogradski put 41').waitFor();
  await button(page, 'Šabloni').click();
  await button(page, 'Sačuvaj kao šablon').click();
  await page.getByLabel('Naziv šablona').fill('Nedeljna isporuka');
  await page.keyboard.press('Enter');
  await page.getByText('Šablon je sačuvan').waitFor();
  await button(page, 'Sačuvaj nacrt').click();
  await page.waitForURL('**/otpremnice/edit/**');

  await page.goto('/company/otpremnice/add');
  // The next one stands there by then, or it would come between choosing the old text and writing the new.
  await page.getByText('Sledeći po redu').waitFor();
  await page.getByRole('textbox', { name: 'Broj', exact: true }).fill('77');
  await button(page, 'Šabloni').click();
  await button(page, 'Nedeljna isporuka').click();
  await page.getByText('Sedište, Beogradski put 41').waitFor();
  expect(await page.getByRole('textbox', { name: 'Broj', exact: true }).inputValue()).toBe('77');
  expect(await page.getByLabel(/^Naziv \d/).count()).toBeGreaterThan(0);
  const departure = page.getByRole('textbox', { name: 'Polazak' });
  await departure.fill('31.02.2030. 07:30');
  await button(page, 'Pošalji').click();
  await departure.and(page.locator(':focus')).waitFor();
  await departure.fill('28.02.2030. 07:30');
  await button(page, 'Pošalji').click();
  await page
    .getByRole('region', { name: 'Otpremnica 77' })
    .getByText('Poslata', { exact: true })
    .first()
    .waitFor();
});
