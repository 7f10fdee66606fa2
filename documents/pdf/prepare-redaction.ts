import {
  arrayAsString,
  decodePDFRawStream,
  PDFArray,
  PDFDict,
  PDFHexString,
  PDFNumber,
  PDFRawStream,
  PDFRef,
  PDFString,
  type PDFContext,
  type PDFObject
} from '@cantoo/pdf-lib';
import { annotationsOf, named, nameIn, numbersIn, openPdf, savePdf } from './pdf-objects.ts';
import { photosIn } from './photos.ts';

export type Box = [left: number, bottom: number, right: number, top: number];
/** Where the user marked something for removal. Pages count from 1. */
export type RedactedArea = { page: number; box: Box };

/**
 * The document as the engine can remove from it, and where the marks lie, which the engine takes away. On the `unfit` pages,
 * counted from 0, it would leave text. `photos` are the sizes of those in the document.
 */
export async function prepareRedaction(pdf: Uint8Array) {
  const document = await openPdf(pdf);
  const areas = document.getPages().flatMap((_page, index) =>
    annotationsOf(document, index)
      .filter(({ dictionary }) => nameIn(dictionary, 'Subtype') === 'Redact')
      .flatMap(({ dictionary }) => areasOf(dictionary).map((box) => ({ page: index + 1, box })))
  );
  const seen = new Set<PDFObject>();
  const unfit: number[] = [];
  for (const number of new Set(areas.map(({ page }) => page))) {
    const { node } = document.getPage(number - 1);
    const resources = node.Resources();
    if (resources) {
      if (hasTextAside(resources)) unfit.push(number - 1);
      node.set(named('Resources'), ownDrawings(document.context, resources));
    }
    const content = node.Contents();
    const streams = content instanceof PDFArray ? content.asArray() : [node.get(named('Contents'))];
    for (const stream of streams) forgetSpokenIn(document.context, stream);
    prepareDrawings(document.context, node.Resources(), seen);
  }
  return { pdf: await savePdf(document), areas, unfit, photos: photosIn(document) };
}

/** Whether there is text in masks and patterns, where the engine doesn't look. */
function hasTextAside(resources: PDFDict, isAside = false, seen = new Set<PDFDict>()): boolean {
  if (isAside && resources.has(named('Font'))) return true;
  seen.add(resources);
  const partsOf = (kind: string) => {
    const parts = resources.lookup(named(kind));
    return parts instanceof PDFDict ? parts.keys().map((key) => parts.lookup(key)) : [];
  };
  const inside = (parent: PDFObject | undefined, key: string) =>
    parent instanceof PDFDict ? parent.lookup(named(key)) : undefined;
  const masks = partsOf('ExtGState').map((state) => inside(inside(state, 'SMask'), 'G'));
  const aside = [...masks, ...partsOf('Pattern')];
  return [...aside, ...partsOf('XObject')].some((drawing) => {
    const own = drawing instanceof PDFRawStream && drawing.dict.lookup(named('Resources'));
    return (
      own instanceof PDFDict && !seen.has(own) && hasTextAside(own, isAside || aside.includes(drawing), seen)
    );
  });
}

/**
 * What a mark removes besides text and pixels. A marked line of text is higher than its letters and touches its
 * neighbours, whose links and fields stay.
 */
function areasOf(mark: PDFDict): Box[] {
  const isText = numbersIn(mark, 'QuadPoints').length > 0;
  return boxesOf(mark).map((box) => {
    const [left, bottom, right, top] = box;
    const edge = Math.min(right - left, top - bottom) / 4;
    return isText ? [left + edge, bottom + edge, right - edge, top - edge] : box;
  });
}

/** Marks on text have a box for each line, all others one. */
export function boxesOf(annotation: PDFDict): Box[] {
  const corners = numbersIn(annotation, 'QuadPoints');
  const boxes = Array.from({ length: Math.floor(corners.length / 8) }, (_, at) =>
    boxAround(corners.slice(at * 8, at * 8 + 8))
  );
  return boxes.length ? boxes : [boxAround(numbersIn(annotation, 'Rect'))];
}

function boxAround(points: number[]): Box {
  const [across, down] = [0, 1].map((axis) => points.filter((_, at) => at % 2 === axis)) as [
    number[],
    number[]
  ];
  return [Math.min(...across), Math.min(...down), Math.max(...across), Math.max(...down)];
}

/**
 * Resources with copies of all pictures and drawings: the engine removes from a picture wherever it stands, and a letterhead
 * would get a hole on every page.
 */
