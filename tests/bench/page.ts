import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { chromium, type Browser, type BrowserContext } from 'playwright-core';
import { defaultSamplePassword } from '#service/samples.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { findHeadlessChromium } from '../../scripts/chromium.mjs';
import { homePartsFile, type HomePart } from '../../scripts/vite-weight.ts';
import { middleOf, type Figure } from './figure.ts';

const limits = { signIn: 150, home: 250, timesEmptyPage: 1.5, timesWithData: 2 };

/** How much script and text the first pages need, and how long a company takes to be usable. */
export async function measure(): Promise<Figure[]> {
  const running = await startTemporaryService({ pageFolder: join(import.meta.dirname, '../../build') });
  const browser = await chromium.launch({ executablePath: findHeadlessChromium() });
  try {
    const signIn = await weightOf(browser, `${running.address}/login`, 'input[type=password]');
    const home = await weightOf(browser, running.address, 'main h1', 'nikola.djukic');
    const { empty, usable, complete } = await loadTimes(browser, running.address, running.outbox);
    if (home > limits.home) console.log(`The home's code, uncompressed:\n${describeHome()}`);
    return [
      weightFigure('script and texts of the sign-in page', signIn, limits.signIn),
      weightFigure('script and texts of the company home', home, limits.home),
      weightFigure('what it has of the operator console', weightInHome('features/operator'), 0),
      timeFigure('company home against an empty page', usable, empty, limits.timesEmptyPage),
      timeFigure('company home with its data', complete, empty, limits.timesWithData)
    ];
  } finally {
    await browser.close();
    await running.stop();
  }
}

const readHomeParts = () =>
  JSON.parse(readFileSync(join(import.meta.dirname, '../..', homePartsFile), 'utf8')) as HomePart[];

const weightInHome = (part: string) => (readHomeParts().find(({ name }) => name === part)?.bytes ?? 0) / 1000;

/** The heaviest parts, and who brings them along. */
function describeHome() {
  return readHomeParts()
    .slice(0, 20)
    .map(({ name, bytes, importedBy }) => {
      const importers = [...new Set(importedBy)].slice(0, 3).join(', ');
      return `  ${(bytes / 1000).toFixed(0).padStart(4)} kB  ${name}${importers && `, imported by ${importers}`}`;
    })
    .join('\n');
}

function weightFigure(name: string, kilobytes: number, limit: number): Figure {
  return {
    name,
    value: `${kilobytes.toFixed(0)} kB`,
    limit: `at most ${limit} kB compressed`,
    ok: kilobytes <= limit
  };
}

function timeFigure(name: string, milliseconds: number, empty: number, limit: number): Figure {
  const ratio = milliseconds / empty;
  return {
    name,
    value: `${ratio.toFixed(1)} ×`,
    limit: `at most ${limit} ×; ${Math.round(milliseconds)} ms against ${Math.round(empty)} ms`,
    ok: ratio <= limit
  };
}

async function weightOf(browser: Browser, address: string, usable: string, user?: string) {
  const context = await signedInContext(browser, address, user);
  const page = await context.newPage();
  const parts: Promise<Buffer>[] = [];
  page.on('response', (response) => {
    const isText = response.url().includes('/immutable/texts/');
    if (isText || response.request().resourceType() === 'script') parts.push(response.body());
  });
  await page.goto(address);
  await page.waitForSelector(usable);
  await page.waitForLoadState('networkidle');
  page.removeAllListeners('response');
  const weights = (await Promise.all(parts)).map((part) => gzipSync(part).length);
  await context.close();
  return weights.reduce((sum, weight) => sum + weight, 0) / 1000;
}

/** The middle of several loads, each with the same warm cache that a returning user has. */
async function loadTimes(browser: Browser, address: string, outbox: string) {
  const context = await signedInContext(browser, address, 'nikola.djukic');
  const page = await context.newPage();
  const time = async (target: string, ...parts: string[]) => {
    // What the page before still does would be counted as this one's.
    await page.waitForLoadState('networkidle');
    const start = performance.timeOrigin + performance.now();
    await page.goto(target, { waitUntil: 'commit' });
    // The page's own clock: its answer may wait for what is drawn next.
    const seen = await page.waitForFunction((selectors) => {
      const times = ((globalThis as { seen?: number[] }).seen ??= []);
      while (times.length < selectors.length && document.querySelector(selectors[times.length] ?? ''))
        times.push(performance.timeOrigin + performance.now());
      return times.length === selectors.length && times;
    }, parts);
    return ((await seen.jsonValue()) as number[]).map((moment) => moment - start);
  };
  await time(address, 'main h1');
  // Until the company is entered, the list of companies has that heading.
  await page.waitForURL(/\/company\//);
  const home = page.url();
  const samples = { empty: [] as number[], usable: [] as number[], complete: [] as number[] };
  for (let round = 0; round < 15; round += 1) {
    const [empty = NaN] = await time(outbox, 'h1');
    const [usable = NaN, complete = NaN] = await time(home, 'main h1', 'main section');
    samples.empty.push(empty);
    samples.usable.push(usable);
    samples.complete.push(complete);
  }
  await context.close();
  return {
    empty: middleOf(samples.empty),
    usable: middleOf(samples.usable),
    complete: middleOf(samples.complete)
  };
}

async function signedInContext(browser: Browser, address: string, user?: string): Promise<BrowserContext> {
  const context = await browser.newContext();
  if (user) {
    const login = `${new URL(address).origin}/v1/user/login`;
    await context.request.post(login, { data: { login: user, password: defaultSamplePassword } });
  }
  return context;
}
