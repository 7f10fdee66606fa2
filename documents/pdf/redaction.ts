import { PDFDict, type PDFDocument, PDFRef } from '@cantoo/pdf-lib';
import { removeFields } from './change-pages.ts';
import { annotationsOf, formOf, named, nameIn, numbersIn, openPdf, savePdf } from './pdf-objects.ts';

type Box = [left: number, bottom: number, right: number, top: number];
/** Where the user marked something for removal. Pages count from 1. */
export type RedactedArea = { page: number; box: Box };

/** The marks of a document. Read them before the engine burns them in, since it takes them away. */
export async function findRedactions(pdf: Uint8Array): Promise<RedactedArea[]> {
  const document = await openPdf(pdf);
  return document.getPages().flatMap((_page, index) =>
    annotationsOf(document, index)
      .filter(({ dictionary }) => nameIn(dictionary, 'Subtype') === 'Redact')
      .flatMap(({ dictionary }) => boxesOf(dictionary).map((box) => ({ page: index + 1, box })))
  );
}

/**
 * Takes away what the engine leaves when it removes text and pixels: comments, links and fields that lay on the
 * redacted areas, and the texts for screen readers on these pages.
 */
export async function cleanRedacted(pdf: Uint8Array, areas: RedactedArea[]): Promise<Uint8Array> {
  const document = await openPdf(pdf);
  const gone = new Set<PDFRef>();
  for (const [index, page] of document.getPages().entries()) {
    const boxes = areas.filter((area) => area.page === index + 1).map(({ box }) => box);
    if (!boxes.length) continue;
    const annotations = annotationsOf(document, index);
    const covered = annotations.filter(({ dictionary }) =>
      boxesOf(dictionary).some((own) => boxes.some((box) => overlap(own, box)))
    );
    for (const { reference, dictionary } of covered) {
      gone.add(reference);
      const popup = dictionary.get(named('Popup'));
      if (popup instanceof PDFRef) gone.add(popup);
    }
    // Answers to a comment quote it.
    for (const { reference, dictionary } of annotations) {
      if (gone.has(dictionary.get(named('IRT')) as PDFRef)) gone.add(reference);
    }
    const left = annotations.filter(({ reference }) => !gone.has(reference));
    page.node.set(named('Annots'), document.context.obj(left.map(({ reference }) => reference)));
    forgetSpokenTexts(document, page.ref);
  }
  removeFields(document, (widget) => gone.has(widget));
  // A second copy of all that was typed into the form.
  if (gone.size) formOf(document.catalog)?.delete(named('XFA'));
  return savePdf(document);
}

/** Marks on text have a box for each line, all others one. */
function boxesOf(annotation: PDFDict): Box[] {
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

const overlap = (one: Box, other: Box) =>
  one[0] < other[2] && other[0] < one[2] && one[1] < other[3] && other[1] < one[3];

function forgetSpokenTexts({ context }: PDFDocument, page: PDFRef) {
  for (const [, object] of context.enumerateIndirectObjects()) {
    if (!(object instanceof PDFDict) || !object.has(named('S')) || !object.has(named('K'))) continue;
    const own = object.get(named('Pg'));
    if (own !== undefined && own !== page) continue;
    for (const key of ['ActualText', 'Alt', 'E']) object.delete(named(key));
  }
}
