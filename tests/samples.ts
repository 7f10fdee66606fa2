import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestProject } from 'vitest/node';

declare module 'vitest' {
  interface ProvidedContext {
    samplesFolder: string;
  }
}

/** One folder for all tests of a run, where the first that needs sample data has them made. */
export default async function shareSamples(project: TestProject) {
  const folder = await mkdtemp(join(tmpdir(), 'velmora-samples-'));
  const clear = async () => {
    for (const name of await readdir(folder)) await rm(join(folder, name), { recursive: true, force: true });
  };
  project.provide('samplesFolder', folder);
  // While somebody works on the code, each run has its own samples.
  project.onTestsRerun(clear);
  return () => rm(folder, { recursive: true, force: true });
}
