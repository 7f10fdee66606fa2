import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { walk } from '#tests/walk.ts';

type Open = (path: string, options: { user: string }) => Promise<Page>;

async function enter(open: Open, path: string) {
  const page = await open('/?manual=true', { user: 'milica.saric' });
  await page.getByText('Sava Oprema d.o.o.').click();
  await page.waitForURL('**/company/**');
  await page.goto(`/rs/company/${path}`);
  return page;
}
const toPartners = (page: Page) => page.getByRole('link', { name: 'Partneri', exact: true }).first().click();

type Form = {
  path: string;
  /** The text that it saves. */
  write: (page: Page, text: string) => Promise<void>;
  button: string;
  leave: (page: Page) => Promise<unknown>;
  arrival: string;
  held: (page: Page) => Promise<string>;
};

const forms: Record<string, Form> = {
  record: {
    path: 'sellables',
    write: async (page, text) => {
      await toPartners(page);
      await page.getByRole('row', { name: 'Dunav Elektro' }).click();
      await page.getByLabel('Telefon').fill(text);
    },
    button: 'Sačuvaj',
    leave: (page) => page.evaluate(() => history.back()),
    arrival: 'Artikli',
    held: (page) => page.getByLabel('Telefon').inputValue()
  },
  invoice: {
    path: 'invoices/add/380',
    write: (page, text) => page.getByLabel('Napomena').fill(text),
    button: 'Sačuvaj nacrt',
    leave: toPartners,
    arrival: 'Partneri',
    held: (page) => page.getByLabel('Napomena').inputValue()
  },
  settings: {
    path: 'settings?tab=invoices&subtab=invoice-style',
    write: (page, text) => page.getByLabel('Tekst u podnožju').fill(text),
    button: 'Sačuvaj',
    leave: toPartners,
    arrival: 'Partneri',
    held: (page) => page.getByLabel('Tekst u podnožju').inputValue()
  }
};

walk.for(Object.entries(forms))(
  'who leaves a form while it saves gets there once it is saved, and stays where that fails: %s',
  async ([, { path, write, button, leave, arrival, held }], { open }) => {
    const page = await enter(open, path);
    const question = page.getByRole('dialog', { name: 'Izmene nisu sačuvane' });
    const { promise: hasLeft, resolve: answer } = Promise.withResolvers<void>();
    const refusal = { status: 500, json: { error: 'No', code: 'INTERNAL' } };
    const isSaving = (url: URL) => /\/(partner|invoices|invoice-style)$/.test(url.pathname);

    await write(page, 'prvo');
    await page.route(isSaving, async (route) => {
      if (route.request().method() === 'GET') return route.fallback();
      await hasLeft;
      await route.fulfill(refusal);
    });
    const save = page.getByRole('button', { name: button, exact: true });
    await save.click();
    await leave(page);
    // The page shows that it waits.
    await page.locator('.window .boot-bar').waitFor({ state: 'attached' });
    answer();
    await page.getByRole('alert').filter({ hasText: 'Greška je na našoj strani' }).waitFor();
    expect([await question.isVisible(), await held(page)]).toEqual([false, 'prvo']);
    await page.unroute(isSaving);

    await save.click();
    await leave(page);
    await page.getByRole('heading', { name: arrival, exact: true, level: 1 }).waitFor();
  }
);
