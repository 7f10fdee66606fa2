import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { cp, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { addSampleInvitation } from './account/samples.ts';
import { startService, type StartSettings } from './start.ts';

type Settings = Pick<StartSettings, 'pageFolder' | 'test'> & {
  /** Where services that are started at the same time share the work of making their sample data. */
  samplesFolder?: string;
};

/** For tests and measurements: a service with fresh sample data, of which nothing stays when it stops. */
export async function startTemporaryService({ samplesFolder, ...settings }: Settings = {}) {
  const dataFolder = await mkdtemp(join(tmpdir(), 'velmora-'));
  if (samplesFolder) await copySamples(samplesFolder, dataFolder);
  const running = await startService({ dataFolder, port: 0, samples: !samplesFolder, ...settings });
  if (samplesFolder) addSampleInvitation(running.service);
  return {
    ...running,
    async stop() {
      await running.stop();
      await rm(dataFolder, { recursive: true, force: true });
    }
  };
}

/** Fills an empty data folder. Whoever comes first has the sample data made, the others wait and copy them. */
export async function copySamples(samplesFolder: string, dataFolder: string) {
  await makeSamples(samplesFolder);
  const filled = join(samplesFolder, 'filled');
  while (!existsSync(filled)) {
    if (existsSync(join(samplesFolder, 'failed'))) throw new Error('The sample data could not be made');
    await pause(50);
  }
  await cp(filled, dataFolder, { recursive: true });
}

/** In a process of its own, which is busy half as long with it as one that runs tests. */
export async function makeSamples(samplesFolder: string) {
  const isFirst = await mkdir(join(samplesFolder, 'begun')).then(
    () => true,
    () => false
  );
  if (!isFirst) return;
  try {
    const program = join(import.meta.dirname, 'make-samples.ts');
    await promisify(execFile)(process.execPath, [program, samplesFolder]);
  } catch (error) {
    await writeFile(join(samplesFolder, 'failed'), '');
    throw error;
  }
}
