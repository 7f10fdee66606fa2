import { join } from 'node:path';
import { chromium, type ElementHandle, type Locator, type Page } from 'playwright-core';
import { startTemporaryService } from '#service/temporary.ts';
import { findHeadlessChromium } from '../../scripts/chromium.mjs';
import { middleOf, type Figure } from './figure.ts';

/** Two frames: only a longer pause is seen as a jerk. */
const limit = 33;
/** A jump to other content may take as long as still feels immediate. */
const atOnce = 100;
const rounds = 9;

/** How smoothly a list of ten thousand rows and a grid of ten thousand tiles answer the hand. */
export async function measure(): Promise<Figure[]> {
  const running = await startTemporaryService({ pageFolder: join(import.meta.dirname, '../../build') });
  const browser = await chromium.launch({ executablePath: findHeadlessChromium() });
  try {
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
    await page.goto(`${running.address}/dev/components`);
    const workOf = await watchWork(page);
    const grid = page.getByRole('grid', { name: 'Fajlovi' });
    const tile = grid.locator('[data-tile="3"]');
    const row = page.locator('table', { hasText: '2025-10000' }).first().locator('tr[data-row]').first();
    await grid.scrollIntoViewIfNeeded();

    const press = async (first: Locator, key: string) => {
      await first.focus();
      const times: number[] = [];
      for (let round = 0; round < rounds; round += 1) {
        times.push(await workOf(() => page.keyboard.press(key)));
        await page.keyboard.press('Home');
      }
      return times;
    };
    const scroll = async (scroller: ElementHandle<HTMLElement | SVGElement>) => {
      const times: number[] = [];
      for (let step = 0; step < 40; step += 1)
        times.push(await workOf(() => scroller.evaluate((element) => void (element.scrollTop += 240))));
      await scroller.evaluate((element) => void (element.scrollTop = 0));
      return times;
    };
    /** Down the grid from the gap behind its first tile. */
    const draw = async () => {
      const { x, y, width } = (await tile.boundingBox())!;
      await page.mouse.move(x + width + 4, y + 20);
      await page.mouse.down();
      const times: number[] = [];
      for (let step = 1; step <= 30; step += 1)
        times.push(await workOf(() => page.mouse.move(x + width + step * 15, y + 20 + step * 8)));
      await page.mouse.up();
      return times;
    };

    return [
      report(
        'grid of 10,000 tiles: scrolling by a row',
        await scroll((await grid.locator('..').elementHandle())!)
      ),
      report('grid of 10,000 tiles: selecting all', await press(tile, 'Control+a')),
      report('grid of 10,000 tiles: selecting to the end', await press(tile, 'Shift+End'), atOnce),
      report('grid of 10,000 tiles: drawing a rectangle', await draw()),
      report('list of 10,000 rows: selecting all', await press(row, 'Control+a')),
      report('list of 10,000 rows: ticking a row', await press(row, 'Space'))
    ];
  } finally {
    await browser.close();
    await running.stop();
  }
}

/** How long the page's own thread works for a deed until it is painted, whatever else the machine is doing. */
async function watchWork(page: Page) {
  const client = await page.context().newCDPSession(page);
  await client.send('Performance.enable', { timeDomain: 'threadTicks' });
  const worked = async () => {
    const { metrics } = await client.send('Performance.getMetrics');
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value;
  };
  return async (deed: () => Promise<unknown>) => {
    const before = await worked();
    await deed();
    await page.evaluate(() => new Promise((painted) => requestAnimationFrame(() => setTimeout(painted))));
    return (await worked()) - before;
  };
}

function report(name: string, times: number[], most = limit): Figure {
  const time = middleOf(times);
  return { name, value: `${time.toFixed(1)} ms`, limit: `at most ${most} ms`, ok: time <= most };
}
