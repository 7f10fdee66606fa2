import { readDocument, type ReadPage } from '#documents/reading/read-document.ts';
import { readFacts, type Facts } from './facts.ts';

export type TextStatus = 'processing' | 'ready' | 'failed' | 'unsupported';
export type ReadText = {
  status: TextStatus;
  text: string;
  facts?: Facts;
  /** Pages that were recognised, which takes seconds each, with the places of their words. */
  scans?: ReadPage[];
};

/** More than a thick book; the index would grow without anybody finding more. */
const longestText = 2_000_000;

/** Made for a worker thread: strangers send files that keep a processor busy for ever. */
export async function readText({ file, name }: { file: Uint8Array; name: string }): Promise<ReadText> {
  const read = await readDocument({ file, name });
  if (!read.isRead) {
    const hasNoText = read.reason === 'unsupported' || read.reason === 'no-program';
    return { status: hasNoText ? 'unsupported' : 'failed', text: '' };
  }
  const text = read.text.normalize('NFC').slice(0, longestText);
  const scans = read.pages.filter(({ isScan }) => isScan);
  return { status: 'ready', text, facts: readFacts(name, text), scans };
}

/** What a text that is known already says under this name. */
export const factsIn = ({ name, text }: { name: string; text: string }) => readFacts(name, text);
