import { randomInt } from 'node:crypto';
import {
  chromium,
  type Browser,
  type BrowserContext,
  type Page,
  type Request,
  type Route
} from 'playwright-core';
import { inject, test } from 'vitest';
import type { Fault } from '#service/core/faults.ts';
import { defaultSamplePassword } from '#service/samples.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { findHeadlessChromium } from '../scripts/chromium.mjs';

type OpenOptions = {
  /** Signs this sample user in before the page opens. */
  user?: string;
  theme?: 'light' | 'dark' | 'system';
  language?: 'sr' | 'en' | 'de' | 'sl';
  width?: number;
};
type RunningService = Awaited<ReturnType<typeof startTemporaryService>>;

/**
 * A walk through the running application in a real browser, one a worker. Each file has a service with fresh sample data;
 * `open` opens a page of it in a window of its own, `order` makes a coming call fail. The page gets its answers late, as on
 * a slow line: what fails only then is a fault of the page.
 */
export const walk = test.extend<{
  browser: Browser;
  running: RunningService;
  open: (path: string, options?: OpenOptions) => Promise<Page>;
  order: (fault: Fault) => Promise<void>;
}>({
  browser: [
    // eslint-disable-next-line no-empty-pattern -- the runner reads the names of what a fixture needs
    async ({}, use) => {
      const browser = await chromium.launch({ executablePath: findHeadlessChromium() });
      await use(browser);
      await browser.close();
    },
    { scope: 'worker' }
  ],

  running: [
    // eslint-disable-next-line no-empty-pattern -- the runner reads the names of what a fixture needs
    async ({}, use) => {
      const running = await startTemporaryService({
        pageFolder: inject('pageFolder'),
        samplesFolder: inject('samplesFolder'),
        test: true
      });
      await use(running);
      await running.stop();
    },
    { scope: 'file' }
  ],

  open: async ({ browser, running, order, task }, use) => {
    const seed = process.env.VELMORA_SEED ?? String(randomInt(10_000));
    await order({ path: '/', kind: 'late-answers', seed });
    const contexts: BrowserContext[] = [];
    await use(async (path, { user, theme = 'light', language = 'sr', width = 1440 } = {}) => {
      const context = await browser.newContext({
        baseURL: running.address,
        viewport: { width, height: 900 },
        // As most users have it: near midnight a browser elsewhere has another day than the sample companies.
        timezoneId: 'Europe/Belgrade',
        acceptDownloads: true
      });
      contexts.push(context);
      // A machine that runs all tests at once may be slow, which is no fault.
      context.setDefaultTimeout(90_000);
      await context.addInitScript(
        ([chosenTheme, chosenLanguage]) => {
          localStorage.setItem('theme', chosenTheme);
          localStorage.setItem('language', chosenLanguage);
        },
        [theme, language] as const
      );
      if (user) {
        const answer = await context.request.post('/v1/user/login', {
          data: { login: user, password: defaultSamplePassword }
        });
        if (!answer.ok()) throw new Error(`${user} could not sign in: ${await answer.text()}`);
      }
      const page = await context.newPage();
      // With a route from the start the browser holds back whatever a walk names later. Asked only then, it may be too late
      // for the click that follows.
      await page.route('**/never-asked-for', (route) => route.continue());
      await page.goto(path);
      return page;
    });
    if (task.result?.state === 'fail') {
      const repetition = `VELMORA_SEED=${seed} delays the answers in the same way`;
      task.result.errors?.push({ name: 'To run it again', message: repetition });
      const pages = contexts.flatMap((context) => context.pages());
      for (const message of await Promise.all(pages.map(describePage)))
        task.result.errors?.push({ name: 'The page at the end', message });
    }
    for (const context of contexts) await context.close();
  },

  order: async ({ running }, use) => {
    const address = `${running.address}/v1/test/faults`;
    await use(async (fault) => {
      await fetch(address, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(fault)
      });
    });
    await fetch(address, { method: 'DELETE' });
  }
});

/** For a walk that has failed: where it ended, what the page showed there, and what had gone wrong by then. */
async function describePage(page: Page) {
  const text = await page.locator('body').innerText({ timeout: 5000 }).catch(String);
  const outcomeOf = (request: Request) =>
    request.failure()?.errorText ?? request.existingResponse()?.status() ?? 'no answer yet';
  const failed = (await page.requests())
    .map((request) => `${outcomeOf(request)}: ${request.method()} ${request.url()}`)
    .filter((line) => !/^[123]/.test(line))
    .slice(-20);
  return [
    page.url(),
    text.replaceAll(/\s+/g, ' ').slice(0, 1500),
    ...failed,
    ...(await page.pageErrors())
  ].join('\n');
}

/** For `page.route`: the service does what it is asked to, but the page never hears of it. */
export async function loseAnswer(route: Route) {
  await route.fetch({ timeout: 0 });
  await route.abort();
}

/** Acts faster than any pause that the page waits for, however busy the machine is. */
export async function atOnce({ clock }: Page, act: () => Promise<void>) {
  await clock.install();
  // A slow page may be past that moment when it hears of it. Its clock stands still all the same, until the next one.
  const pause = () => clock.pauseAt(Date.now() + 1000);
  await pause().catch(pause);
  await act();
  await clock.resume();
}
