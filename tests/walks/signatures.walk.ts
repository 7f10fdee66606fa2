import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

walk('a browser shows what lapses and who may sign, and leaves renewing to the desktop', async ({ open }) => {
  const page = await open('/?manual=true', { user: 'milica.saric', theme: 'system' });
  await page.getByText('Sava Oprema d.o.o.').first().click();
  await page.getByRole('link', { name: 'Arhiva' }).click();
  await page.getByRole('tab', { name: 'Potpisi' }).click();
  await page.getByRole('radio', { name: 'Istekli' }).click();
  const rows = page.locator('tr[data-row]');
  await expect.poll(() => rows.filter({ hasNotText: 'PDV prijava za mart' }).count()).toBe(0);
  await page.getByText('Vremenski žig se obnavlja u desktop aplikaciji.').waitFor();
  expect(await page.getByRole('button', { name: /Obnovi/ }).count()).toBe(0);
  expect(await findBarriers(page)).toEqual([]);

  await page.getByRole('searchbox', { name: 'Dokument ili potpisnik' }).fill('Nepostojeći');
  await page.getByRole('button', { name: 'Isprazni', exact: true }).last().click();
  await rows.filter({ hasText: 'Okvirni sporazum o ventilima' }).first().click();
  const panel = page.getByRole('region', { name: 'Okvirni sporazum o ventilima.pdf' });
  await panel.locator('canvas:not([width="1"])').first().waitFor();

  await page.goto('/rs/company/settings?tab=archive&subtab=internal-acts');
  await page.getByRole('button', { name: /Milica Šćepanović/ }).click();
  await page.getByText('Odluka o elektronskom potpisivanju').waitFor();
  expect(await findBarriers(page)).toEqual([]);
});

walk('a link leads to one signed document', async ({ open, running }) => {
  const { id } = running.service.db.one<{ id: string }>(
    "SELECT id FROM archive_documents WHERE name = 'Polisa osiguranja opreme' ORDER BY date LIMIT 1"
  )!;
  const page = await open('/?manual=true', { user: 'milica.saric' });
  await page.getByText('Sava Oprema d.o.o.').first().click();
  await page.waitForURL(/\/company\//);
  await page.goto(`/rs/company/arhiva/potpisi?documentId=${id}`);
  await page.waitForURL((url) => !url.search);
  const found = page.locator('tr[data-row]').first();
  await expect.poll(() => found.getAttribute('aria-current')).toBe('true');
  expect(await found.innerText()).toContain('Polisa osiguranja opreme');
});
