import type { messageText } from '../message-text.ts';
import type { joinWorlds } from './join-worlds.ts';

type Listener = (event: object, ...values: unknown[]) => void;
type Surroundings = {
  joinWorlds: typeof joinWorlds;
  messageText: typeof messageText;
  platform: string;
  preload: (require: (module: 'electron') => object, process: object) => void;
};

/**
 * Runs a preload script before the page's own scripts, in a world of its own, with what Electron
 * gives it. The page gets this function as text, so it uses nothing from outside itself.
 */
export function runPreload({ joinWorlds, messageText, platform, preload }: Surroundings) {
  if (window !== window.top) return;
  const host = globalThis as unknown as {
    /** Chromium's way out of this world. */
    tellHost: (text: string) => void;
    hearHost: (piece: string, isLast: boolean) => void;
  };
  const { read, write } = messageText({
    encode: (bytes) => bytes.toBase64(),
    decode: (text) => Uint8Array.fromBase64(text)
  });
  const listeners = new Map<string, Listener[]>();
  const calls = new Map<number, PromiseWithResolvers<unknown>>();
  let lastCall = 0;
  let heard = '';

  const tell = (message: object) => host.tellHost(write({ ...message, from: location.href }));
  const listening = (channel: string) => listeners.get(channel) ?? [];

  const ipcRenderer = {
    on(channel: string, listener: Listener) {
      listeners.set(channel, [...listening(channel), listener]);
    },
    removeListener(channel: string, listener: Listener) {
      const index = listening(channel).lastIndexOf(listener);
      if (index >= 0) listeners.set(channel, listening(channel).toSpliced(index, 1));
    },
    listenerCount: (channel: string) => listening(channel).length,
    send: (channel: string, ...values: unknown[]) => tell({ channel, values }),
    invoke(channel: string, ...values: unknown[]) {
      const call = Promise.withResolvers();
      calls.set(++lastCall, call);
      tell({ channel, values, call: lastCall });
      return call.promise;
    }
  };

  host.hearHost = (piece, isLast) => {
    heard += piece;
    if (!isLast) return;
    const { channel, values, call, value, failure } = read(heard);
    heard = '';
    if (channel) {
      for (const listener of listening(channel)) listener({}, ...values);
      return;
    }
    if (failure === undefined) calls.get(call)?.resolve(value);
    else calls.get(call)?.reject(new Error(failure));
    calls.delete(call);
  };

  // From now on the host can reach this document.
  const { width, height } = screen;
  tell({ display: { width, height, scaleFactor: devicePixelRatio } });
  const contextBridge = joinWorlds('to-preload', 'to-page');
  preload(() => ({ contextBridge, ipcRenderer }), { platform });
}
