import axe from 'axe-core';
import type { Page } from 'playwright-core';

/** Another theme changes only colours, so it is checked by the rules about these. */
const colorRules = { type: 'rule', values: ['color-contrast', 'link-in-text-block'] };

/**
 * What the accessibility check finds inside an element, light and dark, in words that lead to the place.
 * The page has to follow the system's theme.
 */
export async function findBarriers(page: Page, element = 'html') {
  await page.evaluate(axe.source);
  const found: string[] = [];
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme });
    await page.locator(`html[data-theme=${colorScheme}]`).waitFor({ state: 'attached' });
    await page.evaluate(endAnimations);
    const options = { resultTypes: ['violations'], ...(colorScheme === 'dark' && { runOnly: colorRules }) };
    const violations = await page.evaluate<axe.Result[]>(
      `axe.run(${JSON.stringify(element)}, ${JSON.stringify(options)}).then((result) => result.violations)`
    );
    for (const { id, nodes } of violations) {
      found.push(...nodes.map(({ html }) => `${colorScheme}, ${id}: ${html.slice(0, 160)}`));
    }
  }
  return found;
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
