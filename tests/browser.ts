import { chromium } from 'playwright-core';
import type { TestProject } from 'vitest/node';
import { findChromium } from '../scripts/chromium.mjs';
import { buildPage } from '../scripts/setup.mjs';

declare module 'vitest' {
  interface ProvidedContext {
    browserAddress: string;
  }
}

/** One build and one browser for all walks; each walk gets a service and a window of its own. */
export default async function startBrowser(project: TestProject) {
  await buildPage();
  const browser = await chromium.launchServer({ executablePath: findChromium() });
  project.provide('browserAddress', browser.wsEndpoint());
  return () => browser.close();
}
