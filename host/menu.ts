import { app, Menu } from './electron.ts';
import { inSystemLanguage } from './language.ts';

/**
 * Electron's own menu reloads the application on Ctrl+R and F5, which the drive uses.
 * What remains is what people miss without a menu: zoom, and on macOS editing and the window commands.
 */
export function setMenu(): void {
  const isMac = process.platform === 'darwin';
  Menu.setApplicationMenu(
    Menu.buildFromTemplate([
      ...(isMac ? [{ role: 'appMenu' as const }, { role: 'editMenu' as const }] : []),
      {
        label: inSystemLanguage({ sr: 'Prikaz', de: 'Ansicht', sl: 'Pogled' }, 'View'),
        submenu: [
          { role: 'resetZoom' },
          { role: 'zoomIn' },
          { role: 'zoomOut' },
          { role: 'togglefullscreen' },
          ...(app.isPackaged ? [] : [{ role: 'toggleDevTools' as const }])
        ]
      },
      ...(isMac ? [{ role: 'windowMenu' as const }] : [])
    ])
  );
}
