import { EventEmitter } from 'node:events';
import type { WebContents } from './web-contents.ts';

/** Only main frames have a preload script here, so nobody else can send. */
export type IpcMainEvent = { sender: WebContents; senderFrame: { url: string; parent: null } | null };
export type IpcMainInvokeEvent = IpcMainEvent;
type Handler = (event: IpcMainInvokeEvent, ...values: unknown[]) => unknown;

class IpcMain extends EventEmitter {
  readonly #handlers = new Map<string, Handler>();

  handle(channel: string, handler: Handler): void {
    this.#handlers.set(channel, handler);
  }

  /** Answers an `invoke` of the page. */
  async call(channel: string, event: IpcMainInvokeEvent, values: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return handler(event, ...values);
  }
}

export const ipcMain = new IpcMain();
