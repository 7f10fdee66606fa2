import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { atOnce, walk } from '#tests/walk.ts';

const gallery = '/dev/components';

function sample(page: Page, name: string) {
  const part = page.locator('section', { has: page.getByRole('heading', { name, level: 3 }) }).last();
  const rows = part.locator('tbody tr');
  return { part, rows, says: (words: string) => part.getByText(words, { exact: true }).waitFor() };
}

walk('a long list is searched, sorted and opened with the keys alone', async ({ open }) => {
  const page = await open(gallery);
  const { part, rows, says } = sample(page, 'Ten thousand rows');

  await part.getByRole('searchbox').fill('vrsac 2025-77');
  await says('1–13 od 13');
  await part.getByRole('button', { name: 'Iznos, RSD' }).press('Enter');
  const amounts = await rows.locator('td[data-label="Iznos, RSD"]').allInnerTexts();
  const numbers = amounts.map((amount) => Number(amount.replaceAll('.', '').replace(',', '.')));
  expect(numbers).toEqual(numbers.toSorted((a, b) => a - b));

  await rows.first().focus();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Space');
  await says('Izabran 1 red');
  await page.keyboard.press('Enter');
  expect(await rows.nth(1).getAttribute('aria-current')).toBe('true');
});

walk('ticks and row actions leave the row closed', async ({ open }) => {
  const page = await open(gallery);
  const { part, rows, says } = sample(page, 'Ten thousand rows');

  await part.getByRole('checkbox', { name: 'Izaberi sve' }).check();
  await part.getByRole('button', { name: 'Izaberi svih 10.000' }).click();
  await says('Izabrano 10.000 redova');
  await rows.first().getByRole('checkbox').uncheck();
  await says('Izabrano 9.999 redova');

  // The fourth invoice is cancelled already, so it can't be cancelled again.
  await rows
    .nth(3)
    .getByRole('button', { name: /^Radnje/ })
    .press('Enter');
  expect(await page.getByRole('menuitem').allInnerTexts()).toEqual(['Preuzmi PDF', 'Napravi kopiju']);
  await page.keyboard.press('Escape');
  await rows
    .first()
    .getByRole('button', { name: /^Radnje/ })
    .click();
  await page.getByRole('menuitem', { name: 'Storniraj' }).click();
  await says('Stornirana: 2025-10000');
  expect(await part.locator('tr[aria-current]').count()).toBe(0);
});

walk('hidden columns and widths are there again the next time', async ({ open }) => {
  const page = await open(gallery);
  const { part } = sample(page, 'Ten thousand rows');
  const number = part.getByRole('columnheader', { name: 'Broj' });
  const widthOfNumber = async () => (await number.boundingBox())?.width ?? 0;

  await part.getByRole('button', { name: 'Kolone' }).click();
  await page.getByRole('checkbox', { name: 'Mesto' }).uncheck();
  await page.keyboard.press('Escape');

  const before = await widthOfNumber();
  const box = (await number.boundingBox())!;
  await page.mouse.move(box.x + box.width - 3, box.y + 10);
  await page.mouse.down();
  await page.mouse.move(box.x + box.width + 57, box.y + 10);
  await page.mouse.up();
  expect(await widthOfNumber()).toBeCloseTo(before + 60, 0);

  await page.reload();
  await part.getByRole('button', { name: '1 skriveno' }).waitFor();
  expect(await widthOfNumber()).toBeCloseTo(before + 60, 0);

  await page.setViewportSize({ width: 1024, height: 900 });
  const frame = part.locator('table').locator('..');
  await expect.poll(() => frame.evaluate((element) => element.scrollWidth - element.clientWidth)).toBe(0);
});

walk('the service is asked once for quickly typed text, and at once when it is cleared', async ({ open }) => {
  const page = await open(gallery);
  const { part, says } = sample(page, 'From the service, filling its page');
  await says('1–25 od 10.000');
  await part.getByRole('button', { name: 'Stranica 2' }).click();
  await says('26–50 od 10.000');

  await atOnce(page, () => part.getByRole('searchbox').pressSequentially('999'));
  await says('1–19 od 19');
  await says('Zahteva: 3');
  await atOnce(page, async () => {
    await part.getByRole('searchbox').pressSequentially('9');
    await part.getByRole('button', { name: 'Obriši pretragu' }).click();
  });
  await says('1–25 od 10.000');
  await says('Zahteva: 4');
});

walk(
  'a table that fills its page scrolls its rows inside, and starts each page at its top',
  async ({ open }) => {
    const page = await open(gallery);
    const { part, rows, says } = sample(page, 'From the service, filling its page');
    await says('1–25 od 10.000');
    const frame = part.locator('.page');
    expect(await frame.evaluate((element) => element.scrollHeight - element.clientHeight)).toBe(0);

    const scrolled = () => rows.first().evaluate((row) => row.closest('table')?.parentElement?.scrollTop);
    await rows.last().scrollIntoViewIfNeeded();
    expect(await scrolled()).toBeGreaterThan(0);
    await part.getByRole('button', { name: 'Stranica 2' }).click();
    await says('26–50 od 10.000');
    await expect.poll(scrolled).toBe(0);
  }
);
