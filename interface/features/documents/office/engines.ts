import type { Engines, Order, Reply } from './engines-worker.ts';

/** Reads or writes an office file beside the page: a large one takes seconds, and people go on typing. */
export async function runEngine<Name extends keyof Engines>(
  name: Name,
  ...input: Parameters<Engines[Name]>
): Promise<ReturnType<Engines[Name]>> {
  const worker = new Worker(new URL('./engines-worker.ts', import.meta.url), { type: 'module' });
  try {
    return await new Promise((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<Reply>) =>
        'failure' in data
          ? reject(new Error(data.failure))
          : resolve(data.result as ReturnType<Engines[Name]>);
      worker.onerror = ({ message }) => reject(new Error(message || 'The office file could not be handled.'));
      worker.postMessage({ name, input } satisfies Order);
    });
  } finally {
    worker.terminate();
  }
}
