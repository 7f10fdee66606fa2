import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { copyFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { app } from '../electron.ts';

const markerPath = () => join(app.getPath('userData'), 'update-in-progress');
const usesSplash = () => process.platform === 'win32' && app.isPackaged;

/** Covers the seconds between quitting and the new version's window. An update goes on without it. */
export async function showInstallSplash(): Promise<void> {
  if (!usesSplash()) return;
  try {
    const packaged = join(process.resourcesPath, 'app.asar.unpacked', 'updater', 'VelmoraUpdateSplash.exe');
    if (!existsSync(packaged)) {
      throw new Error('Native update splash is missing from the application package.');
    }
    // The installer ends every program that runs in the application's folder.
    const splash = join(app.getPath('userData'), 'VelmoraUpdateSplash.exe');
    await copyFile(packaged, splash);
    await writeFile(markerPath(), String(process.pid));
    const env = {
      ...process.env,
      VELMORA_UPDATE_MARKER: markerPath(),
      VELMORA_UPDATE_LOCALE: app.getLocale()
    };
    spawn(splash, [], { detached: true, stdio: 'ignore', windowsHide: false, env })
      .on('error', () => {})
      .unref();
  } catch (error) {
    console.warn(`[updater] ${(error as Error).message}`);
  }
}

let isCleared = false;

/** The new version runs: the splash watches the marker and goes with it. */
export async function clearInstallSplash(): Promise<void> {
  if (isCleared || !usesSplash()) return;
  isCleared = true;
  await rm(markerPath(), { force: true }).catch((error) =>
    console.warn(`[updater] Failed to clear install splash marker: ${error.message}`)
  );
  // Versions before the native splash showed a script window, which nothing else closes.
  const legacySplash = ['/f', '/fi', 'IMAGENAME eq mshta.exe', '/fi', 'WINDOWTITLE eq Velmora Updater*'];
  spawn('taskkill', legacySplash, { stdio: 'ignore', windowsHide: true }).on('error', (error) =>
    console.warn(`[updater] Failed to close legacy install splash: ${error.message}`)
  );
}
