import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { CDPSession } from 'playwright-core';

/** A conversation with Chromium itself or with one of its pages, in the words of the DevTools protocol. */
export type DevTools = Pick<CDPSession, 'send' | 'on' | 'once' | 'off'>;

type Message = {
  id?: number;
  sessionId?: string;
  result?: unknown;
  error?: { message: string };
  method?: string;
  params?: unknown;
};

/** Chromium talks over two pipes: JSON texts, each ended by a zero. No port is open to others. */
export class DevToolsPipe {
  readonly #toChromium: Writable;
  readonly #conversations = new Map<string | undefined, EventEmitter>();
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>();
  #lastId = 0;
  #unfinished: string[] = [];

  constructor(toChromium: Writable, fromChromium: Readable) {
    this.#toChromium = toChromium;
    // Chromium may end before it has read everything; its process tells.
    toChromium.on('error', () => {});
    fromChromium.setEncoding('utf8').on('data', (text: string) => this.#receive(text));
  }

  /** Without an id: with Chromium itself. */
  converse(sessionId?: string): DevTools {
    const events = new EventEmitter();
    this.#conversations.set(sessionId, events);
    const send = (method: string, params: object = {}) => {
      const id = ++this.#lastId;
      const answer = Promise.withResolvers<unknown>();
      this.#waiting.set(id, answer);
      this.#toChromium.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
      return answer.promise;
    };
    return Object.assign(events, { send }) as unknown as DevTools;
  }

  #receive(text: string) {
    // A message may be a whole document; its pieces are joined once, at the end.
    const [first = '', ...others] = text.split('\0');
    this.#unfinished.push(first);
    for (const next of others) {
      this.#handle(JSON.parse(this.#unfinished.join('')));
      this.#unfinished = [next];
    }
  }

  #handle({ id, sessionId, result, error, method, params }: Message) {
    if (id === undefined) {
      this.#conversations.get(sessionId)?.emit(method!, params);
      return;
    }
    const answer = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) answer?.reject(new Error(`Chromium refused: ${error.message}`));
    else answer?.resolve(result);
  }
}
