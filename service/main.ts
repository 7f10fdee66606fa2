import './system-threads.ts';
import { fileURLToPath } from 'node:url';
import { getSystemErrorMessage } from 'node:util';
import { hasSamples } from './samples.ts';
import { authorityOf } from './signing/handlers.ts';
import { startService } from './start.ts';

const root = fileURLToPath(new URL('..', import.meta.url));
const { env } = process;

const port = Number(env.PORT || 4810);
const dataFolder = env.VELMORA_DATA || `${root}data`;

if (!Number.isInteger(port) || port < 0 || port > 65_535)
  endBecause(`PORT must be a number up to 65535, and not "${env.PORT}".`);

/** What the database says of a folder or file with which it can't work at all. */
const unusable = ['unable to open database file', 'disk I/O error', 'file is not a database'];

function endBecause(reason: string): never {
  console.error(reason);
  process.exit(1);
}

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
}).catch((error: NodeJS.ErrnoException & { errstr?: string }) => {
  const { code, syscall, path, errno, errstr } = error;
  // Deleting says the same number without its minus.
  const fault = errno === undefined ? errstr : getSystemErrorMessage(-Math.abs(errno));
  if (code === 'EADDRINUSE') endBecause(`Port ${port} is taken. Choose another one with PORT.`);
  if (syscall === 'listen') endBecause(`Port ${port} can't be used: ${fault}. Choose another one with PORT.`);
  const other = 'Choose another folder with VELMORA_DATA.';
  if (errstr === 'database is locked')
    endBecause(
      `The data in ${dataFolder} are in use: Velmora is running already, or another program has opened its database. ${other}`
    );
  if (path?.startsWith(dataFolder) || unusable.includes(errstr ?? ''))
    endBecause(`The data can't lie in ${dataFolder}: ${fault}. ${other}`);
  throw error;
});
// The desktop signs with the test certificates of this folder, which take a moment to make.
if (env.VELMORA_SAMPLES !== '0') void authorityOf(running.service);

// Whoever started this process waits for the address.
process.send?.({ address: running.address, outbox: running.outbox, hasSamples: hasSamples(running.service) });
if (!process.send) console.log(`${running.address}\nMail that it sends lies at ${running.outbox}`);

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => void running.stop().then(() => process.exit(0)));
}
