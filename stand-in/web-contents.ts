import { EventEmitter } from 'node:events';
import type { BrowserWindowConstructorOptions } from './browser-window.ts';
import type { DevTools } from './devtools.ts';
import { ipcMain } from './ipc-main.ts';
import { messageText } from './message-text.ts';
import { toHostAddress, toWindowAddress } from './page-address.ts';
import { preparePage } from './preload.ts';
import { noteDisplay } from './screen.ts';

type PrintCallback = (success: boolean, failureReason: string) => void;
type WindowOpenHandler = (wanted: { url: string }) => {
  action: 'allow' | 'deny';
  outlivesOpener?: boolean;
  overrideBrowserWindowOptions?: BrowserWindowConstructorOptions;
};
type Message = {
  channel?: string;
  values?: unknown[];
  /** Set where the page waits for the handler's answer. */
  call?: number;
  from: string;
  display?: { width: number; height: number; scaleFactor: number };
};

const { read, write } = messageText({
  encode: ({ buffer, byteOffset, length }) => Buffer.from(buffer, byteOffset, length).toString('base64'),
  decode(text) {
    const { buffer, byteOffset, length } = Buffer.from(text, 'base64');
    return new Uint8Array(buffer, byteOffset, length);
  }
});

// Chromium reads no message above 100 MiB, and shorter ones faster.
const longestPiece = 1024 * 1024;

type Events = {
  'will-navigate': [{ url: string; preventDefault: () => void }];
  'did-start-navigation': [{ url: string; isMainFrame: boolean; isSameDocument: boolean }];
  /** Never comes: Chromium asks the user itself before a page's changes are lost. */
  'will-prevent-unload': [{ preventDefault: () => void; defaultPrevented: boolean }];
  'render-process-gone': [event: object, details: { reason: string }];
};

export class WebContents
  extends EventEmitter<Events>
  implements Pick<Electron.WebContents, 'getURL' | 'isDestroyed' | 'print' | 'reload' | 'send'>
{
  readonly #preloadPath: string | undefined;
  readonly #print: () => Promise<void>;
  #page?: DevTools;
  /** Where the preload script runs in the present document. */
  #preloadWorld?: number;
  #address = '';
  #isHostsChoice = false;
  #isDestroyed = false;
  #onWantedWindow: WindowOpenHandler = () => ({ action: 'allow' });

  constructor(preloadPath: string | undefined, print: () => Promise<void>) {
    super();
    this.#preloadPath = preloadPath;
    this.#print = print;
  }

  async enter(page: DevTools): Promise<void> {
    this.#page = page;
    page.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
      this.#preloadWorld = executionContextId;
      void this.#hear(read(payload), executionContextId);
    });
    page.on('Inspector.targetCrashed', () => this.emit('render-process-gone', {}, { reason: 'crashed' }));
    await preparePage(page, this.#preloadPath);
  }

  async load(address: string): Promise<void> {
    const page = this.#page!;
    const isLoaded = new Promise<void>((resolve) => page.once('Page.loadEventFired', () => resolve()));
    this.#isHostsChoice = true;
    const { errorText } = await page.send('Page.navigate', { url: toWindowAddress(address) });
    if (errorText) throw new Error(`${errorText} loading '${address}'`);
    await isLoaded;
    // Before the first page lies the blank one that the window opened with.
    await page.send('Page.resetNavigationHistory');
  }

  reload(): void {
    this.#isHostsChoice = true;
    // Nobody is left to tell where the window closes meanwhile.
    this.#page?.send('Page.reload').catch(() => {});
  }

  getURL(): string {
    return this.#address;
  }

  mayNavigate(url: string): boolean {
    let isPrevented = false;
    if (!this.#isHostsChoice) {
      this.emit('will-navigate', { url, preventDefault: () => (isPrevented = true) });
    }
    this.#isHostsChoice = false;
    if (!isPrevented) this.#address = url;
    if (!isPrevented) this.emit('did-start-navigation', { url, isMainFrame: true, isSameDocument: false });
    return !isPrevented;
  }

  setWindowOpenHandler(handler: WindowOpenHandler): void {
    this.#onWantedWindow = handler;
  }

  answerWantedWindow(url: string) {
    return this.#onWantedWindow({ url });
  }

  send(channel: string, ...values: unknown[]): void {
    this.#tell({ channel, values });
  }

  print(_options: Electron.WebContentsPrintOptions, callback: PrintCallback): void {
    this.#print().then(
      () => callback(true, ''),
      (error) => callback(false, error.message)
    );
  }

  isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  destroy(): void {
    this.#isDestroyed = true;
  }

  async #hear({ channel, values = [], call, from, display }: Message, world: number) {
    if (display) noteDisplay(display);
    if (!channel) return;
    const event = { sender: this, senderFrame: { url: toHostAddress(from), parent: null } };
    if (call === undefined) {
      ipcMain.emit(channel, event, ...values);
      return;
    }
    try {
      this.#tell({ call, value: await ipcMain.call(channel, event, values) }, world);
    } catch (error) {
      this.#tell({ call, failure: `Error invoking remote method '${channel}': ${error}` }, world);
    }
  }

  /** An answer is for the document that has asked: the next one counts its calls anew. */
  #tell(message: object, executionContextId = this.#preloadWorld) {
    if (!executionContextId) return;
    const text = write(message);
    // All pieces leave at once, or those of another message would come between them.
    for (let start = 0; start < text.length; start += longestPiece) {
      const piece = text.slice(start, start + longestPiece);
      const isLast = start + longestPiece >= text.length;
      this.#page!.send('Runtime.callFunctionOn', {
        functionDeclaration: '(piece, isLast) => hearHost(piece, isLast)',
        executionContextId,
        arguments: [{ value: piece }, { value: isLast }]
        // The document may have gone, and nobody in the next one waits for this.
      }).catch(() => {});
    }
  }
}
