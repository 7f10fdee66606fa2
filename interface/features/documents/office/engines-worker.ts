import { readWorkbook } from '#documents/sheets/read-workbook.ts';
import { writeWorkbook } from '#documents/sheets/write-workbook.ts';
import { prepareWord, saveWord } from '#documents/word/word-package.ts';

const engines = { prepareWord, saveWord, readWorkbook, writeWorkbook };

export type Engines = typeof engines;
export type Order = { id: string; name: keyof Engines; input: unknown[] };
export type Reply = { id: string } & ({ result: unknown } | { failure: string; code?: string });

addEventListener('message', ({ data: { id, name, input } }: MessageEvent<Order>) => {
  try {
    const engine = engines[name] as (...input: unknown[]) => unknown;
    postMessage({ id, result: engine(...input) } satisfies Reply);
  } catch (error) {
    const { code } = error as { code?: string };
    postMessage({ id, failure: String(error), code } satisfies Reply);
  }
});
