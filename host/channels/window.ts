import { mainWindow } from '../main-window.ts';
import { serveCall } from '../serve.ts';

export const minimiseWindow = serveCall('window:minimise', async () => mainWindow()?.minimize());

export const maximiseWindow = serveCall('window:maximise', async () => {
  const window = mainWindow();
  if (!window) return { isMaximised: false };
  const isMaximised = !window.isMaximized();
  if (isMaximised) window.maximize();
  else window.unmaximize();
  return { isMaximised };
});

export const closeWindow = serveCall('window:close', async () => mainWindow()?.close());
