import { readWorkbook } from '#documents/sheets/read-workbook.ts';
import { writeWorkbook } from '#documents/sheets/write-workbook.ts';
import { copyWord, prepareWord, saveWord } from '#documents/word/word-package.ts';

const engines = { prepareWord, saveWord, copyWord, readWorkbook, writeWorkbook };

export type Engines = typeof engines;
export type Order = { id: string; name: keyof Engines; input: unknown[] };
export type Reply = { id: string } & ({ result: unknown } | { failure: string; details: object });

addEventListener('message', ({ data: { id, name, input } }: MessageEvent<Order>) => {
  try {
    const engine = engines[name] as (...input: unknown[]) => unknown;
    postMessage({ id, result: engine(...input) } satisfies Reply);
  } catch (error) {
    // Such as the code of the failure, which are lost with an error that is sent.
    postMessage({ id, failure: String(error), details: { ...(error as Error) } } satisfies Reply);
  }
});
