import { readWorkbook } from '#documents/sheets/read-workbook.ts';
import { writeWorkbook } from '#documents/sheets/write-workbook.ts';
import { prepareWord, saveWord } from '#documents/word/word-package.ts';

const engines = { prepareWord, saveWord, readWorkbook, writeWorkbook };

export type Engines = typeof engines;
export type Order = { name: keyof Engines; input: unknown[] };
export type Reply = { result: unknown } | { failure: string };

addEventListener('message', ({ data: { name, input } }: MessageEvent<Order>) => {
  try {
    const engine = engines[name] as (...input: unknown[]) => unknown;
    postMessage({ result: engine(...input) } satisfies Reply);
  } catch (error) {
    postMessage({ failure: String(error) } satisfies Reply);
  }
});
