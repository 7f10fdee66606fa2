import type { AppUpdater } from 'electron-updater';
import { app } from '../electron.ts';
import { closeMainWindow } from '../main-window.ts';
import { clearInstallSplash, showInstallSplash } from './install-splash.ts';
import { openUpdateWindow, tellUpdateWindow } from './update-window.ts';

const betweenChecksMs = 4 * 60 * 60 * 1000;

let installer: AppUpdater | undefined;
let isRestarting = false;

/** Looks for new versions while the user works; a found one is downloaded and offered in its own window. */
export async function watchForUpdates(): Promise<void> {
  // A copy that no installer put there can't be replaced by one.
  if (!app.isPackaged) return;
  await clearInstallSplash();

  const { default: updates } = await import('electron-updater');
  installer = updates.autoUpdater;
  installer.on('update-available', ({ version }) => {
    openUpdateWindow();
    tellUpdateWindow('update_available', { version });
  });
  installer.on('update-not-available', ({ version }) =>
    tellUpdateWindow('update_not_available', { version })
  );
  installer.on('download-progress', ({ percent, transferred, total }) =>
    tellUpdateWindow('download_progress', { percent, transferred, total })
  );
  installer.on('update-downloaded', ({ version }) => {
    openUpdateWindow();
    tellUpdateWindow('update_downloaded', { version });
  });
  installer.on('error', ({ message }) => {
    isRestarting = false;
    tellUpdateWindow('error', { message });
  });

  const check = () =>
    installer?.checkForUpdates().catch((error) => console.warn(`[updater] ${error.message}`));
  check();
  setInterval(check, betweenChecksMs);
}

export async function restartWithUpdate(): Promise<void> {
  // A second call would have the update installed twice.
  if (isRestarting) return;
  isRestarting = true;
  // The installer ends whatever still runs, and unsaved work with it.
  if (!(await closeMainWindow())) {
    isRestarting = false;
    return;
  }
  await showInstallSplash();
  installer?.quitAndInstall(true, true);
}
