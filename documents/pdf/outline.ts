import { PDFDict, type PDFDocument, PDFHexString, type PDFObject, PDFRef } from '@cantoo/pdf-lib';
import { destinationOf, namedPlaces } from './destinations.ts';
import { named, numberIn, openPdf, savePdf } from './pdf-objects.ts';

/** Adds an entry to the end of the document's outline. */
export async function addBookmark(pdf: Uint8Array, title: string, page: number): Promise<Uint8Array> {
  const text = title.trim();
  if (!text) throw new Error('A bookmark name is required');
  const document = await openPdf(pdf);
  if (!Number.isInteger(page) || page < 1 || page > document.getPageCount()) {
    throw new Error('Invalid bookmark page');
  }
  const { context } = document;
  const reference = outlineOf(document);
  const outline = context.lookup(reference, PDFDict);
  const item = context.obj({
    Title: PDFHexString.fromText(text),
    Parent: reference,
    Dest: [document.getPage(page - 1).ref, 'Fit']
  });
  const entry = context.register(item);
  const last = outline.get(named('Last'));
  if (last instanceof PDFRef) {
    item.set(named('Prev'), last);
    context.lookup(last, PDFDict).set(named('Next'), entry);
  } else outline.set(named('First'), entry);
  outline.set(named('Last'), entry);
  // A closed outline counts below 0.
  outline.set(named('Count'), context.obj(Math.abs(numberIn(outline, 'Count') ?? 0) + 1));
  return savePdf(document);
}

function outlineOf({ catalog, context }: PDFDocument): PDFRef {
  const present = catalog.get(named('Outlines'));
  if (present instanceof PDFRef && context.lookup(present) instanceof PDFDict) return present;
  const outline = context.register(
    present instanceof PDFDict ? present : context.obj({ Type: 'Outlines', Count: 0 })
  );
  catalog.set(named('Outlines'), outline);
  return outline;
}

function itemsIn({ context }: PDFDocument, holder: PDFRef): PDFRef[] {
  const items = new Set<PDFRef>();
  let next = context.lookup(holder, PDFDict).get(named('First'));
  while (next instanceof PDFRef && !items.has(next)) {
    const item = context.lookup(next);
    if (!(item instanceof PDFDict)) break;
    items.add(next);
    next = item.get(named('Next'));
  }
  return [...items];
}

function setItems({ context }: PDFDocument, holder: PDFRef, items: PDFRef[]) {
  const dictionary = context.lookup(holder, PDFDict);
  const put = (target: PDFDict, key: string, value: PDFObject | undefined) =>
    value ? target.set(named(key), value) : target.delete(named(key));
  let shown = items.length;
  for (const [at, reference] of items.entries()) {
    const item = context.lookup(reference, PDFDict);
    put(item, 'Parent', holder);
    put(item, 'Prev', items[at - 1]);
    put(item, 'Next', items[at + 1]);
    shown += Math.max(0, numberIn(item, 'Count') ?? 0);
  }
  put(dictionary, 'First', items[0]);
  put(dictionary, 'Last', items.at(-1));
  // A closed one counts below 0.
  const isClosed = (numberIn(dictionary, 'Count') ?? 0) < 0;
  put(dictionary, 'Count', items.length ? context.obj(isClosed ? -shown : shown) : undefined);
}

/** Bookmarks go with their page. Those that hold others stay for them. */
export function removeBookmarks(document: PDFDocument, page: PDFRef) {
  if (!document.catalog.has(named('Outlines'))) return;
  const places = namedPlaces(document);
  const clean = (holder: PDFRef) => {
    const left = itemsIn(document, holder).filter((reference) => {
      const item = document.context.lookup(reference, PDFDict);
      clean(reference);
      if (destinationOf(item, places)?.get(0) !== page) return true;
      for (const key of ['Dest', 'A']) item.delete(named(key));
      return item.has(named('First'));
    });
    setItems(document, holder, left);
  };
  clean(outlineOf(document));
}

/**
 * Brings along the bookmarks of pages that were copied from another document, `copies` by the pages there. They stand
 * where their pages do, `place` being that of the first.
 */
export function copyBookmarks(
  document: PDFDocument,
  source: PDFDocument,
  copies: Map<PDFRef, PDFRef>,
  place: number
) {
  if (!source.catalog.has(named('Outlines'))) return;
  const { context } = document;
  const places = namedPlaces(source);
  const copy = (holder: PDFRef): PDFRef[] =>
    itemsIn(source, holder).flatMap((reference) => {
      const item = source.context.lookup(reference, PDFDict);
      const [page, ...view] = destinationOf(item, places)?.asArray() ?? [];
      const target = page instanceof PDFRef ? copies.get(page) : undefined;
      const inside = copy(reference);
      if (!target && !inside.length) return [];
      const own = context.obj({
        Title: item.lookup(named('Title'))?.clone(context),
        Count: numberIn(item, 'Count'),
        ...(target && { Dest: [target, ...view.map((value) => value.clone(context))] })
      });
      const entry = context.register(own);
      setItems(document, entry, inside);
      return [entry];
    });
  const added = copy(outlineOf(source));
  if (!added.length) return;
  const outline = outlineOf(document);
  const present = itemsIn(document, outline);
  const ownPlaces = namedPlaces(document);
  const order = document.getPages().map(({ ref }) => ref);
  const before = present.findLastIndex((reference) => {
    const page = destinationOf(context.lookup(reference, PDFDict), ownPlaces)?.get(0);
    return page instanceof PDFRef && order.includes(page) && order.indexOf(page) < place;
  });
  setItems(document, outline, present.toSpliced(before + 1, 0, ...added));
}
