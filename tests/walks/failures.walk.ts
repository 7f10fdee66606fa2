import { expect } from 'vitest';
import { walk } from '#tests/walk.ts';

const user = 'milica.saric';

walk('a failure of the service can be reported with the user’s own words', async ({ open, order }) => {
  await order({ path: '/user/access', kind: 'error', status: 500 });
  const page = await open('/', { user });
  const dialog = page.getByRole('dialog', { name: 'Pošaljite izveštaj o grešci' });
  await dialog.getByText('Referenca').waitFor();

  await order({ path: '/user/error-reports', kind: 'error', status: 503 });
  await dialog.getByRole('textbox').fill('Birao sam firmu');
  await dialog.getByRole('button', { name: 'Pošalji izveštaj' }).click();
  await dialog.getByRole('alert').waitFor();
  expect(await dialog.getByRole('textbox').inputValue()).toBe('Birao sam firmu');

  await dialog.getByRole('button', { name: 'Pošalji izveštaj' }).click();
  const sent = page.getByRole('dialog', { name: 'Izveštaj je poslat' });
  await sent.getByText('Zatvori').click();
  await sent.waitFor({ state: 'detached' });
});

walk('a toast lies above dialogs and waits under the pointer', async ({ open, order }) => {
  await order({ path: '/user/access', kind: 'error', status: 500 });
  const page = await open('/', { user });
  const dialog = page.getByRole('dialog');
  const toast = page.getByRole('alert').filter({ hasText: 'Greška je na našoj strani' });
  const clock = () =>
    toast.evaluate((element) => element.getAnimations({ subtree: true }).map(({ playState }) => playState));

  // At once: it goes by itself, and the dialog may take longer to load.
  await toast.hover();
  await dialog.waitFor();
  expect(await clock()).toContain('paused');
  await page.mouse.move(0, 0);
  expect(await clock()).not.toContain('paused');
  await toast.getByRole('button', { name: 'Zatvori' }).click();
  await toast.waitFor({ state: 'detached' });
  expect(await dialog.isVisible()).toBe(true);
});

walk('a demanded update takes the place of the application', async ({ open, order }) => {
  await order({ path: '/user/access', kind: 'update-required' });
  const page = await open('/', { user });
  const demand = page.getByRole('heading', { name: 'Potrebna je novija verzija' });
  await demand.waitFor();
  // The first call of a page that starts renews the session.
  await order({ path: '/user/refresh-tokens', kind: 'update-required' });
  const reload = page.getByRole('button', { name: 'Učitaj novu verziju' });
  const loaded = page.waitForEvent('load');
  await reload.click();
  await loaded;
  await reload.click();
  await demand.waitFor({ state: 'detached' });
});

walk('a lost connection takes neither the page nor what is typed in it', async ({ open }) => {
  const page = await open('/?manual=true', { user });
  await page.getByText('Sava Oprema d.o.o.').click();
  await page.getByRole('link', { name: 'Izlazne fakture' }).click();
  const create = page.getByRole('button', { name: 'Nova faktura' });
  await create.waitFor();

  await page.context().setOffline(true);
  // After an update it would have to start anew, but not for a network that is back in a moment.
  let isAnew = false;
  page.once('load', () => (isAnew = true));
  await create.click();
  await page.getByRole('menuitem', { name: 'Brza e-faktura' }).click();
  await page.getByRole('alert').filter({ hasText: 'Server ne odgovara' }).first().waitFor();
  await page.context().setOffline(false);
  await create.click();
  await page.getByRole('menuitem', { name: 'Faktura', exact: true }).click();
  await page.getByLabel('Napomena').fill('Hvala na poverenju');

  await page.context().setOffline(true);
  await page.getByRole('link', { name: 'Partneri' }).click();
  await page.getByRole('dialog', { name: 'Izmene nisu sačuvane' }).waitFor();
  expect(isAnew).toBe(false);
});

walk('who signs out without the service still ends at the sign-in', async ({ open }) => {
  const page = await open('/login', { user: 'nikola.djukic' });
  const account = page.getByRole('button', { name: 'Nikola Đukić' });
  await account.waitFor();
  await page.waitForURL('**/company/**');
  // The menu was never opened, but its code is there once the page has come to rest.
  await page.waitForLoadState('networkidle');
  await page.context().setOffline(true);
  await page.getByRole('button', { name: 'Kalendar' }).click();
  await page.getByRole('alert').filter({ hasText: 'čim se veza vrati' }).waitFor();
  await account.click();
  await page.getByRole('button', { name: 'Odjavi se' }).click();
  await page.getByLabel('Korisničko ime').waitFor();
});
