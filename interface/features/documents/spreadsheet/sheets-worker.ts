import { readSheets } from './read-sheets.ts';
import type { SheetOrder } from './sheet.ts';

// Beside the page: a large workbook takes seconds.
addEventListener('message', ({ data }: MessageEvent<SheetOrder>) => {
  try {
    postMessage({ sheets: readSheets(data) });
  } catch (error) {
    postMessage({ failure: String(error) });
  }
});
