import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { loseAnswer, walk } from '#tests/walk.ts';

const owner = { user: 'milica.saric', theme: 'system' } as const;
const subject = 'Ponuda za hidrauličnu presu HP 60';

const composer = (page: Page, name: string) => page.getByRole('region', { name, exact: true });

async function openMail(open: (path: string, options: typeof owner) => Promise<Page>) {
  const page = await open('/?manual=true', owner);
  await page.getByText('108734526').click();
  await page.getByRole('link', { name: 'E-pošta' }).click();
  await page.locator('.rows').getByRole('link', { name: subject }).click();
  return page;
}

walk(
  'an answer goes out once, with all that was typed, though answers of the service are lost',
  async ({ open }) => {
    const page = await openMail(open);
    await page.getByRole('button', { name: 'Odgovori', exact: true }).click();
    const letter = composer(page, 'Odgovor');
    await page.route('**/email/drafts', loseAnswer, { times: 1 });
    await letter.getByLabel('Tekst poruke').fill('Poštovani Nenade,\n\npotvrđujemo ponudu <2026-118> & $&.');
    await letter.getByText('Sačuvano u').waitFor();
    expect(await findBarriers(page)).toEqual([]);

    await letter.getByRole('button', { name: 'Priloži sa diska' }).click();
    const picker = page.getByRole('dialog', { name: 'Priloži sa diska' });
    await picker.getByRole('button', { name: 'Ugovori' }).click();
    await picker.getByRole('checkbox').first().check();
    await picker.getByRole('button', { name: 'Priloži 1 fajl' }).click();
    await letter.getByText('Sa diska').waitFor();

    // The letter stays while the user looks something up.
    await letter.getByRole('button', { name: 'Skloni u donju traku' }).click();
    await page.getByRole('link', { name: 'Partneri' }).first().click();
    await page.getByRole('heading', { name: 'Partneri' }).first().waitFor();
    await page.getByRole('button', { name: `Re: ${subject}` }).click();
    await letter.getByRole('button', { name: 'Kopija', exact: true }).click();
    const copies = letter.getByRole('combobox', { name: 'Kopija', exact: true });
    await copies.and(page.locator(':focus')).waitFor();
    await copies.fill('Stari kupac <refused@x.rs>');

    // Sent before the last words are saved, and asked again for what had no answer.
    await page.route('**/send', loseAnswer, { times: 1 });
    await letter.getByLabel('Tekst poruke').press('End');
    await letter.getByLabel('Tekst poruke').press('Control+End');
    await page.keyboard.type(' Hvala!');
    await page.keyboard.press('Control+Enter');
    await page.getByText('Poruku nisu dobili: Stari kupac').waitFor();
    await letter.waitFor({ state: 'detached' });

    await page.getByRole('link', { name: 'E-pošta' }).click();
    const row = page.locator('.rows').getByRole('link', { name: subject });
    await row.click();
    await page.getByText('potvrđujemo ponudu <2026-118> & $&. Hvala!').waitFor();
    await page.getByRole('article').first().waitFor();
    expect(await page.getByRole('article').count()).toBe(4);
  }
);

walk('what is crossed out or hidden in a message stays so in its answer', async ({ open }) => {
  const page = await openMail(open);
  await page.route('**/email/messages/*/body', async (route) => {
    const response = await route.fetch();
    const body_html = `<style>.old { text-decoration: line-through } .note { display: none }</style>
      <p class="note">Samo za nas</p><p>Cena: <span class="old">12</span> 9</p>`;
    await route.fulfill({ response, json: { ...(await response.json()), body_html, body_text: '' } });
  });
  const saved = page.waitForRequest((request) => request.url().endsWith('/email/drafts'));
  await page.getByRole('button', { name: 'Odgovori', exact: true }).click();
  const letter = composer(page, 'Odgovor');
  await letter.getByRole('button', { name: 'Prikaži prethodnu poruku' }).click();
  await letter.getByText('Cena: 1̶2̶ 9').waitFor();
  await letter.getByLabel('Tekst poruke').fill('Važi.');
  const { body_html: html } = (await saved).postDataJSON() as { body_html: string };
  expect(html).toMatch(/<span style="[^"]*line-through[^"]*">12<\/span>/);
  expect(html).not.toContain('Samo za nas');
});

walk('what two windows write is never lost unseen', async ({ open }) => {
  const page = await openMail(open);
  await page.getByRole('button', { name: 'Nova poruka' }).click();
  const letter = composer(page, 'Nova poruka');
  await letter.getByLabel('Naslov').fill('Rok isporuke');
  await letter.getByLabel('Tekst poruke').fill('Prvi prozor');
  await letter.getByText('Sačuvano u').waitFor();

  const other = await page.context().newPage();
  await other.goto(page.url().replace(/\?.*/, '?folder=drafts'));
  await other.getByRole('button', { name: 'Rok isporuke' }).click();
  const second = composer(other, 'Nova poruka');
  await second.getByLabel('Tekst poruke').fill('Drugi prozor');
  await second.getByText('Sačuvano u').waitFor();

  await letter.getByLabel('Tekst poruke').fill('Prvi prozor, dalje');
  await letter.getByText('Poruka je izmenjena u drugom prozoru.').waitFor();
  await letter.getByRole('button', { name: 'Preuzmi te izmene' }).click();
  expect(await letter.getByLabel('Tekst poruke').inputValue()).toBe('Drugi prozor');

  await second.getByRole('button', { name: 'Odbaci poruku' }).click();
  await other.getByRole('dialog').getByRole('button', { name: 'Odbaci poruku' }).click();
  await second.waitFor({ state: 'detached' });
  await letter.getByLabel('Tekst poruke').fill('Ipak treba');
  await page.getByText('sačuvano je kao nov nacrt').waitFor();
  await letter.getByText('Sačuvano u').waitFor();
});
