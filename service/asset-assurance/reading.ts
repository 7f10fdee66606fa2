import { textOf } from '#documents/reading/lines.ts';
import { readDocument, type DocumentText } from '#documents/reading/read-document.ts';
import { placeIndex, type PaperPlace, type PlaceIndex } from '#documents/property/place-index.ts';
import { readPaper } from '#documents/property/read-paper.ts';
import { paperTypes, type OwnType } from '#documents/property/types.ts';
import { unpackPages } from '../drive/scans.ts';

/**
 * The places come as lists in JSON: a thread gets texts much sooner than thousands of records. What was recognised on
 * scanned pages may be left out.
 */
export type Known = { types: OwnType[]; places: string[]; reads_scans: boolean };
/** `type` is what a person has said that the file is. */
export type PaperFile = {
  file: Uint8Array;
  name: string;
  /** The pages that were recognised before, packed. */
  scans?: Uint8Array;
  type?: string;
  /** Those who have named places for which this file must not be looked through. */
  blind: string[];
};
export type ReadFile = Awaited<ReturnType<typeof readOne>>;

/** Made for a worker thread. Which of these texts are papers about property, or speak of a known place. */
export function choosePapers({ texts, ...known }: Known & { texts: string[] }) {
  const rules = rulesOf(known);
  const index = rules.indexFor([]);
  return texts.map((text) => {
    const { type, places: found } = readPaper({ text, pages: [] }, rules.types, index);
    return type !== undefined || found.length > 0;
  });
}

/** Made for a worker thread. Reads papers whole, with the places of their words. */
export async function readPapers({ files, ...known }: Known & { files: PaperFile[] }) {
  const { types, indexFor } = rulesOf(known);
  const results = [];
  for (const file of files) results.push(await readOne(file, known.reads_scans, types, indexFor(file.blind)));
  return results;
}

type NamedPlace = PaperPlace & { named_by: string | null };

function rulesOf({ types, places }: Known) {
  const all = places.flatMap((list) => JSON.parse(list) as NamedPlace[]);
  const indexes = new Map<string, PlaceIndex>();
  const indexFor = (blind: string[]) => {
    const key = blind.join();
    const index = indexes.get(key) ?? placeIndex(blind.length ? withoutNames(all, blind) : all);
    indexes.set(key, index);
    return index;
  };
  return { types: paperTypes(types), indexFor };
}

/** "Stan 5" tells nothing: it is only looked for where its building stands. */
const withoutNames = (places: NamedPlace[], namers: string[]) =>
  places.flatMap((place) => {
    if (place.named_by === null || !namers.includes(place.named_by)) return [place];
    return place.entity_type === 'unit' ? [{ ...place, reference: '' }] : [];
  });

async function readOne(
  { file, name, scans, type }: PaperFile,
  readsScans: boolean,
  types: ReturnType<typeof paperTypes>,
  index: PlaceIndex
) {
  const whole = await readDocument({ file, name, scans: scans && unpackPages(scans) });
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
