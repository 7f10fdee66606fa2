import { EventEmitter } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, vi } from 'vitest';

/**
 * Stands in for the module `electron` in tests: page and host run in one process, and messages pass
 * between them as copies, as they do between processes.
 */
const userData = mkdtempSync(join(tmpdir(), 'velmora-test-'));
afterAll(() => rmSync(userData, { recursive: true, force: true }));

const toHost = new EventEmitter();
const handlers = new Map<string, (event: unknown, payload: unknown) => Promise<unknown>>();

export const app = Object.assign(new EventEmitter(), {
  getPath: () => userData,
  getVersion: () => '1.0.0',
  getLocale: () => 'sr',
  isPackaged: false
});

class Page extends EventEmitter {
  isDestroyed = () => false;
  setWindowOpenHandler = vi.fn();
  print = vi.fn();
  reload = vi.fn();
  send(channel: string, ...values: unknown[]) {
    ipcRenderer.emit(channel, {}, ...structuredClone(values));
  }
}

export class BrowserWindow extends EventEmitter {
  static opened: BrowserWindow[] = [];
  webContents = new Page();
  isDestroyed = () => false;
  isMinimized = () => false;
  show = vi.fn();
  focus = vi.fn();
  close = vi.fn();
  destroy = vi.fn();
  loadURL = async () => {};
  loadFile = vi.fn(async (_path: string) => {});

  constructor() {
    super();
    BrowserWindow.opened.push(this);
  }
}

/** The main window's page, as a sender; a test may put another one here. */
export const sender = {
  current: () => ({
    sender: BrowserWindow.opened[0]!.webContents,
    senderFrame: { url: 'app://velmora/', parent: null as object | null }
  })
};

export const ipcMain = {
  on: toHost.on.bind(toHost),
  handle: (channel: string, handler: (event: unknown, payload: unknown) => Promise<unknown>) =>
    handlers.set(channel, handler)
};

export const ipcRenderer = Object.assign(new EventEmitter(), {
  send: (channel: string, ...values: unknown[]) =>
    void toHost.emit(channel, sender.current(), ...structuredClone(values)),
  invoke: async (channel: string, payload: unknown) =>
    structuredClone(await handlers.get(channel)!(sender.current(), structuredClone(payload)))
});

export const contextBridge = {
  exposeInMainWorld: (name: string, members: object) => vi.stubGlobal(name, members)
};

export const dialog = {
  showSaveDialog: vi.fn(),
  showOpenDialog: vi.fn(),
  showMessageBoxSync: vi.fn((_window: unknown, _options: { buttons: string[] }) => 0)
};
export const session = { defaultSession: { cookies: { get: vi.fn(async () => []) } } };
export const shell = { openExternal: vi.fn(async () => {}) };
export const screen = {};
export const protocol = {};
export const Menu = {};
