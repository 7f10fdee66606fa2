import type { FailureTexts } from '#core/failures.ts';
import type { Engines, Order, Reply } from './engines-worker.ts';

/** Why an engine refuses to write a file. */
export const writingFailures = { WORD_TEXT_DIFFERS: 'officeEditor.textDiffers' } satisfies FailureTexts;

let worker: Worker | undefined;
const waiting = new Map<string, { resolve: (result: never) => void; reject: (error: Error) => void }>();

/**
 * Reads or writes an office file beside the page: a large one takes seconds, and people go on typing. What has opened a
 * document also saves it: by then the connection may be gone, or the application may be a newer one.
 */
export function runEngine<Name extends keyof Engines>(
  name: Name,
  ...input: Parameters<Engines[Name]>
): Promise<ReturnType<Engines[Name]>> {
  worker ??= start();
  const id = crypto.randomUUID();
  return new Promise((resolve, reject) => {
    waiting.set(id, { resolve, reject });
    worker!.postMessage({ id, name, input } satisfies Order);
  });
}

function start() {
  const started = new Worker(new URL('./engines-worker.ts', import.meta.url), { type: 'module' });
  started.onmessage = ({ data }: MessageEvent<Reply>) => {
    const { resolve, reject } = waiting.get(data.id)!;
    waiting.delete(data.id);
    if ('failure' in data) reject(Object.assign(new Error(data.failure), data.details));
    else resolve(data.result as never);
  };
  started.onerror = ({ message }) => {
    worker = undefined;
    for (const { reject } of waiting.values())
      reject(new Error(message || 'The office file could not be handled.'));
    waiting.clear();
  };
  return started;
}
