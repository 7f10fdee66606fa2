import { textOf } from '#documents/reading/lines.ts';
import { readDocument, type DocumentText, type ReadPage } from '#documents/reading/read-document.ts';
import { placeIndex, type PaperPlace } from '#documents/property/place-index.ts';
import { readPaper } from '#documents/property/read-paper.ts';
import { paperTypes, type OwnType } from '#documents/property/types.ts';

/**
 * The places come as lists in JSON: a thread gets texts much sooner than thousands of records. What was recognised on
 * scanned pages may be left out.
 */
export type Known = { types: OwnType[]; places: string[]; reads_scans: boolean };
/** `type` is what a person has said that the file is. */
export type PaperFile = { file: Uint8Array; name: string; scans: ReadPage[]; type?: string };
export type ReadFile = Awaited<ReturnType<typeof readOne>>;

/** Made for a worker thread. Which of these texts are papers about property, or speak of a known place. */
export function choosePapers({ texts, ...known }: Known & { texts: string[] }) {
  const [knownTypes, index] = rulesOf(known);
  return texts.map((text) => {
    const { type, places: found } = readPaper({ text, pages: [] }, knownTypes, index);
    return type !== undefined || found.length > 0;
  });
}

/** Made for a worker thread. Reads papers whole, with the places of their words. */
export async function readPapers({ files, ...known }: Known & { files: PaperFile[] }) {
  const [knownTypes, index] = rulesOf(known);
  const results = [];
  for (const file of files) results.push(await readOne(file, known.reads_scans, knownTypes, index));
  return results;
}

const rulesOf = ({ types, places }: Known) =>
  [paperTypes(types), placeIndex(places.flatMap((list) => JSON.parse(list) as PaperPlace[]))] as const;

async function readOne(
  { file, name, scans, type }: PaperFile,
  readsScans: boolean,
  types: ReturnType<typeof paperTypes>,
  index: ReturnType<typeof placeIndex>
) {
  const whole = await readDocument({ file, name, scans });
  if (!whole.isRead) return { isRead: false as const, reason: whole.reason };
  const read = readsScans || whole.format !== 'pdf' ? whole : withoutScans(whole);
  return {
    isRead: true as const,
    pages: read.pages.map(({ number, words, isScan, failure }) => ({
      number,
      method: isScan ? ('recognised' as const) : words.length > 0 ? ('text' as const) : ('none' as const),
      failure: failure ?? ''
    })),
    ...readPaper(read, types, index, type)
  };
}

function withoutScans(document: DocumentText): DocumentText {
  const pages = document.pages.map(({ isScan, words, ...page }) => ({ ...page, words: isScan ? [] : words }));
  return { ...document, pages, text: pages.map(({ words }) => textOf(words)).join('\n\n') };
}
