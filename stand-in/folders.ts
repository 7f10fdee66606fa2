import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

const { env, platform } = process;

/** Where the system keeps the data of applications, as Electron finds it. */
const applicationData =
  platform === 'win32'
    ? env.APPDATA!
    : platform === 'darwin'
      ? join(homedir(), 'Library', 'Application Support')
      : env.XDG_CONFIG_HOME || join(homedir(), '.config');

export const userDataFolder = join(applicationData, 'velmora');
mkdirSync(userDataFolder, { recursive: true, mode: 0o700 });
