import { EventEmitter } from 'node:events';
import updates from 'electron-updater';
import { expect, test, vi } from 'vitest';
import type { VelmoraUpdaterBridge } from '#contract/bridge.ts';
import { openChannels } from '../channels/index.ts';
import { app, BrowserWindow, dialog, sender } from '../electron.double.ts';
import { showMainWindow } from '../main-window.ts';
import { watchForUpdates } from './updater.ts';

vi.mock('electron', () => import('../electron.double.ts'));
vi.mock('electron-updater', () => {
  const operations = { checkForUpdates: async () => {}, quitAndInstall: vi.fn() };
  return { default: { autoUpdater: Object.assign(new EventEmitter(), operations) } };
});
const installer = updates.autoUpdater as unknown as EventEmitter & { quitAndInstall: () => void };

test('a window tells of a new version, and the user installs it from there', async () => {
  app.isPackaged = true;
  openChannels();
  await import('../../bridge/velmora-updater.ts');
  const { velmoraUpdater } = globalThis as unknown as { velmoraUpdater: VelmoraUpdaterBridge };
  const heard: unknown[] = [];
  velmoraUpdater.onUpdateAvailable((fact) => heard.push(fact));
  velmoraUpdater.onDownloadProgress((fact) => heard.push(fact));
  velmoraUpdater.onUpdateDownloaded((fact) => heard.push(fact));
  await watchForUpdates();
  expect(BrowserWindow.opened).toHaveLength(0);

  const progress = { percent: 40, transferred: 2, total: 5 };
  installer.emit('update-available', { version: '2.0.0' });
  installer.emit('download-progress', { ...progress, delta: 1 });
  installer.emit('update-downloaded', { version: '2.0.0' });
  await expect.poll(() => heard).toEqual([{ version: '2.0.0' }, progress, { version: '2.0.0' }]);
  expect(BrowserWindow.opened).toHaveLength(1);

  const updateWindow = sender.current();
  vi.spyOn(sender, 'current').mockReturnValueOnce({
    ...updateWindow,
    sender: new BrowserWindow().webContents
  });
  velmoraUpdater.restartApp();

  showMainWindow();
  const mainWindow = BrowserWindow.opened.at(-1)!;
  mainWindow.close.mockImplementationOnce(() =>
    mainWindow.webContents.emit('will-prevent-unload', { defaultPrevented: false })
  );
  dialog.showMessageBoxSync.mockReturnValueOnce(1);
  velmoraUpdater.restartApp();
  await expect.poll(() => dialog.showMessageBoxSync).toHaveBeenCalledOnce();
  expect(installer.quitAndInstall).not.toHaveBeenCalled();

  mainWindow.close.mockImplementation(() => mainWindow.emit('closed'));
  velmoraUpdater.restartApp();
  velmoraUpdater.restartApp();
  await expect.poll(() => installer.quitAndInstall).toHaveBeenCalledExactlyOnceWith(true, true);
});
