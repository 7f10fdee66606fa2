/*
 * Checks who gets into the operator console, how it copes with failing figures, and whether its
 * pages pass the barrier scan. Failures are ordered by path before the page that asks for them is
 * opened, so the first load already meets them.
 */
import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

walk('the console lets nobody in but operators', async ({ open }) => {
  const visitor = await open('/admin');
  await visitor.waitForURL(/\/login/);

  const owner = await open('/?manual=true', { user: 'milica.saric' });
  await owner.getByText('108734526').waitFor();
  const asked: string[] = [];
  // Listening starts once the owner's own page has loaded and before the move to the console, so
  // the list covers that whole attempt.
  owner.on('request', (request) => asked.push(request.url()));
  await owner.goto('/admin/analytics');
  await owner.waitForURL((url) => !url.pathname.startsWith('/admin'));
  expect(asked.filter((address) => address.includes('/v1/admin'))).toEqual([]);
  // Going back must not land on the console either, so the redirect may not leave its address in
  // the history.
  await owner.goBack();
  expect(owner.url()).not.toContain('/admin');
});

walk('what fails for customers is seen, and one missing figure hides no other', async ({ open, order }) => {
  await order({ path: '/admin/usage/ocr', kind: 'error', status: 503 });
  const page = await open('/?manual=true', { user: 'operator' });
  await page.locator('#account-menu-trigger').click();
  await page.getByRole('link', { name: 'Konzola operatera' }).click();
  const card = (name: string) => page.locator('dl > div', { hasText: name });
  await card('OCR').getByTitle('Podaci za pregled nisu učitani.').waitFor();
  // Digits alone pass: "42" matches, while a dash or an error text would not.
  await card('AI').getByText(/^\d+$/).waitFor();

  await page.getByRole('button', { name: /^Faktura: slanje/ }).click();
  const event = page.getByRole('dialog', { name: 'Događaj' });
  await event.getByText('Poslednji od 17 istih događaja.').waitFor();
  await event.getByText('EXCHANGE_UNAVAILABLE').waitFor();
  await event.getByRole('button', { name: 'Zatvori' }).last().click();

  await order({ path: '/admin/analytics/geo', kind: 'error', status: 503 });
  await page.getByRole('link', { name: 'Analitika' }).click();
  const cities = page.getByRole('region', { name: 'Gradovi' });
  // One retry has to bring the cities, so the ordered 503 must no longer apply to the second
  // request.
  await cities.getByRole('button', { name: 'Pokušaj ponovo' }).click();
  await cities.getByText('Vršac').waitFor();
  // The wait is set up before the click and awaited after it; a request sent at once would
  // otherwise be missed.
  const asked = page.waitForRequest(/guided-onboarding\?days=90/);
  await page.getByRole('radio', { name: '90 dana' }).click();
  await asked;

  await page.goto('/admin/api-usage');
  await page.waitForURL('**/admin/analytics/api-usage');
  await page.getByRole('cell', { name: 'Sava Oprema d.o.o.' }).waitFor();
});

walk('the console has no barriers', async ({ open }) => {
  const page = await open('/admin', { user: 'operator', theme: 'system' });
  for (const path of ['/admin', '/admin/analytics', '/admin/ocr-usage']) {
    await page.goto(path);
    await page.getByRole('heading', { level: 1 }).waitFor();
    // The scan should judge loaded content, so a page added to this list must also show "Vršac" or
    // the wait times out.
    await page.getByText('Vršac').first().waitFor();
    expect(await findBarriers(page), path).toEqual([]);
  }
});
