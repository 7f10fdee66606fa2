import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { app } from '../electron.double.ts';
import { clearInstallSplash, showInstallSplash } from './install-splash.ts';

vi.mock('electron', () => import('../electron.double.ts'));

const marker = join(app.getPath(), 'update-in-progress');
const { platform, resourcesPath } = process;
const pretend = (facts: object) => Object.assign(process, facts);

beforeAll(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  Object.defineProperty(process, 'platform', { value: platform, writable: true });
  pretend({ resourcesPath: app.getPath() });
});
afterAll(() => pretend({ platform, resourcesPath }));

test('only an installed Windows copy shows the splash, and goes on where it is missing', async () => {
  await showInstallSplash();
  pretend({ platform: 'win32' });
  await showInstallSplash();
  app.isPackaged = true;
  await showInstallSplash();
  expect(existsSync(marker)).toBe(false);

  const folder = join(app.getPath(), 'app.asar.unpacked', 'updater');
  mkdirSync(folder, { recursive: true });
  const shown = join(folder, 'shown');
  const splash = `#!/bin/sh\nprintf '%s' "$VELMORA_UPDATE_MARKER" > '${shown}'`;
  writeFileSync(join(folder, 'VelmoraUpdateSplash.exe'), splash, { mode: 0o755 });
  await showInstallSplash();
  expect(readFileSync(marker, 'utf8')).toBe(String(process.pid));
  await expect.poll(() => readFileSync(shown, 'utf8')).toBe(marker);
});

test('the next start ends the splash, once', async () => {
  await clearInstallSplash();
  expect(existsSync(marker)).toBe(false);
  writeFileSync(marker, '');
  await clearInstallSplash();
  expect(existsSync(marker)).toBe(true);
});
