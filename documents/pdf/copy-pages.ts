import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFObjectCopier,
  PDFPage,
  type PDFPageLeaf,
  type PDFRef
} from '@cantoo/pdf-lib';
import { adoptFields } from './adopt-fields.ts';
import { destinationOf, namedPlaces } from './destinations.ts';
import { annotationsOf, nameApart, named, nameIn, type Annotation } from './pdf-objects.ts';

/**
 * Puts copies of pages into a document, which may be their own. Their links lead to the copies, and their forms can be
 * filled in there as well. Answers the copies by the pages that they were made of.
 */
export async function copyPages(
  document: PDFDocument,
  source: PDFDocument,
  indices: number[],
  place: number
) {
  await source.flush();
  const copier = PDFObjectCopier.for(source.context, document.context);
  const annotations = indices.flatMap((index) => annotationsOf(source, index));
  // By its reference each is copied once, whatever leads to it.
  const copies = new Map(
    indices.map((index) => source.getPage(index).ref).map((page) => [page, copier.copy(page)])
  );
  [...copies.values()].forEach((copy, at) => {
    const page = PDFPage.of(document.context.lookup(copy) as PDFPageLeaf, copy, document);
    document.insertPage(place + at, page);
  });

  copyLayers(document, source, copier);
  const copyOf = ({ reference }: Annotation): Annotation => {
    const copy = copier.copy(reference);
    return { reference: copy, dictionary: document.context.lookup(copy, PDFDict) };
  };
  const places = namedPlaces(source);
  for (const annotation of annotations) {
    const [page, ...view] = destinationOf(annotation.dictionary, places)?.asArray() ?? [];
    if (!page) continue;
    const link = copyOf(annotation).dictionary;
    const target = copies.get(page as PDFRef) ?? (source === document ? page : undefined);
    link.delete(named('A'));
    if (target)
      link.set(named('Dest'), document.context.obj([target, ...view.map((one) => copier.copy(one))]));
    else link.delete(named('Dest'));
  }
  const widgets = annotations.filter(({ dictionary }) => nameIn(dictionary, 'Subtype') === 'Widget');
  if (widgets.length) adoptFields(document, source, widgets.map(copyOf), copier);
  nameApart(document);
  return copies;
}

/** What a file hides stays hidden: without the list of its layers a page shows them all. */
function copyLayers({ catalog, context }: PDFDocument, source: PDFDocument, copier: PDFObjectCopier) {
  const given = source.catalog.lookupMaybe(named('OCProperties'), PDFDict);
  if (!given) return;
  const added = copier.copy(given);
  const own = catalog.lookupMaybe(named('OCProperties'), PDFDict);
  if (!own) return catalog.set(named('OCProperties'), added);
  const states = [own, added].map((layers) => layers.lookup(named('D'), PDFDict)) as [PDFDict, PDFDict];
  const join = ([to, from]: [PDFDict, PDFDict], key: string) => {
    const lists = [to, from].map((one) => one.lookupMaybe(named(key), PDFArray)?.asArray() ?? []);
    to.set(named(key), context.obj(lists.flat()));
  };
  join([own, added], 'OCGs');
  for (const key of ['ON', 'OFF', 'Order', 'AS']) join(states, key);
}
