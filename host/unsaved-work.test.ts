import { expect, test, vi } from 'vitest';
import { BrowserWindow, dialog } from './electron.double.ts';
import { showMainWindow } from './main-window.ts';

vi.mock('electron', () => import('./electron.double.ts'));

test.each([
  ['Odbaci izmene', 1],
  ['Odustani', 0]
])('closing over unsaved work asks; "%s" lets the page go %i times', (answer, times) => {
  showMainWindow();
  dialog.showMessageBoxSync.mockImplementation((_window, { buttons }) => buttons.indexOf(answer));
  const preventDefault = vi.fn();
  BrowserWindow.opened[0]!.webContents.emit('will-prevent-unload', { preventDefault });
  expect(preventDefault).toHaveBeenCalledTimes(times);
});
