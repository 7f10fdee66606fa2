import type { VelmoraUpdaterBridge } from '#contract/bridge.ts';
import { expose } from './expose.ts';
import { subscribe, tell } from './messages.ts';

const velmoraUpdater: VelmoraUpdaterBridge = {
  startApp: () => tell('start_app', undefined),
  restartApp: () => tell('restart_app', undefined),
  quitApp: () => tell('quit_app', undefined),
  onUpdateAvailable: (callback) => subscribe('update_available', callback),
  onUpdateNotAvailable: (callback) => subscribe('update_not_available', callback),
  onUpdateDownloaded: (callback) => subscribe('update_downloaded', callback),
  onDownloadProgress: (callback) => subscribe('download_progress', callback),
  onError: (callback) => subscribe('error', callback)
};

expose('velmoraUpdater', velmoraUpdater);
