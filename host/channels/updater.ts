import { app } from '../electron.ts';
import { showMainWindow } from '../main-window.ts';
import { serveNotice } from '../serve.ts';
import { closeUpdateWindow, isFromUpdateWindow } from '../updates/update-window.ts';
import { restartWithUpdate } from '../updates/updater.ts';

export const startApp = serveNotice('start_app', isFromUpdateWindow, () => {
  showMainWindow();
  closeUpdateWindow();
});

export const restartApp = serveNotice('restart_app', isFromUpdateWindow, restartWithUpdate);

export const quitApp = serveNotice('quit_app', isFromUpdateWindow, () => app.quit());
