import { availableParallelism } from 'node:os';
import { Piscina } from 'piscina';
import { bytesIn } from './moving.ts';
import { Places } from './places.ts';
import { Refusal } from './refusal.ts';

/**
 * How a function of a module is called in another thread: with one record, which is copied there. A function brings a
 * large one, such as a file, once its turn has come: its bytes are moved there, and gone here.
 */
type Elsewhere<Module> = {
  [Name in keyof Module]: Module[Name] extends (input: infer Input) => infer Output
    ? (input: Input | (() => Promise<Input>)) => Promise<Awaited<Output>>
    : never;
};

export type Order = { module: string; name: string; input: unknown };
export type Outcome =
  { value: unknown } | { refusal: Pick<Refusal, 'status' | 'code' | 'message' | 'details'> };

type Options = {
  seconds?: number;
  /** It mostly waits for a program that it starts, and leaves the places of those who compute to them. */
  startsProgram?: true;
  /** Nobody else gets its result, and nothing is kept of it: it ends when the caller has hung up. */
  forCaller?: true;
};

/** Longer than reading waits for the programs that it starts: they would outlive a thread that is ended. */
const usualSeconds = 150;

/**
 * The functions of a module, run in threads of their own, so that heavy computing holds up nobody's reads:
 * `inThreads<typeof drawing>(new URL('./drawing.ts', import.meta.url))`, with `import type * as drawing`.
 * What takes longer than `seconds`, or more memory than there is, fails alone. Each caller waits in his own line until
 * a thread is free (`Places`), and loses none of his time by that.
 */
export function inThreads<Module>(
  file: URL,
  { seconds = usualSeconds, startsProgram, forCaller }: Options = {}
) {
  const crew = startsProgram ? waiters : computers;
  const run = async (name: string, input: unknown) => {
    const outcome = await crew.places.take(async (hangUp) => {
      const gone = forCaller ? hangUp : undefined;
      gone?.throwIfAborted();
      const ending = new AbortController();
      const end = () => ending.abort();
      // A program that it has started would go on by itself.
      if (!startsProgram) gone?.addEventListener('abort', end);
      const isBrought = typeof input === 'function';
      const record: unknown = isBrought ? await (input as () => Promise<unknown>)() : input;
      const timer = setTimeout(end, seconds * 1000).unref();
      const order = { module: file.href, name, input: record };
      try {
        return await crew.threads().run(order, {
          signal: ending.signal,
          transferList: isBrought ? bytesIn(record) : []
        });
      } catch (error) {
        gone?.throwIfAborted();
        throw error;
      } finally {
        clearTimeout(timer);
      }
    });
    if ('value' in outcome) return outcome.value;
    const { status, code, message, details } = outcome.refusal;
    throw new Refusal(status, code, message, { details });
  };
  return new Proxy({} as Elsewhere<Module>, {
    get: (_functions, name) => (input: unknown) => run(String(name), input)
  });
}

/** Threads that start when they are needed, and the places in them. */
function crewOf(maxThreads: number) {
  let threads: Piscina<Order, Outcome> | undefined;
  const start = () =>
    new Piscina<Order, Outcome>({
      filename: new URL('./worker.ts', import.meta.url).href,
      minThreads: 1,
      maxThreads,
      // Fonts and libraries stay loaded while somebody is at work.
      idleTimeout: 5 * 60_000,
      // Threads that sleep while they wait for work now and then keep the whole process from ending.
      atomics: 'disabled',
      resourceLimits: { maxOldGenerationSizeMb: 1024 },
      execArgv: []
    });
  return { places: new Places(maxThreads), threads: () => (threads ??= start()) };
}

// One processor stays free for those who wait for an answer of the service.
const computers = crewOf(Math.min(4, Math.max(2, availableParallelism() - 1)));
const waiters = crewOf(4);
