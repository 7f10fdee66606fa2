import { expect } from 'vitest';
import { walk } from '#tests/walk.ts';

const home = /\/(rs|eu)\/company\/[^/]+$/;

walk('a company is chosen, and its region leads the address', async ({ open }) => {
  const page = await open('/', { user: 'milica.saric' });
  await page.getByLabel('Traži firmu').fill('trig');
  await page.getByText('Pronađeno 1 od 2').waitFor();
  await page.getByRole('button', { name: 'Triglav Oprema d.o.o.' }).click();
  await page.waitForURL(/\/eu\/company\/[^/]+$/);

  // An address that names another company and region makes that company the active one.
  await page.goto('/?manual=true');
  await page.getByRole('button', { name: 'Sava Oprema d.o.o.' }).click();
  await page.waitForURL(/\/rs\/company\/[^/]+$/);
  const sava = page.url().split('/').at(-1);
  await page.goto(`/eu/company/${sava}`);
  await page.waitForURL(`**/rs/company/${sava}`);
});

walk('the way back leads to the company that was open there', async ({ open, order }) => {
  const page = await open('/', { user: 'milica.saric' });
  const sava = page.getByRole('link', { name: 'Sava Oprema d.o.o.' });
  await page.getByRole('button', { name: 'Sava Oprema d.o.o.' }).click();
  await page.getByRole('navigation').getByRole('link', { name: 'Partneri' }).click();
  await page.waitForURL('**/company/partners');
  await sava.click();
  await page.getByRole('button', { name: 'Triglav Oprema d.o.o.' }).click();
  await page.waitForURL('**/eu/company/*');
  // Pages of one region never ask for the other company's records.
  const strangers: string[] = [];
  const triglav = page.url().split('/').at(-1);
  page.on('request', (request) => {
    const isHere = page.url().includes('/rs/') && request.headers().company_id === triglav;
    if (isHere && request.url().includes('/partners')) strangers.push(request.url());
  });
  const travel = (steps: number) => page.evaluate((count) => history.go(count), steps);
  await travel(-2);
  await sava.waitFor();
  expect(new URL(page.url()).pathname).toBe('/rs/company/partners');
  await page.getByRole('row').nth(1).waitFor();
  expect(strangers).toEqual([]);

  // Who turns round while the other company still opens hears no more of it.
  await order({ path: '/user/access', kind: 'delay', milliseconds: 15_000 });
  const asked = page.waitForRequest('**/user/access');
  const givenUp = page.waitForEvent('requestfailed', (request) => request.url().endsWith('/user/access'));
  await travel(2);
  await asked;
  await travel(-2);
  await givenUp;
  await sava.waitFor();
});

walk('a company that the user may not enter offers the others', async ({ open }) => {
  const page = await open('/rs/company/unknown-1', { user: 'nikola.djukic' });
  await page.getByText('Firma se ne može otvoriti').waitFor();
  await page.getByRole('link', { name: 'Druga firma' }).click();
  await page.getByText('1 firma').waitFor();
});

walk('a mistyped address inside a company keeps its navigation', async ({ open }) => {
  const page = await open('/', { user: 'milica.saric' });
  await page.getByRole('button', { name: 'Sava Oprema d.o.o.' }).click();
  await page.waitForURL(home);
  for (const path of ['fakture', 'partners/all']) {
    await page.goto(`/rs/company/${path}`);
    await page.getByRole('heading', { name: 'Ova stranica ne postoji' }).waitFor();
    await page.getByRole('navigation').getByRole('link', { name: 'Partneri' }).waitFor();
  }
});

walk('an accountant finds a client by keyboard, until he is withdrawn', async ({ open, running }) => {
  const page = await open('/', { user: 'ana.kovac' });
  await page.getByLabel('Traži firmu').and(page.locator(':focus')).waitFor();
  await page.keyboard.type('vocar');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Voćar Oplenac d.o.o.' }).waitFor();
  await page.goto('/rs/company/notes');
  await page.getByRole('heading', { name: 'Nemate pravo na ovu stranicu' }).waitFor();

  running.service.db.run(`UPDATE accountant_clients SET ended_at = since`);
  await page.reload();
  await page.getByText('Nemate pristup ovoj firmi').waitFor();
  expect(await page.getByRole('button', { name: 'Pokušaj ponovo' }).count()).toBe(0);
});

