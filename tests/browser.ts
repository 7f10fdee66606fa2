import { cp, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import type { TestProject } from 'vitest/node';
import { findHeadlessChromium } from '../scripts/chromium.mjs';
import { buildPage, root } from '../scripts/setup.mjs';

declare module 'vitest' {
  interface ProvidedContext {
    browserAddress: string;
    pageFolder: string;
  }
}

/** One build and one browser for all walks; each walk gets a service and a window of its own. */
export default async function startBrowser(project: TestProject) {
  await buildPage();
  // A copy, so that a build made meanwhile takes no file from under a walk.
  const pageFolder = await mkdtemp(join(tmpdir(), 'velmora-page-'));
  await cp(join(root, 'build'), pageFolder, { recursive: true });
  project.provide('pageFolder', pageFolder);
  const browser = await chromium.launchServer({ executablePath: findHeadlessChromium() });
  project.provide('browserAddress', browser.wsEndpoint());
  return async () => {
    await browser.close();
    await rm(pageFolder, { recursive: true, force: true });
  };
}
