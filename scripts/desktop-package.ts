import { execFileSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { makeHelperPrograms } from './desktop-programs.ts';

/**
 * Makes the installers for the system that this runs on, in host/build/installers. Further arguments go to
 * the packager. Installed copies ask the service at VELMORA_API_URL ("https://…/v1"), and look for new
 * versions at VELMORA_UPDATES.
 */
const root = fileURLToPath(new URL('..', import.meta.url));
const run = (program: string, ...args: string[]) =>
  execFileSync(program, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' });

run('npx', 'vite', 'build');
await import('./desktop-build.ts');
await makeHelperPrograms();
run(
  'npx',
  '--yes',
  'electron-builder@26.18.1',
  '--config',
  'host/packaging/electron-builder.json',
  ...process.argv.slice(2)
);
