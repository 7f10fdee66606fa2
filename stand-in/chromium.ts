import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { findChromium } from '#scripts/chromium.mjs';
import { DevToolsPipe, type DevTools } from './devtools.ts';
import { userDataFolder } from './folders.ts';

const profileFolder = join(userDataFolder, 'chromium');

const isRoot = process.getuid?.() === 0;
const everyStart = [
  `--user-data-dir=${profileFolder}`,
  // Chromium can't sandbox what root runs, and would say so across each window.
  ...(isRoot ? ['--no-sandbox', '--test-type'] : [])
];

const firstStart = [
  '--remote-debugging-pipe',
  // Electron has this switch too: it lets a test or a developer's tool take part.
  ...process.argv.filter((argument) => argument.startsWith('--remote-debugging-port=')),
  '--no-startup-window',
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-popup-blocking',
  // A browser asks before a page may call this machine's own services, and keeps pages that the user
  // left; an application's window does neither.
  '--disable-features=LocalNetworkAccessChecks,BackForwardCache,Translate'
];

/** The running Chromium; there is one as soon as the application is ready. */
export let chromium: DevTools;
let program: string;
let pipe: DevToolsPipe;

/** Starts Chromium without a window; `onEnd` hears when it is gone, with what it said last. */
export function startChromium(onEnd: (lastWords: string) => void): void {
  prepareProfile();
  try {
    program = findChromium();
  } catch (error) {
    onEnd((error as Error).message);
    return;
  }
  const running = spawn(program, [...everyStart, ...firstStart], {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe']
  });
  let lastWords = '';
  running.stderr!.setEncoding('utf8').on('data', (text) => (lastWords = (lastWords + text).slice(-2000)));
  running.once('error', (error) => onEnd(error.message));
  running.once('close', () => onEnd(lastWords));

  const [, , , toChromium, fromChromium] = running.stdio;
  pipe = new DevToolsPipe(toChromium as Writable, fromChromium as Readable);
  chromium = pipe.converse();
}

export async function converseWithPage(targetId: string): Promise<DevTools> {
  const { sessionId } = await chromium.send('Target.attachToTarget', { targetId, flatten: true });
  return pipe.converse(sessionId);
}

/** A window without tabs and address bar only opens by a start of its own, which the running Chromium takes over. */
export function startAppWindow(address: string): void {
  spawn(program, [...everyStart, `--app=${address}`], { stdio: 'ignore' }).on('error', () => {});
}

/** An application's window doesn't ask its user what a browser asks about the pages of strangers. */
const preferences = {
  profile: {
    // The service is another site than the page, and its cookies must count.
    cookie_controls_mode: 0,
    default_content_setting_values: { clipboard: 1, notifications: 1 },
    password_manager_enabled: false
  },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false }
};

function prepareProfile() {
  const path = join(profileFolder, 'Default', 'Preferences');
  if (existsSync(path)) return;
  mkdirSync(join(profileFolder, 'Default'), { recursive: true });
  writeFileSync(path, JSON.stringify(preferences));
}