function ownDrawings(
  context: PDFContext,
  resources: PDFDict,
  copies = new Map<PDFObject, PDFRef>()
): PDFDict {
  const drawings = resources.lookupMaybe(named('XObject'), PDFDict);
  if (!drawings) return resources;
  const own = drawings.clone(context);
  for (const [key, reference] of drawings.entries()) {
    const drawing = context.lookup(reference);
    if (!(drawing instanceof PDFRawStream)) continue;
    let copy = copies.get(reference);
    if (!copy) {
      const stream = drawing.clone(context);
      copies.set(reference, (copy = context.register(stream)));
      const inner = stream.dict.lookupMaybe(named('Resources'), PDFDict);
      if (inner) stream.dict.set(named('Resources'), ownDrawings(context, inner, copies));
    }
    own.set(key, copy);
  }
  const all = resources.clone(context);
  all.set(named('XObject'), own);
  return all;
}

function prepareDrawings(context: PDFContext, resources: PDFDict | undefined, seen: Set<PDFObject>) {
  const spoken = resources?.lookupMaybe(named('Properties'), PDFDict);
  for (const key of spoken?.keys() ?? []) {
    for (const text of spokenTexts) spoken!.lookupMaybe(key, PDFDict)?.delete(named(text));
  }
  for (const [, reference] of resources?.lookupMaybe(named('XObject'), PDFDict)?.entries() ?? []) {
    if (!(reference instanceof PDFRef) || seen.has(reference)) continue;
    seen.add(reference);
    forgetSpokenIn(context, reference);
    const drawing = context.lookup(reference);
    if (!(drawing instanceof PDFRawStream)) continue;
    if (nameIn(drawing.dict, 'Subtype') === 'Form') {
      // Without its own it uses those of what it stands in.
      if (!drawing.dict.has(named('Resources'))) drawing.dict.set(named('Resources'), resources!);
      prepareDrawings(context, drawing.dict.lookupMaybe(named('Resources'), PDFDict), seen);
    }
    wrap(context, reference, drawing);
  }
}

/**
 * The engine writes what is left of a drawing in the measures of the page, but keeps the drawing's own matrix, which then
 * moves it once more, mostly out of sight. Of a picture it forgets the layer, so that hidden ones cover the page. Both are
 * told by a drawing around it instead.
 */
function wrap(context: PDFContext, reference: PDFRef, { dict }: PDFRawStream) {
  const isForm = nameIn(dict, 'Subtype') === 'Form';
  const still = [1, 0, 0, 1, 0, 0];
  const own = isForm ? numbersIn(dict, 'Matrix') : still;
  const matrix = own.length === 6 ? own : still;
  const layer = isForm ? undefined : dict.get(named('OC'));
  if (!layer && matrix.join() === still.join()) return;
  const [a, b, c, d, e, f] = matrix as [number, number, number, number, number, number];
  const [left, bottom, right, top] = isForm ? boxAround(numbersIn(dict, 'BBox')) : [0, 0, 1, 1];
  const corners = [left, right].flatMap((x) =>
    [bottom, top].flatMap((y) => [a * x + c * y + e, b * x + d * y + f])
  );
  const move = matrix.map((number) => String(PDFNumber.of(number))).join(' ');
  const inner = context.register(context.lookup(reference)!);
  dict.delete(named(isForm ? 'Matrix' : 'OC'));
  const outer = context.flateStream(`q ${move} cm /Inner Do Q`, {
    Type: 'XObject',
    Subtype: 'Form',
    BBox: boxAround(corners),
    Resources: { XObject: { Inner: inner } },
    ...(layer && { OC: layer })
  });
  context.assign(reference, outer);
}

/** `Contents` repeats the words of page headers and footers. */
export const spokenTexts = ['ActualText', 'Alt', 'E', 'Contents'];
const spokenEntry = new RegExp(
  String.raw`/(?:${spokenTexts.join('|')})\s*(?:\(((?:\\[^]|[^\\()]|\((?:\\[^]|[^\\()])*\))*)\)|<([\da-fA-F\s]*)>)`,
  'g'
);

/**
 * What screen readers say in place of letters repeats them, and the engine would read it in their stead. Signs such as
 * flags may stay.
 */
function forgetSpokenIn(context: PDFContext, reference?: PDFObject) {
  const stream = context.lookup(reference);
  if (!(reference instanceof PDFRef) || !(stream instanceof PDFRawStream)) return;
  if (nameIn(stream.dict, 'Subtype') === 'Image') return;
  const content = arrayAsString(decodePDFRawStream(stream).decode());
  const silent = content.replace(spokenEntry, (entry: string, text?: string, codes?: string) => {
    const said = text === undefined ? PDFHexString.of(codes!) : PDFString.of(text);
    return /[\p{L}\p{N}]/u.test(said.decodeText()) ? '' : entry;
  });
  if (silent === content) return;
  const written = context.flateStream(silent);
  for (const [key, value] of stream.dict.entries()) {
    if (!written.dict.has(key) && key !== named('DecodeParms')) written.dict.set(key, value);
  }
  context.assign(reference, written);
}
