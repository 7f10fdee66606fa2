import { fileURLToPath } from 'node:url';
import { authorityOf } from './signing/handlers.ts';
import { startService } from './start.ts';

const root = fileURLToPath(new URL('..', import.meta.url));
const { env } = process;

const running = await startService({
  port: Number(env.PORT ?? 4810),
  dataFolder: env.VELMORA_DATA ?? `${root}data`,
  pageFolder: env.VELMORA_PAGE === '0' ? undefined : `${root}build`,
  // The desktop window has this origin where Electron isn't installed.
  origins: (env.VELMORA_ORIGINS ?? 'https://velmora.localhost').split(',').filter(Boolean),
  samples: env.VELMORA_SAMPLES !== '0',
  samplePassword: env.VELMORA_SAMPLE_PASSWORD,
  test: env.VELMORA_TEST === '1'
});
// The desktop signs with the test certificates of this folder, which take a moment to make.
if (env.VELMORA_SAMPLES !== '0') void authorityOf(running.service);

// Whoever started this process waits for the address.
process.send?.({ address: running.address });
if (!process.send) console.log(running.address);

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => void running.stop().then(() => process.exit(0)));
}
