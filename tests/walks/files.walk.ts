import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { findBarriers } from '#tests/barriers.ts';
import { walk } from '#tests/walk.ts';

const gallery = '/dev/components';

async function fileGrid(page: Page) {
  const part = page
    .locator('section', { has: page.getByRole('heading', { name: 'Ten thousand tiles' }) })
    .last();
  const grid = part.getByRole('grid');
  await grid.scrollIntoViewIfNeeded();
  return {
    grid,
    /** Tiles count from 0; the first three are folders. */
    tile: (place: number) => grid.locator(`[data-tile="${place}"]`),
    says: (words: string) => part.getByText(words, { exact: true }).waitFor()
  };
}

walk('ten thousand tiles are selected by pointer and keys, though few are drawn', async ({ open }) => {
  const page = await open(gallery, { theme: 'system' });
  const { grid, tile, says } = await fileGrid(page);
  expect(await findBarriers(page, '[role=grid]')).toEqual([]);

  await tile(3).click();
  await tile(9).click({ modifiers: ['Shift'] });
  await tile(5).click({ modifiers: ['ControlOrMeta'] });
  await says('Izabrano: 6');
  await page.keyboard.press('Shift+End');
  await says('Izabrano: 9998');
  expect(await tile(10_002).evaluate((element) => element === document.activeElement)).toBe(true);
  expect(await grid.locator('[data-tile]').count()).toBeLessThan(100);

  await page.keyboard.press('Home');
  await page.keyboard.press('ArrowDown');
  expect(await tile(3).getAttribute('aria-selected')).toBe('true');
  await page.keyboard.press('Enter');
  await says('Otvoreno: Zapisnik o primopredaji, lokal 1.pdf');
  await page.keyboard.press('Shift+F10');
  await page.getByRole('menuitem', { name: 'Otvori' }).waitFor();
  await page.keyboard.press('Escape');

  await tile(4).click();
  await tile(5).click({ modifiers: ['ControlOrMeta'] });
  await tile(5).dragTo(tile(1));
  await says('Premešteno u Ugovori o zakupu: 2');
});

walk('a rectangle selects what it touches, also where the grid scrolls on below it', async ({ open }) => {
  const page = await open(gallery, { theme: 'system' });
  const { grid, tile, says } = await fileGrid(page);
  const corner = (await tile(3).boundingBox())!;
  const start = { x: corner.x + corner.width + 4, y: corner.y + 20 };
  await page.mouse.move(start.x, start.y);
  await page.mouse.down();
  await page.mouse.move(start.x + corner.width, start.y + 20, { steps: 4 });
  await says('Izabrano: 1');
  const frame = (await grid.locator('..').boundingBox())!;
  await page.mouse.move(start.x + corner.width, frame.y + frame.height + 10);
  await expect.poll(() => tile(3).isVisible()).toBe(false);
  await page.mouse.up();
  const scrolled = await grid.locator('[aria-selected=true]').count();
  expect(scrolled).toBeGreaterThan(1);
});

walk('a tree is opened with the keys, and a level that failed is loaded again', async ({ open }) => {
  const page = await open(gallery, { theme: 'system' });
  const tree = page.getByRole('tree');
  const item = (name: string) => tree.getByRole('treeitem', { name });
  const focused = (name: string) =>
    expect.poll(() => item(name).evaluate((element) => element === document.activeElement)).toBe(true);

  await item('Nekretnine').focus();
  await page.keyboard.press('ArrowRight');
  await item('Bulevar 12').waitFor();
  await page.keyboard.press('ArrowRight');
  await focused('Bulevar 12');
  await page.keyboard.press('Enter');
  expect(await item('Bulevar 12').getAttribute('aria-selected')).toBe('true');
  await page.keyboard.press('End');
  await page.keyboard.press('ArrowRight');
  await item('Pokušaj ponovo').waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await item('Nema podfascikli').waitFor();
  await focused('Vozila');
  expect(await findBarriers(page, '[role=tree]')).toEqual([]);
});

walk('what can be dragged can be carried by key', async ({ open }) => {
  const page = await open(gallery, { theme: 'system' });
  const { says } = await fileGrid(page);
  const handle = page.getByRole('button', { name: 'Premesti prvi fajl' });
  await handle.press('Enter');
  await page.getByText('Fotografije · pustite ovde').waitFor();
  await page.keyboard.press('Escape');
  await handle.press('Enter');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await says('Premešteno u Ugovori o zakupu: 1');
  expect(await handle.evaluate((element) => element === document.activeElement)).toBe(true);
});
