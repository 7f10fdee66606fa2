import { getCACertificates } from 'node:tls';
import { SHARE_ENV, Worker } from 'node:worker_threads';
import { Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import type { openImap } from './imap.ts';
import { MailServerFailed, SignInRefused, type Mailbox, type OpenFolder } from './mailbox.ts';

// A mail server is a stranger, and can talk without an end. It is listened to in threads of their own: whoever waits for
// an answer of the service never waits for that, and what it fills is a thread's memory.

export type Order = { id: number; thing: number; name: string; input: unknown[] };
export type Reply = { id: number; value?: unknown; fault?: Fault };
/** An error loses its class on the way. */
export type Fault =
  | { refusal: Pick<Refusal, 'status' | 'code' | 'message' | 'details'> }
  | { message: string; stack?: string; code?: string; tlsFailed?: boolean; isSignIn: boolean };

function errorOf(fault: Fault) {
  if ('refusal' in fault) {
    const { status, code, message, details } = fault.refusal;
    return new Refusal(status, code, message, { details });
  }
  const { message, isSignIn, ...more } = fault;
  return Object.assign(isSignIn ? new SignInRefused(message) : new MailServerFailed(message), more);
}

const patience = 60_000;
const broken = () => new MailServerFailed('The line to the mail server has broken');

class Thread {
  readonly #worker = new Worker(new URL('./imap-thread.ts', import.meta.url), {
    env: SHARE_ENV,
    execArgv: [],
    workerData: getCACertificates('default'),
    resourceLimits: { maxOldGenerationSizeMb: 512 }
  });
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>();
  readonly #watch = setInterval(() => void this.#look(), patience).unref();
  #last = 0;
  /** So many mailboxes are open there. */
  lines = 0;

  constructor() {
    this.#worker.unref();
    this.#worker.on('message', ({ id, value, fault }: Reply) => {
      const asked = this.#waiting.get(id);
      this.#waiting.delete(id);
      if (fault) asked?.reject(errorOf(fault));
      else asked?.resolve(value);
    });
    // As when its memory is full.
    this.#worker.on('error', (error) => console.error('[email]', error));
    this.#worker.on('exit', () => {
      clearInterval(this.#watch);
      threads.delete(this);
      for (const { reject } of this.#waiting.values()) reject(broken());
      this.#waiting.clear();
    });
  }

  ask<Answer>(thing: number, name: string, ...input: unknown[]): Promise<Answer> {
    if (!threads.has(this)) return Promise.reject(broken());
    const id = (this.#last += 1);
    const asked = Promise.withResolvers<unknown>();
    this.#waiting.set(id, asked);
    this.#worker.postMessage({ id, thing, name, input } satisfies Order);
    return asked.promise as Promise<Answer>;
  }

  /** One that computes and computes is ended, with all its lines: their mailboxes are connected anew. */
  async #look() {
    const ending = setTimeout(() => void this.#worker.terminate(), patience / 2).unref();
    await this.ask(0, 'isThere').catch(() => {});
    clearTimeout(ending);
  }
}

const mostThreads = 4;
const threads = new Set<Thread>();

/** Where the fewest are open: whoever is held up by a server stays where he is. */
function findThread() {
  const [first] = [...threads].sort((one, other) => one.lines - other.lines);
  if (first && (first.lines === 0 || threads.size === mostThreads)) return first;
  const thread = new Thread();
  threads.add(thread);
  return thread;
}

type Tail<List extends unknown[]> = List extends [unknown, ...infer Rest] ? Rest : never;

const folderDeeds = ['list', 'heads', 'sources', 'marks', 'setRead', 'move', 'has', 'add'] as const;

/** Opens a mailbox at a server that a user may have named. */
export async function connectImap(
  { port }: Service,
  ...account: Tail<Parameters<typeof openImap>>
): Promise<Mailbox> {
  const thread = findThread();
  thread.lines += 1;
  const mailbox = await thread.ask<number>(0, 'connect', { port }, ...account).catch((error: unknown) => {
    thread.lines -= 1;
    throw error;
  });
  const tell = (thing: number, name: string) => void thread.ask(thing, name).catch(() => {});

  async function* read(file: number) {
    try {
      for (let part; (part = await thread.ask<Uint8Array | undefined>(file, 'read'));) yield part;
    } finally {
      tell(file, 'end');
    }
  }
  return {
    folders: () => thread.ask(mailbox, 'folders'),
    async in(path, work) {
      const { folder, ...facts } = await thread.ask<OpenFolder & { folder: number }>(mailbox, 'enter', path);
      const deeds = folderDeeds.map((name) => [
        name,
        (...input: unknown[]) => thread.ask(folder, name, ...input)
      ]);
      try {
        return await work({
          ...facts,
          ...(Object.fromEntries(deeds) as Pick<OpenFolder, (typeof folderDeeds)[number]>),
          file: async (uid, part) => read(await thread.ask<number>(folder, 'file', uid, part))
        });
      } finally {
        tell(folder, 'leave');
      }
    },
    isOpen: () => thread.ask<boolean>(mailbox, 'isOpen').catch(() => false),
    close() {
      thread.lines -= 1;
      tell(mailbox, 'close');
    }
  };
}
