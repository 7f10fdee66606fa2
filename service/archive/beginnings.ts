import { readDocument } from '#documents/reading/read-document.ts';

type Wanted = { file: Uint8Array; name: string; length: number };

/** Made for a worker thread: all words of a long document with their places would hold everybody up on their way back. */
export async function readBeginning({ length, ...file }: Wanted) {
  const read = await readDocument(file);
  if (!read.isRead) return { text: '', scans: 0 };
  return { text: read.text.slice(0, length), scans: read.pages.filter(({ isScan }) => isScan).length };
}
