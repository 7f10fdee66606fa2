import { expect, test, vi } from 'vitest';
import { BrowserWindow, dialog } from './electron.double.ts';
import { showMainWindow } from './main-window.ts';

vi.mock('electron', () => import('./electron.double.ts'));

test('a page whose process died is loaded again, the second time at its start, and the user is told', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  showMainWindow();
  const [window] = BrowserWindow.opened;
  const { webContents } = window!;
  const loadStart = vi.spyOn(window!, 'loadURL');
  const die = (reason: string) => webContents.emit('render-process-gone', {}, { reason });

  die('clean-exit');
  expect(dialog.showMessageBoxSync).not.toHaveBeenCalled();
  die('oom');
  expect(dialog.showMessageBoxSync).toHaveBeenCalledOnce();
  expect(webContents.reload).toHaveBeenCalledOnce();
  expect(loadStart).not.toHaveBeenCalled();
  die('crashed');
  expect(webContents.reload).toHaveBeenCalledOnce();
  expect(loadStart).toHaveBeenCalledWith('app://velmora/');
});
