import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

// Everything here runs on the machine's own Node (20 or newer), before anything is installed.

export const root = fileURLToPath(new URL('..', import.meta.url));
const installStamp = join(root, 'node_modules/.velmora-installed');
const buildStamp = join(root, 'build/.velmora-built');

/** The Node that the project brings along; all its programs run on it, whatever the machine has. */
export const pinnedNode = join(
  root,
  'node_modules/node/bin',
  process.platform === 'win32' ? 'node.exe' : 'node'
);

export async function install() {
  if (/[#?]/.test(root)) {
    console.error(
      `Velmora can't be built in ${root}: no folder of the path may have "#" or "?" in its name.`
    );
    process.exit(1);
  }
  const wanted = hashOf([join(root, 'package-lock.json')]);
  if (existsSync(pinnedNode) && readStamp(installStamp) === wanted) return;
  console.log('Installing what is missing…');
  // Unlike `install` it never rewrites the lock file, which npm's versions do in different ways.
  await npm('ci', '--no-audit', '--no-fund', '--loglevel=error');
  writeFileSync(installStamp, wanted);
}

/** Builds the page if its sources, or the settings that it is built with, have changed since the last time. */
export async function buildPage() {
  const folders = ['interface', 'contract', 'documents', 'domain', 'scripts', 'pdf-templates'].map((name) =>
    join(root, name)
  );
  const files = [...folders.flatMap(filesIn), join(root, 'vite.config.ts'), join(root, 'package-lock.json')];
  const settings = Object.entries(process.env).filter(([name]) => /^VITE_|^VELMORA_.+_URL$/.test(name));
  const wanted = hashOf(files, settings.sort().join());
  if (readStamp(buildStamp) === wanted) return;
  await inTurn(() => build(wanted));
}

async function build(wanted) {
  if (readStamp(buildStamp) === wanted) return;
  console.log('Building the page…');
  await run(pinnedNode, [join(root, 'node_modules/vite/bin/vite.js'), 'build', '--logLevel', 'error'], {
    stdio: ['ignore', 'ignore', 'inherit'],
    // Tests that ask for a build must not leave one for developers behind.
    env: toolEnvironment({ NODE_ENV: 'production', VITEST: '' })
  });
  writeFileSync(buildStamp, wanted);
}

/** Two terminals may ask for a build at once; the second waits for the first. */
async function inTurn(work) {
  const mark = join(root, 'node_modules/.velmora-builder');
  while (!takeTurn(mark)) await new Promise((resolve) => setTimeout(resolve, 200));
  try {
    await work();
  } finally {
    rmSync(mark);
  }
}

function takeTurn(mark) {
  try {
    writeFileSync(mark, String(process.pid), { flag: 'wx' });
    return true;
  } catch (error) {
    if (error.code !== 'EEXIST') throw error;
    // Left behind by a build that was stopped halfway.
    if (!isRunning(readStamp(mark))) rmSync(mark, { force: true });
    return false;
  }
}

function isRunning(processId) {
  try {
    return process.kill(Number(processId), 0);
  } catch (error) {
    return error.code === 'EPERM';
  }
}

/** Runs a program to its end; a failure stops with what it printed. */
export function run(program, args, options = {}) {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      cwd: root,
      stdio: ['ignore', 'inherit', 'inherit'],
      env: toolEnvironment(),
      ...options
    });
    child.once('error', reject);
    child.once('exit', (code) =>
      code === 0 ? resolve() : reject(new Error(`${program} ${args.join(' ')} ended with ${code}`))
    );
  });
}

/** Programs that start "node" get the project's own, too. */
export function toolEnvironment(more = {}) {
  const path = [join(root, 'node_modules/node/bin'), join(root, 'node_modules/.bin'), process.env.PATH];
  return { ...process.env, PATH: path.join(process.platform === 'win32' ? ';' : ':'), ...more };
}

function npm(...args) {
  const program = process.env.npm_execpath;
  if (program) return run(process.execPath, [program, ...args], { env: process.env });
  return run('npm', args, { env: process.env, shell: process.platform === 'win32' });
}

function filesIn(folder) {
  if (!existsSync(folder)) return [];
  return readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile() && entry.name !== 'keys.d.ts' && !entry.name.includes('.test.'))
    .map((entry) => join(entry.parentPath ?? entry.path, entry.name))
    .sort();
}

function hashOf(files, settings = '') {
  const hash = createHash('sha256').update(settings);
  for (const file of files) hash.update(file.slice(root.length)).update(readFileSync(file));
  return hash.digest('hex');
}

const readStamp = (path) => (existsSync(path) && statSync(path).isFile() ? readFileSync(path, 'utf8') : '');
