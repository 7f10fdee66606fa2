import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { app } from './electron.ts';

/** Where package.json lies: the source tree, or the packaged application's archive. */
export const applicationFolder = (function above(folder: string): string {
  return existsSync(join(folder, 'package.json')) || dirname(folder) === folder
    ? folder
    : above(dirname(folder));
})(import.meta.dirname);

/** The bundled preload scripts and windows' own pages. */
export const builtFolder = join(applicationFolder, 'host', 'build');

/**
 * Belongs to this user and this application alone: what lies in it was put there by the host or its
 * programs, so the page may read all of it back.
 */
export const temporaryFolder = join(app.getPath('userData'), 'temporary');

/** Files of a run that crashed are left over; only one instance runs at a time, so they are nobody's. */
export function emptyTemporaryFolder(): void {
  rmSync(temporaryFolder, { recursive: true, force: true });
  mkdirSync(temporaryFolder, { recursive: true, mode: 0o700 });
}
