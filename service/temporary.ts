import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startService, type StartSettings } from './start.ts';

/** For tests and measurements: a service with fresh sample data, of which nothing stays when it stops. */
export async function startTemporaryService(settings: Pick<StartSettings, 'pageFolder' | 'test'> = {}) {
  const dataFolder = await mkdtemp(join(tmpdir(), 'velmora-'));
  const running = await startService({ dataFolder, port: 0, samples: true, ...settings });
  return {
    ...running,
    async stop() {
      await running.stop();
      await rm(dataFolder, { recursive: true, force: true });
    }
  };
}
