import { spawn } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { buildPage, install, pinnedNode, root, run, toolEnvironment } from './setup.mjs';

// npm run desktop [files and "velmora:" links…]

const given = process.argv.slice(2);
const localAddress = `http://127.0.0.1:${process.env.PORT ?? 4810}/v1`;
const dataFolder = process.env.VELMORA_DATA ?? join(root, 'data');
const env = toolEnvironment({
  VELMORA_API: process.env.VELMORA_API || localAddress,
  VELMORA_CERTIFICATES: process.env.VELMORA_CERTIFICATES ?? join(dataFolder, 'certificates')
});

await install();
await buildPage();
if (!isHostBuilt()) await run(pinnedNode, [join(root, 'scripts/desktop-build.ts')]);

// A service that somebody names is theirs to start.
const service = env.VELMORA_API === localAddress ? await startService() : undefined;

const electron = findElectron();
const [program, ...args] = electron
  ? [electron, root]
  : [pinnedNode, '--import', join(root, 'stand-in/register.ts'), join(root, 'host/build/main.js')];
const host = spawn(program, [...args, ...given], { env, stdio: 'inherit' });
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => host.kill(signal));
host.once('exit', (code) => {
  service?.kill();
  process.exitCode = code ?? 1;
});

async function startService() {
  if (await answers()) return undefined;
  const service = spawn(process.execPath, [join(root, 'scripts/start.mjs')], {
    env: { BROWSER: 'none', ...process.env },
    stdio: 'inherit'
  });
  while (!(await answers())) {
    if (service.exitCode !== null) throw new Error('The local service could not be started');
    await wait(100);
  }
  return service;
}

function answers() {
  return fetch(localAddress).then(
    () => true,
    () => false
  );
}

/** The package's own way to its program downloads one where there is none. */
function findElectron() {
  const folder = join(root, 'node_modules/electron');
  if (!existsSync(join(folder, 'path.txt'))) return undefined;
  const place = process.env.ELECTRON_OVERRIDE_DIST_PATH ?? join(folder, 'dist');
  const program = join(place, readFileSync(join(folder, 'path.txt'), 'utf8'));
  return existsSync(program) ? program : undefined;
}

function isHostBuilt() {
  const built = join(root, 'host/build/main.js');
  if (!existsSync(built)) return false;
  const changed = ['host', 'bridge', 'contract', 'documents', 'domain']
    .flatMap((folder) => readdirSync(join(root, folder), { withFileTypes: true, recursive: true }))
    .filter((entry) => entry.isFile() && entry.name.endsWith('.ts'))
    .map((entry) => statSync(join(entry.parentPath ?? entry.path, entry.name)).mtimeMs);
  return Math.max(...changed) < statSync(built).mtimeMs;
}
