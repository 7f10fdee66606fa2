import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { loseAnswer, walk } from '#tests/walk.ts';

/** Opens a page of the first sample company. */
async function enter(page: Page, place: 'Kalendar' | 'Beleške') {
  await page.getByText('Sava Oprema d.o.o.').click();
  await page.waitForURL('**/rs/company/**');
  await page.goto(place === 'Kalendar' ? '/rs/company/calendar' : '/rs/company/notes');
  await page.getByRole('heading', { name: place, exact: true }).waitFor();
}
const options = { user: 'milica.saric' };

walk('an event is planned once, though its first save got no answer', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await enter(page, 'Kalendar');
  // A month without samples.
  for (let step = 0; step < 3; step += 1) await page.getByRole('button', { name: 'Napred' }).click();
  await page.getByRole('button', { name: /^Novi događaj: 12\. / }).click();

  const dialog = page.getByRole('dialog');
  const save = dialog.getByRole('button', { name: 'Dodaj događaj' });
  await dialog.getByLabel('Naziv').fill('   ');
  expect(await save.isDisabled()).toBe(true);
  await dialog.getByLabel('Naziv').fill('Sajam opreme');
  await page.keyboard.press('Escape');
  await page.getByRole('dialog', { name: 'Izmene nisu sačuvane' }).getByText('Nastavi uređivanje').click();
  await dialog.getByText('Ceo dan').click();
  const end = dialog.getByLabel(/^Kraj/);
  const day = (await end.inputValue()).replace(/^12/, '11');
  await end.fill(day);
  await end.press('Tab');
  await dialog.getByText('Kraj je pre početka').waitFor();
  expect(await save.isDisabled()).toBe(true);
  await end.fill(day.replace(/^11/, '14'));
  await end.press('Tab');
  await dialog.getByLabel('Linkovi').fill('javascript:alert(1)');
  await dialog.getByLabel('Linkovi').press('Enter');
  await dialog.getByLabel('Linkovi').fill('https://sajam.example/');

  await page.route('**/calendar/events', loseAnswer, { times: 1 });
  await save.click();
  await page.getByRole('alert').filter({ hasText: 'Ne zna se da li je uspelo' }).waitFor();
  expect(await dialog.getByLabel('Naziv').inputValue()).toBe('Sajam opreme');
  await save.click();
  await dialog.waitFor({ state: 'detached' });

  const chips = page.getByRole('button', { name: 'Sajam opreme' });
  await chips.first().waitFor();
  expect(await chips.count(), 'one on each of its three days').toBe(3);
  await chips.first().click();
  expect(await dialog.getByRole('link').allTextContents()).toEqual(['https://sajam.example/']);
  await dialog.getByText('javascript:alert(1)', { exact: true }).waitFor();

  await dialog.getByText('Obriši').click();
  await page.getByRole('dialog', { name: 'Brisanje' }).getByRole('button', { name: 'Obriši' }).click();
  await chips.first().waitFor({ state: 'detached' });
  await dialog.first().waitFor({ state: 'detached' });
});

walk('a week shows events at their hours, a full day all of them', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await enter(page, 'Kalendar');
  await page.getByRole('button', { name: '+1' }).click();
  const chip = page.getByRole('button', { name: 'Poziv banci za kreditnu liniju' });
  await chip.waitFor();

  await page.getByRole('radio', { name: 'Nedelja' }).click();
  await chip.click();
  const dialog = page.getByRole('dialog');
  expect(await dialog.getByLabel('Naziv').inputValue()).toBe('Poziv banci za kreditnu liniju');
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });

  await page.getByRole('button', { name: /^Novi događaj: pon.* 16:00$/ }).click();
  expect(await dialog.getByLabel(/^Početak/).inputValue()).toMatch(/ 16:00$/);
  expect(await dialog.getByLabel(/^Kraj/).inputValue()).toMatch(/ 17:00$/);
});

walk('an outside calendar that isn’t set up says so, and leaves the own one at work', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await enter(page, 'Kalendar');
  await page.getByRole('button', { name: 'Poveži nalog' }).click();
  await page.getByRole('alert').filter({ hasText: 'još nije podešen' }).waitFor();
  await page.getByRole('button', { name: 'Rok za PDV prijavu' }).waitFor();
});

walk('a note is written, found and changed', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await enter(page, 'Beleške');
  await page.getByRole('button', { name: 'Nova beleška' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Naslov').fill('Čuvar');
  await dialog.getByLabel('Tekst').fill('Dolazi u šest');
  await dialog.getByTitle('Zelena').click();
  await dialog.getByRole('button', { name: 'Sačuvaj' }).click();

  const cards = page.getByRole('main').getByRole('listitem');
  await cards.filter({ hasText: 'Čuvar' }).waitFor();
  await page.getByRole('searchbox').fill('cuvar');
  expect(await cards.count()).toBe(1);
  await cards.click();
  expect(await dialog.getByRole('radio', { name: 'Zelena' }).isChecked()).toBe(true);
  await dialog.getByLabel('Tekst').fill('Dolazi u sedam');
  const looked = Promise.withResolvers<void>();
  await page.route('**/notes/*', (route) => looked.promise.then(() => route.continue()), { times: 1 });
  await dialog.getByRole('button', { name: 'Sačuvaj' }).click();
  // Typed on while it is being saved, the rest would be lost without a word.
  await dialog.locator('[inert]').getByLabel('Tekst').waitFor({ state: 'attached' });
  looked.resolve();
  await cards.filter({ hasText: 'Dolazi u sedam' }).getByText('izmenjeno').waitFor();

  await page.getByRole('searchbox').fill('nema je');
  await page.getByRole('button', { name: 'Sve beleške' }).click();
  expect(await cards.count()).toBe(5);
});

walk('a note that is being written beside the page stays until the company is left', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await page.getByText('Sava Oprema d.o.o.').click();
  await page.getByRole('button', { name: /^Prostor/ }).click();
  const quickActions = page.getByRole('dialog', { name: 'Brze radnje' });
  await quickActions.getByRole('button', { name: 'Beleške' }).click();
  const panel = page.getByRole('dialog', { name: 'Beleške' });
  await panel.getByRole('listitem').first().click();
  await panel.getByLabel('Tekst').fill('Još nije gotovo');
  await panel.getByRole('searchbox').fill('nema je');
  expect(await panel.getByLabel('Tekst').inputValue()).toBe('Još nije gotovo');
  await panel.getByRole('button', { name: 'Zatvori' }).click();

  await page.getByRole('link', { name: 'Nova faktura' }).first().click();
  await page.getByLabel('Napomena').fill('Hvala na saradnji');
  await page.getByRole('link', { name: 'Sava Oprema d.o.o.' }).click();
  // One question for the note and the invoice.
  await page.getByRole('dialog').getByRole('button', { name: 'Odbaci izmene' }).click();
  await page.getByLabel('Traži firmu').waitFor();
});
