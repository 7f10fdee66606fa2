import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const names = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'chrome',
  'microsoft-edge'
];
const usualPlaces = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
  'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe'
];

/** The browser for the desktop window: the setting, else what is installed. */
export const findChromium = () => find(names);

/** The browser for tests: the lean program without windows where it is installed, which takes half the work. */
export const findHeadlessChromium = () => find(['chromium-headless-shell', ...names]);

function find(names) {
  const folders = (process.env.PATH ?? '').split(delimiter);
  const onPath = names.flatMap((name) => folders.map((folder) => join(folder, name)));
  const found = [process.env.VELMORA_CHROMIUM, ...onPath, ...usualPlaces].find(
    (path) => path && existsSync(path)
  );
  if (!found) throw new Error('No Chromium was found: install one or name it in VELMORA_CHROMIUM');
  return found;
}

/** Installs the Debian packages of missing commands, or files, where that is possible without asking; elsewhere what is there must do. */
export function installPackages(commands) {
  const missing = Object.entries(commands).filter(([name]) => !existsSync(name) && !isOnPath(name));
  if (missing.length === 0 || process.getuid?.() !== 0 || !isOnPath('apt-get')) return;
  const packages = missing.flatMap(([, names]) => names.split(' '));
  console.log(`Installing ${packages.join(', ')}…`);
  try {
    execFileSync('apt-get', ['update', '-qq'], { stdio: 'ignore' });
    execFileSync('apt-get', ['install', '-y', '-qq', ...packages], {
      stdio: ['ignore', 'ignore', 'inherit']
    });
  } catch {
    console.log('They could not be installed.');
  }
}

function isOnPath(command) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, command)));
}
