import { existsSync } from 'node:fs';
import { cp, mkdtemp, rename, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { addSampleInvitation } from './account/samples.ts';
import { Service } from './core/service.ts';
import { addSamples } from './samples.ts';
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
  if (samplesFolder) addSampleInvitation(running.service.db, new URL(running.address).host);
  return {
    ...running,
    async stop() {
      await running.stop();
      await rm(dataFolder, { recursive: true, force: true });
    }
  };
}

/** Fills an empty data folder. Whoever comes first makes the sample data, the others copy them. */
export async function copySamples(samplesFolder: string, dataFolder: string) {
  // They tell of minutes ago and of tomorrow, so they don't get old.
  const filled = join(samplesFolder, `${Math.floor(Date.now() / 600_000)}`);
  if (!existsSync(filled)) {
    const draft = await mkdtemp(join(samplesFolder, 'draft-'));
    const service = new Service(draft);
    await addSamples(service);
    service.close();
    // Where another process was quicker, its folder stays.
    await rename(draft, filled).catch(() => rm(draft, { recursive: true }));
  }
  await cp(filled, dataFolder, { recursive: true });
}
