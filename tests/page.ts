import { cp, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestProject } from 'vitest/node';
import { buildPage, root } from '../scripts/setup.mjs';

declare module 'vitest' {
  interface ProvidedContext {
    pageFolder: string;
  }
}

/** One build for all walks. */
export default async function providePage(project: TestProject) {
  await buildPage();
  // A copy, so that a build made meanwhile takes no file from under a walk.
  const pageFolder = await mkdtemp(join(tmpdir(), 'velmora-page-'));
  await cp(join(root, 'build'), pageFolder, { recursive: true });
  project.provide('pageFolder', pageFolder);
  return () => rm(pageFolder, { recursive: true, force: true });
}
