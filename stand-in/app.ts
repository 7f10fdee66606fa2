import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import { chromium, startChromium } from './chromium.ts';
import { watchWindows } from './chromium-window.ts';
import { userDataFolder } from './folders.ts';
import { watchRequests } from './requests.ts';
import { hearOtherInstances, isFirstInstance, tellFirstInstance } from './single-instance.ts';
import type { WebContents } from './web-contents.ts';

type Used =
  | 'getLocale'
  | 'getPath'
  | 'getVersion'
  | 'isReady'
  | 'quit'
  | 'requestSingleInstanceLock'
  | 'setAppUserModelId'
  | 'setAsDefaultProtocolClient'
  | 'whenReady';

type Preventable = { preventDefault: () => void };
type Events = {
  activate: [];
  'open-file': [event: Preventable, path: string];
  'open-url': [event: Preventable, address: string];
  quit: [];
  'second-instance': [event: object, given: string[], folder: string, passedOn: unknown];
  'web-contents-created': [event: object, contents: WebContents];
  'window-all-closed': [];
};

class App extends EventEmitter<Events> implements Pick<Electron.App, Used> {
  readonly isPackaged = false;
  #isReady = false;
  #starting?: Promise<void>;
  #lastMessage = Promise.resolve();

  whenReady(): Promise<void> {
    return (this.#starting ??= this.#start());
  }

  isReady(): boolean {
    return this.#isReady;
  }

  getPath(name: string): string {
    if (name !== 'userData') throw new Error(`Failed to get '${name}' path`);
    return userDataFolder;
  }

  getVersion(): string {
    return JSON.parse(readFileSync(new URL('../package.json', import.meta.url), 'utf8')).version;
  }

  getLocale(): string {
    return Intl.DateTimeFormat().resolvedOptions().locale;
  }

  /** Systems know installed applications alone. */
  setAsDefaultProtocolClient(_scheme: string): boolean {
    return false;
  }

  setAppUserModelId(_id: string): void {}

  requestSingleInstanceLock(passedOn: object = {}): boolean {
    if (isFirstInstance) {
      hearOtherInstances(async (message) => {
        await this.whenReady();
        const { given, folder, passedOn } = JSON.parse(message);
        this.emit('second-instance', {}, given, folder, passedOn);
      });
    } else {
      const message = { given: process.argv, folder: process.cwd(), passedOn };
      this.#lastMessage = tellFirstInstance(JSON.stringify(message));
    }
    return isFirstInstance;
  }

  async quit(): Promise<void> {
    await this.#lastMessage;
    if (this.#isReady) await chromium.send('Browser.close');
    else process.exit();
  }

  async #start() {
    startChromium((lastWords) => this.#end(lastWords));
    await Promise.all([watchWindows(), watchRequests()]);
    this.#isReady = true;
    for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => this.quit());
  }

  /** Chromium has gone: because the host quits, because the user ended it, or because it never came up. */
  #end(lastWords: string) {
    if (!this.#isReady) console.error(`The window could not be opened.\n${lastWords}`);
    this.emit('quit');
    process.exit(this.#isReady ? 0 : 1);
  }
}

export const app = new App();