walk('a quickly arranged menu is the same on the next device', async ({ open, order }) => {
  const page = await open('/', { user: 'nikola.djukic' });
  await page.waitForURL(home);
  const menu = page.getByRole('navigation', { name: 'Glavni meni' });
  await menu.getByRole('link', { name: 'Avansi' }).waitFor();
  expect(await menu.getByRole('link', { name: 'Kalendar' }).count()).toBe(0);

  await page.getByRole('button', { name: 'Prilagodi meni' }).click();
  await order({ method: 'PATCH', path: '/user/preferences', kind: 'delay', milliseconds: 500 });
  const arranged = page.waitForResponse(
    (answer) => answer.request().postData()?.includes('itemOrder') ?? false
  );
  await page.getByRole('checkbox', { name: 'Prikaži: Kalendar' }).check();
  await page.getByRole('checkbox', { name: 'Prikaži: Avansi' }).uncheck();
  await page.getByRole('button', { name: 'Pomeri gore: Partneri' }).click();
  await menu.getByRole('link', { name: 'Avansi' }).waitFor({ state: 'detached' });
  await arranged;

  const elsewhere = await open('/', { user: 'nikola.djukic' });
  await elsewhere.waitForURL(home);
  const sameMenu = elsewhere.getByRole('navigation', { name: 'Glavni meni' });
  await sameMenu.getByRole('link', { name: 'Kalendar' }).waitFor();
  await sameMenu.getByRole('link', { name: 'Avansi' }).waitFor({ state: 'detached' });
  const names = await sameMenu.getByRole('link').allInnerTexts();
  expect(names.indexOf('Partneri')).toBe(names.indexOf('Šabloni faktura') - 1);
});

walk('on a narrow window the menu opens over the page', async ({ open }) => {
  const page = await open('/', { user: 'nikola.djukic', width: 600 });
  await page.waitForURL(home);
  const menu = page.locator('#main-navigation nav');
  const partners = menu.getByTitle('Partneri');
  expect(await partners.isVisible()).toBe(false);
  const opener = page.getByRole('button', { name: 'Otvori meni' });
  await opener.press('Enter');
  await page.keyboard.press('Tab');
  expect(await page.locator('#main-navigation :focus').count()).toBe(1);
  await page.keyboard.press('Escape');
  expect(await partners.isVisible()).toBe(false);
  await page.keyboard.press('Enter');
  expect(await page.locator('main').getAttribute('inert'), 'what lies behind it').not.toBeNull();
  await partners.click();
  await page.waitForURL(/partners/);
  expect(await partners.isVisible()).toBe(false);
});

walk('a link to a company page waits until a company is chosen', async ({ open }) => {
  const page = await open('/company/calendar?x=1', { user: 'milica.saric' });
  await page.getByRole('button', { name: 'Sava Oprema d.o.o.' }).click();
  await page.waitForURL('**/rs/company/calendar?x=1');
});

walk('calendar, a new invoice and the last pages are at hand on every page', async ({ open }) => {
  const page = await open('/', { user: 'nikola.djukic' });
  await page.waitForURL(home);
  await page.getByRole('button', { name: 'od 100 GB' }).click();
  const quickActions = page.getByRole('dialog', { name: 'Brze radnje' });
  await quickActions.getByRole('button', { name: 'Kalendar' }).click();
  await page.getByRole('dialog', { name: 'Kalendar' }).waitFor();
  await page.keyboard.press('Escape');

  await page.keyboard.press('Control+Shift+N');
  await page.waitForURL('**/rs/company/invoices/add/380');

  await page.getByRole('button', { name: 'od 100 GB' }).click();
  await page.getByRole('dialog', { name: 'Brze radnje' }).getByRole('link', { name: 'Početna' }).click();
  await page.waitForURL(home);
});

walk('a form that was left by the way back does not return on the next step', async ({ open }) => {
  const page = await open('/', { user: 'nikola.djukic' });
  await page.waitForURL(home);
  const navigation = page.getByRole('navigation');
  await navigation.getByRole('link', { name: 'Artikli' }).click();
  await page.waitForURL('**/company/sellables');
  await navigation.getByRole('link', { name: 'Partneri' }).click();
  await page.getByRole('button', { name: 'Novi partner' }).click();
  await page.getByRole('textbox', { name: 'Naziv' }).fill('Toner');

  await page.evaluate(() => history.back());
  const discard = page.getByRole('button', { name: 'Odbaci izmene' });
  await discard.waitFor();
  // An impatient second step asks no second question, which would name the first one as the form.
  await page.evaluate(() => history.back());
  await page.getByText('„Novi partner“').waitFor();
  await discard.click();
  await page.waitForURL('**/company/sellables');
  await page.evaluate(() => history.back());
  await page.waitForURL(home);
});
