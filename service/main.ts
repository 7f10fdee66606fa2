import { fileURLToPath } from 'node:url';
import { hasSamples } from './samples.ts';
import { authorityOf } from './signing/handlers.ts';
import { startService } from './start.ts';

const root = fileURLToPath(new URL('..', import.meta.url));
const { env } = process;

const port = Number(env.PORT ?? 4810);
const dataFolder = env.VELMORA_DATA ?? `${root}data`;

const running = await startService({
  port,
  dataFolder,
  // While somebody works on the page, a development server has it, at this port.
  pageFolder: env.VELMORA_PAGE ? undefined : `${root}build`,
  pagePort: Number(env.VELMORA_PAGE) || undefined,
  // The desktop window has this origin where Electron isn't installed.
  origins: (env.VELMORA_ORIGINS ?? 'https://velmora.localhost').split(',').filter(Boolean),
  samples: env.VELMORA_SAMPLES !== '0',
  samplePassword: env.VELMORA_SAMPLE_PASSWORD,
  test: env.VELMORA_TEST === '1'
}).catch((error: { code?: string; errstr?: string }) => {
  const reason =
    error.code === 'EADDRINUSE'
      ? `Port ${port} is taken. Choose another one with PORT.`
      : error.errstr === 'database is locked' &&
        `Velmora is running already with the data in ${dataFolder}. Choose another folder with VELMORA_DATA.`;
  if (!reason) throw error;
  console.error(reason);
  process.exit(1);
});
// The desktop signs with the test certificates of this folder, which take a moment to make.
if (env.VELMORA_SAMPLES !== '0') void authorityOf(running.service);

// Whoever started this process waits for the address.
process.send?.({ address: running.address, outbox: running.outbox, hasSamples: hasSamples(running.service) });
if (!process.send) console.log(`${running.address}\nMail that it sends lies at ${running.outbox}`);

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => void running.stop().then(() => process.exit(0)));
}
