import { EventEmitter } from 'node:events';
import { pathToFileURL } from 'node:url';
import { app } from './app.ts';
import { ChromiumWindow } from './chromium-window.ts';
import { printPdf } from './printing.ts';
import { WebContents } from './web-contents.ts';

type Used =
  | 'close'
  | 'destroy'
  | 'focus'
  | 'isDestroyed'
  | 'isMaximized'
  | 'isMinimized'
  | 'loadFile'
  | 'loadURL'
  | 'maximize'
  | 'minimize'
  | 'restore'
  | 'show'
  | 'unmaximize';

export type BrowserWindowConstructorOptions = Omit<Electron.BrowserWindowConstructorOptions, 'parent'> & {
  parent?: object;
};
type Events = { closed: []; 'ready-to-show': [] };

const openWindows = new Set<BrowserWindow>();

export class BrowserWindow extends EventEmitter<Events> implements Pick<Electron.BrowserWindow, Used> {
  readonly webContents: WebContents;
  readonly #size: { width?: number; height?: number };
  #isShown: boolean;
  #isDestroyed = false;
  #address = '';
  /** There is none while nobody should see it. */
  #frame?: ChromiumWindow;
  #loaded?: Promise<void>;

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super();
    const { width = 800, height = 600, show = true, webPreferences } = options;
    this.#size = { width, height };
    this.#isShown = show;
    this.webContents = new WebContents(webPreferences?.preload, () => this.#print());
    openWindows.add(this);
    app.emit('web-contents-created', {}, this.webContents);
  }

  async loadURL(address: string): Promise<void> {
    this.#address = address;
    this.#loaded = undefined;
    // The caller's next lines may still listen.
    await Promise.resolve();
    // Chromium shows a page while it loads, so the moment to show the window is now.
    this.emit('ready-to-show');
    if (this.#isShown) await this.#appear();
  }

  async loadFile(path: string): Promise<void> {
    await this.loadURL(pathToFileURL(path).href);
  }

  show(): void {
    this.#isShown = true;
    // Who loads the page hears of its failure.
    if (this.#address) this.#appear().catch(() => {});
  }

  focus(): void {
    void this.#frame?.focus();
  }

  isMinimized = () => this.#frame?.state === 'minimized';
  isMaximized = () => this.#frame?.state === 'maximized';
  isDestroyed = () => this.#isDestroyed;
  minimize = () => void this.#frame?.place({ windowState: 'minimized' });
  maximize = () => void this.#frame?.place({ windowState: 'maximized' });
  restore = () => void this.#frame?.place({ windowState: 'normal' });
  unmaximize = () => this.restore();

  close(): void {
    // Like a user's closing: the page may object, and the window's end comes back as an event.
    if (this.#frame) void this.#frame.askToClose();
    else this.destroy();
  }

  destroy(): void {
    void this.#frame?.close();
    this.#end();
  }

  #end() {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.webContents.destroy();
    openWindows.delete(this);
    this.emit('closed');
    if (!openWindows.size) app.emit('window-all-closed');
  }

  #appear(): Promise<void> {
    return (this.#loaded ??= this.#load());
  }

  async #load() {
    if (!this.#frame) {
      this.#frame = await ChromiumWindow.open(this.#size, {
        mayNavigate: (address) => this.webContents.mayNavigate(address),
        onWantedWindow: (address) => this.#answerWantedWindow(address),
        onClosed: () => this.#end()
      });
      if (this.#isDestroyed) return this.#frame.close();
      await this.webContents.enter(this.#frame.page);
    }
    await this.webContents.load(this.#address);
  }

  #answerWantedWindow(address: string) {
    const answer = this.webContents.answerWantedWindow(address);
    if (answer.action !== 'allow') return;
    const beside = new BrowserWindow(answer.overrideBrowserWindowOptions);
    if (!answer.outlivesOpener) this.once('closed', () => beside.close());
    beside.loadURL(address).catch((error) => console.error(error));
  }

  #print() {
    return printPdf(this.#address, async () => {
      await this.#appear();
      return this.#frame!.page;
    });
  }
}
