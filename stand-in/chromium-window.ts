import { randomUUID } from 'node:crypto';
import { chromium, converseWithPage, startAppWindow } from './chromium.ts';
import type { DevTools } from './devtools.ts';
import { toHostAddress } from './page-address.ts';

type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';
type Bounds = { width?: number; height?: number; windowState?: WindowState };

/** What Chromium leaves to whoever opened the window. */
type Owner = {
  mayNavigate: (address: string) => boolean;
  onWantedWindow: (address: string) => void;
  onClosed: () => void;
};

const openWindows = new Map<string, ChromiumWindow>();
const expectedWindows = new Map<string, (targetId: string) => void>();
const refusedWindows = new Set<string>();

/** A window of Chromium without tabs and address bar, with its page. */
export class ChromiumWindow {
  readonly page: DevTools;
  readonly owner: Owner;
  state: WindowState = 'normal';
  readonly #id: string;
  #wantedAddress = '';

  static async open(size: Bounds, owner: Owner): Promise<ChromiumWindow> {
    const blankPage = `data:text/html,${randomUUID()}`;
    const id = await new Promise<string>((resolve) => {
      expectedWindows.set(blankPage, resolve);
      startAppWindow(blankPage);
    });
    const window = new ChromiumWindow(id, await converseWithPage(id), owner);
    openWindows.set(id, window);
    await Promise.all([window.page.send('Page.enable'), window.place(size)]);
    return window;
  }

  private constructor(id: string, page: DevTools, owner: Owner) {
    this.#id = id;
    this.page = page;
    this.owner = owner;
    page.on('Page.windowOpen', ({ url }) => (this.#wantedAddress = url));
    // The user may have maximised the window by its title bar.
    page.on('Page.frameResized', () => this.#noteState());
  }

  async place(bounds: Bounds): Promise<void> {
    if (bounds.windowState) this.state = bounds.windowState;
    await whileOpen(
      this.#frame().then(({ windowId }) => chromium.send('Browser.setWindowBounds', { windowId, bounds }))
    );
  }

  async focus(): Promise<void> {
    await whileOpen(this.page.send('Page.bringToFront'));
  }

  /** The page may object. */
  async askToClose(): Promise<void> {
    await whileOpen(this.page.send('Page.close'));
  }

  async close(): Promise<void> {
    await whileOpen(chromium.send('Target.closeTarget', { targetId: this.#id }));
  }

  /** A script names its address beforehand; a link that was followed with a key held has it in the new window. */
  wantsWindow(address: string) {
    const wanted = address || this.#wantedAddress;
    this.#wantedAddress = '';
    if (wanted) this.owner.onWantedWindow(toHostAddress(wanted));
  }

  async #noteState() {
    const frame = await whileOpen(this.#frame());
    this.state = frame?.bounds.windowState ?? 'normal';
  }

  #frame() {
    return chromium.send('Browser.getWindowForTarget', { targetId: this.#id });
  }
}

/** The user may close a window in the middle of a command, which then matters no more. */
function whileOpen<Answer>(command: Promise<Answer>): Promise<Answer | void> {
  return command.catch(() => {});
}

/** Whether a document may load; the main frame of a window has the window's id. */
export function mayLoad(frameId: string, address: string): boolean {
  return !refusedWindows.has(frameId) && (openWindows.get(frameId)?.owner.mayNavigate(address) ?? true);
}

/** All windows share their cookies, so any page can tell them. */
export function anyPage(): DevTools | undefined {
  return openWindows.values().next().value?.page;
}

export async function watchWindows(): Promise<void> {
  chromium.on('Target.targetCreated', ({ targetInfo: { type, targetId, url, openerId } }) => {
    const meet = expectedWindows.get(url);
    expectedWindows.delete(url);
    if (meet) meet(targetId);
    else if (type === 'page' && (openerId || url.startsWith('http'))) refuse(targetId, url, openerId);
  });
  chromium.on('Target.targetDestroyed', ({ targetId }) => {
    refusedWindows.delete(targetId);
    const window = openWindows.get(targetId);
    openWindows.delete(targetId);
    window?.owner.onClosed();
  });
  await chromium.send('Target.setDiscoverTargets', { discover: true });
}

/** Chromium opens windows for a page without asking, with tabs and address bar. They are closed at once. */
function refuse(targetId: string, url: string, openerId = openWindows.keys().next().value) {
  refusedWindows.add(targetId);
  void whileOpen(chromium.send('Target.closeTarget', { targetId }));
  if (openerId) openWindows.get(openerId)?.wantsWindow(url);
}
