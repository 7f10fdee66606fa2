import { spawn } from 'node:child_process';

export const shell = {
  /** Gives an address to the program that the system has for it. */
  openExternal(address) {
    const openers: Partial<Record<NodeJS.Platform, string[]>> = {
      darwin: ['open', address],
      win32: ['rundll32', 'url.dll,FileProtocolHandler', address]
    };
    const [program = '', ...args] = openers[process.platform] ?? ['xdg-open', address];
    return new Promise((resolve, reject) => {
      spawn(program, args, { stdio: 'ignore', detached: true })
        .once('error', reject)
        .once('spawn', () => resolve())
        .unref();
    });
  }
} satisfies Pick<Electron.Shell, 'openExternal'>;

/** Chromium's window zooms, fills the screen and opens its tools by itself. */
export const Menu = {
  buildFromTemplate: (template: Electron.MenuItemConstructorOptions[]) => template,
  setApplicationMenu(_menu: object) {}
};
