import { getLanguage } from '#core/language.svelte.ts';
import type { SheetOrder, ShownSheet } from './sheet.ts';

/** Reads a workbook beside the page; ending the signal ends the work, too. */
export async function openSheets(file: Blob, signal: AbortSignal): Promise<ShownSheet[]> {
  const bytes = await file.arrayBuffer();
  signal.throwIfAborted();
  const worker = new Worker(new URL('./sheets-worker.ts', import.meta.url), { type: 'module' });
  try {
    return await new Promise((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason as Error));
      worker.onmessage = ({ data }: MessageEvent<{ sheets?: ShownSheet[]; failure?: string }>) =>
        data.sheets ? resolve(data.sheets) : reject(new Error(data.failure));
      worker.onerror = ({ message }) => reject(new Error(message || 'The workbook could not be read.'));
      worker.postMessage({ bytes, hasDecimalComma: getLanguage() !== 'en' } satisfies SheetOrder, [bytes]);
    });
  } finally {
    worker.terminate();
  }
}
