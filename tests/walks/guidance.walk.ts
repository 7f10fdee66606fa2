import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { walk } from '#tests/walk.ts';

const options = { user: 'milica.saric' };

async function openHelp(page: Page, entry: string) {
  await page.getByRole('button', { name: 'Pomoć' }).click();
  await page.getByRole('menuitem', { name: entry }).click();
}

walk('a guide is found by a word, read, and its video plays', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await page.getByText('Sava Oprema d.o.o.').click();
  await openHelp(page, 'Vodiči');

  const library = page.getByRole('dialog', { name: 'Pomoć' });
  await library.locator('input:focus').waitFor();
  await page.keyboard.type(' Storno');
  await library.getByRole('button', { name: /Kako da stornirate fakturu.*Za čitanje/ }).click();
  await library.getByText('Unesite razlog i broj storno dokumenta').waitFor();
  expect(await library.getByRole('button', { name: 'Pusti video' }).count()).toBe(0);

  await library.getByRole('button', { name: 'Obriši pretragu' }).click();
  expect(await library.getByRole('button', { name: /Za čitanje/ }).count()).toBeGreaterThan(5);
  await library.getByRole('button', { name: /Od novog naloga do prve firme.*22 sek/ }).click();
  await library.getByRole('button', { name: 'Pusti video' }).click();
  await page.waitForFunction(() => (document.querySelector('video')?.currentTime ?? 0) > 0.2);

  await page.keyboard.press('Escape');
  await library.waitFor({ state: 'detached' });
  await openHelp(page, 'Video-uputstvo');
  await page.getByText('Video-uputstvo još nije podešeno').waitFor();
});

walk.for(['Sava Oprema d.o.o.', 'Triglav Oprema d.o.o.'])(
  'the tours of %s point at what they speak of',
  async (company, { open }) => {
    const page = await open('/?manual=true', options);
    await page.getByText(company).click();

    await openHelp(page, 'Obilasci');
    const start = page.getByRole('dialog', { name: 'Obilasci' }).getByRole('button', { name: /^Započni/ });
    // Counted before they are there, they would all be left out.
    await start.first().waitFor();
    const tourCount = await start.count();
    await page.keyboard.press('Escape');

    for (let tour = 0; tour < tourCount; tour += 1) {
      await openHelp(page, 'Obilasci');
      await page.getByText(`${tourCount - tour} preostal`).waitFor();
      await start.nth(tour).click();
      for (let isOver = false; !isOver;) {
        const card = page.getByRole('dialog');
        const title = await card.getByRole('heading').textContent();
        const spotlight = page.locator('mask rect[fill="black"]');
        await spotlight.waitFor({ state: 'attached' }).catch(() => expect.fail(`“${title}” points nowhere`));
        isOver = (await card.getByRole('button', { name: 'Završi' }).count()) > 0;
        await page.keyboard.press('ArrowRight');
        await card.filter({ hasText: title! }).waitFor({ state: 'detached' });
      }
    }
  }
);

walk('a tour opens the menu that a narrow window has folded away', async ({ open }) => {
  const page = await open('/?manual=true', { ...options, width: 600 });
  await page.getByText('Sava Oprema d.o.o.').click();
  await page.getByRole('button', { name: 'Otvori vodič' }).click();
  await page.getByRole('button', { name: 'Vodi me korak po korak' }).click();
  await page.locator('mask rect[fill="black"]').waitFor({ state: 'attached' });
  await page.getByRole('link', { name: 'Partneri' }).first().waitFor();
});

walk('a tour waits until the user has decided about unsaved work', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await page.getByText('Sava Oprema d.o.o.').click();
  await page.getByRole('link', { name: 'Nova faktura' }).first().click();
  await page.getByLabel('Napomena').fill('Hvala na saradnji');
  await openHelp(page, 'Obilasci');
  await page.getByRole('button', { name: 'Započni obilazak: Prva faktura' }).click();
  const discard = page.getByRole('dialog').getByRole('button', { name: 'Odbaci izmene' });
  await discard.waitFor();
  const card = page.getByRole('dialog', { name: 'Kupac' });
  expect(await card.count()).toBe(0);
  await discard.click();
  await card.waitFor();
});

walk('a page offers its guide once', async ({ open }) => {
  const page = await open('/?manual=true', options);
  await page.getByText('Sava Oprema d.o.o.').click();
  const offer = page.getByRole('region', { name: 'Pomoć' });
  await offer.getByText('Snađite se u radnom prostoru').waitFor();
  await offer.getByRole('button', { name: 'Otvori vodič' }).click();
  await offer.waitFor({ state: 'detached' });

  await page.getByRole('dialog').getByRole('button', { name: 'Vodi me korak po korak' }).click();
  await page.getByRole('dialog', { name: 'Novi dokument' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.reload();
  await page.getByRole('button', { name: 'Pomoć' }).waitFor();
  await page.waitForTimeout(1500);
  expect(await offer.count()).toBe(0);
});
