/**
 * Stands in for the module `electron` where Electron's program isn't installed: the part of it that
 * the host uses, with an installed Chromium as the window.
 */
export { app } from './app.ts';
export { BrowserWindow } from './browser-window.ts';
export { dialog } from './dialog.ts';
export { ipcMain } from './ipc-main.ts';
export { protocol } from './requests.ts';
export { session } from './session.ts';
export { screen } from './screen.ts';
export { Menu, shell } from './system.ts';

export type { BrowserWindowConstructorOptions } from './browser-window.ts';
export type { IpcMainEvent, IpcMainInvokeEvent } from './ipc-main.ts';
