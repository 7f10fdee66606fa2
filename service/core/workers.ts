import { availableParallelism } from 'node:os';
import { Piscina } from 'piscina';
import { Refusal } from './refusal.ts';

/** How a function of a module is called in another thread: with one record, which is copied there. */
type Elsewhere<Module> = {
  [Name in keyof Module]: Module[Name] extends (input: infer Input) => infer Output
    ? (input: Input) => Promise<Awaited<Output>>
    : never;
};

export type Order = {
  module: string;
  name: string;
  input: unknown;
  /** Not 0 once a thread has taken it up. */
  begun: Int32Array<SharedArrayBuffer>;
};
export type Outcome =
  { value: unknown } | { refusal: Pick<Refusal, 'status' | 'code' | 'message' | 'details'> };

let threads: Piscina<Order, Outcome> | undefined;

/**
 * The functions of a module, run in threads of their own, so that heavy computing holds up nobody's reads:
 * `inThreads<typeof drawing>(new URL('./drawing.ts', import.meta.url))`, with `import type * as drawing`.
 * What takes longer than `seconds`, or more memory than there is, fails alone. Those who wait for a thread until then
 * lose none of their time.
 */
export function inThreads<Module>(file: URL, { seconds = 120 } = {}) {
  const run = async (work: Omit<Order, 'begun'>) => {
    threads ??= startThreads();
    const begun = new Int32Array(new SharedArrayBuffer(4));
    const ending = new AbortController();
    let timer: NodeJS.Timeout | undefined;
    void Promise.resolve(Atomics.waitAsync(begun, 0, 0).value).then(() => {
      timer = setTimeout(() => ending.abort(), seconds * 1000).unref();
    });
    const outcome = await threads
      .run({ ...work, begun }, { signal: ending.signal })
      .finally(() => clearTimeout(timer));
    if ('value' in outcome) return outcome.value;
    const { status, code, message, details } = outcome.refusal;
    throw new Refusal(status, code, message, { details });
  };
  return new Proxy({} as Elsewhere<Module>, {
    get: (_functions, name) => (input: unknown) => run({ module: file.href, name: String(name), input })
  });
}

function startThreads() {
  return new Piscina<Order, Outcome>({
    filename: new URL('./worker.ts', import.meta.url).href,
    minThreads: 1,
    // One processor stays free for those who wait for an answer of the service.
    maxThreads: Math.min(4, Math.max(2, availableParallelism() - 1)),
    // Fonts and libraries stay loaded while somebody is at work.
    idleTimeout: 5 * 60_000,
    // Threads that sleep while they wait for work now and then keep the whole process from ending.
    atomics: 'disabled',
    resourceLimits: { maxOldGenerationSizeMb: 1024 },
    execArgv: []
  });
}
