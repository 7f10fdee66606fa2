import {
  PDFArray,
  PDFDict,
  PDFHexString,
  PDFName,
  PDFString,
  type PDFDocument,
  type PDFObject
} from '@cantoo/pdf-lib';
import { named, nameIn, pairsIn } from './pdf-objects.ts';

/** Places in a document that have a name, by which links and bookmarks may find them. */
export function namedPlaces({ catalog }: PDFDocument): Map<string, PDFObject | undefined> {
  const places = new Map<string, PDFObject | undefined>();
  // Files of old programs list them in the catalog itself, all others in a tree.
  const old = catalog.lookup(named('Dests'));
  if (old instanceof PDFDict) for (const key of old.keys()) places.set(key.decodeText(), old.lookup(key));
  const names = catalog.lookup(named('Names'));
  const tree = names instanceof PDFDict ? names.lookup(named('Dests')) : undefined;
  for (const [name, place] of pairsIn(tree, 'Names')) if (isText(name)) places.set(name.decodeText(), place);
  return places;
}

const isText = (object: unknown): object is PDFString | PDFHexString =>
  object instanceof PDFString || object instanceof PDFHexString;

/** Where a link or bookmark leads within its document: the page first, then how it is shown. */
export function destinationOf(item: PDFDict, places: ReturnType<typeof namedPlaces>): PDFArray | undefined {
  const action = item.lookup(named('A'));
  const isWithin = action instanceof PDFDict && nameIn(action, 'S') === 'GoTo';
  let target = item.lookup(named('Dest')) ?? (isWithin ? action.lookup(named('D')) : undefined);
  if (isText(target) || target instanceof PDFName) target = places.get(target.decodeText());
  if (target instanceof PDFDict) target = target.lookup(named('D'));
  return target instanceof PDFArray ? target : undefined;
}
