import { strFromU8, unzipSync } from 'fflate';
import { mixesColumns } from '#documents/word/columns.ts';

const text = 'word/document.xml';

/** What the page itself can't draw: charts, diagrams and some columns. Older formats it can't even read. */
export async function needsPages(file: Blob) {
  const head = new TextDecoder('latin1').decode(await file.slice(0, 4).arrayBuffer());
  // The names of what a package holds stand at its end.
  const names = new TextDecoder('latin1').decode(await file.slice(-262_144).arrayBuffer());
  const isDocx = head.startsWith('PK') && names.includes(text);
  return { isDocx, hasMore: /word\/(charts|diagrams)\//.test(names) || (isDocx && (await hasColumns(file))) };
}

async function hasColumns(file: Blob) {
  try {
    const parts = unzipSync(new Uint8Array(await file.arrayBuffer()), {
      filter: ({ name }) => name === text
    });
    return mixesColumns(strFromU8(parts[text]!));
  } catch {
    // Whoever shows it says that it is damaged.
    return false;
  }
}
