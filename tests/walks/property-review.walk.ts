import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { atOnce, walk } from '#tests/walk.ts';

type Open = (path: string, options: object) => Promise<Page>;

/** The company lives on its buildings, and opens on them. */
async function enter(open: Open, room: string) {
  const page = await open('/', { user: 'zoran.stojic', theme: 'system' });
  await page.getByRole('navigation', { name: 'Nekretnine' }).getByRole('link', { name: room }).click();
  return page;
}

walk('another value is typed as soon as it is chosen', async ({ open }) => {
  const page = await enter(open, 'Za potvrdu');
  await page.getByRole('button', { name: /^Zakupnina Dva podatka/ }).click();
  await page.getByText('Bulevar 12, Pekara Žito i so', { exact: true }).last().waitFor();
  await page.getByRole('button', { name: 'Potvrdi 1.150,00 EUR' }).waitFor();
  await page.getByText('Druga vrednost').click();
  await page.keyboard.type('1175,50');
  await page.getByRole('button', { name: 'Potvrdi 1.175,50 EUR' }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByText('Napišite zašto').waitFor();
  await page.getByRole('textbox', { name: 'Zašto' }).fill('Dogovoreno');
  // A digit pressed elsewhere chooses no other value while one is entered.
  await page.getByRole('button', { name: /^Potvrdi/ }).focus();
  await page.keyboard.press('1');
  expect(await page.getByRole('radio', { name: 'Druga vrednost' }).isChecked()).toBe(true);
});

walk('two reviewers meet at one value, and both know what holds in the end', async ({ open, running }) => {
  const [first, second] = await Promise.all([enter(open, 'Za potvrdu'), enter(open, 'Za potvrdu')]);
  for (const page of [first, second]) {
    await page.getByRole('button', { name: /^Zakupnina Dva podatka/ }).click();
    await page.getByRole('heading', { name: 'Zakupnina' }).waitFor();
    await page.getByRole('button', { name: 'Potvrdi 1.150,00 EUR' }).waitFor();
  }
  // The paper stands at the place that tells the value.
  await second.getByText('Aneks 1, lokal 2.pdf').first().waitFor();
  await expect.poll(() => second.locator('.evidence').count()).toBe(1);
  const why = second.getByRole('textbox', { name: 'Zašto' });
  await why.fill('Aneks važi');

  // Whoever chooses and confirms is never too fast; a second press is, for what he can't have read yet.
  await atOnce(first, async () => {
    await first.keyboard.press('2');
    await first.keyboard.press('Enter');
    await first.getByText('Potvrđeno: Zakupnina').waitFor();
    await first.getByRole('button', { name: 'Potvrdi Pekara Žito i so d.o.o.' }).waitFor();
    await first.keyboard.press('Enter');
  });
  await first.getByRole('heading', { name: 'Zakupac' }).waitFor();

  await why.press('Enter');
  await second.getByText('U međuvremenu je neko potvrdio 1.200,00 EUR').waitFor();
  expect(await why.inputValue()).toBe('Aneks važi');
  await second.waitForTimeout(500);
  await second.keyboard.press('Enter');
  await second.getByRole('heading', { name: 'Zakupac' }).waitFor();
  const decided = running.service.db.all<{ value: number }>(
    `SELECT value ->> 'amount' AS value FROM portfolio_decisions WHERE field_key = 'lease.rent' ORDER BY id DESC LIMIT 2`
  );
  expect(decided.map(({ value }) => value)).toEqual([1150, 1200]);
  expect(await first.getByRole('heading', { name: 'Zakupac' }).count()).toBe(1);
});

walk('the review and the register of documents have no barriers', async ({ open }) => {
  const page = await enter(open, 'Za potvrdu');
  await page.getByRole('button', { name: /^Potvrdi/ }).waitFor();
  await page.getByText('Druga vrednost').click();
  expect(await findBarriers(page)).toEqual([]);

  await page.getByRole('link', { name: 'Dokumenti', exact: true }).click();
  await page.getByRole('tab', { name: /Za proveru/ }).click();
  await page.getByRole('row').getByText('Upotrebna dozvola, Hala').click();
  await page.getByRole('heading', { name: 'Pročitano' }).waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await page.getByRole('button', { name: 'Podaci' }).click();
  await page.getByRole('button', { name: 'Potvrdi' }).click();
  await page.getByText(/^Povezano: Hala/).waitFor();
  expect(await findBarriers(page)).toEqual([]);
});
