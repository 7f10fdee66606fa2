import axe from 'axe-core';
import type { Page } from 'playwright-core';

/** What the accessibility check finds inside an element, in words that lead to the place. */
export async function findBarriers(page: Page, element = 'html') {
  await page.evaluate(endAnimations);
  await page.evaluate(axe.source);
  const { violations } = await page.evaluate<axe.AxeResults>(`axe.run(${JSON.stringify(element)})`);
  return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 160)}`));
}

/** What fades in has less contrast than it will have. One fade may start another; a spinner never ends. */
async function endAnimations() {
  const findRunning = () =>
    document
      .getAnimations()
      .filter(
        ({ playState, effect }) => playState === 'running' && effect?.getComputedTiming().endTime !== Infinity
      );
  for (let running = findRunning(); running.length > 0; running = findRunning()) {
    for (const animation of running) animation.finish();
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}
