import {
  decodePDFRawStream,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFRawStream,
  PDFRef
} from '@cantoo/pdf-lib';
import { removeFields } from './change-pages.ts';
import { annotationsOf, formOf, named, nameIn, numbersIn, openPdf, savePdf, textIn } from './pdf-objects.ts';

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
 * redacted areas, the texts for screen readers on these pages, and what repeats the removed `texts` in bookmarks, title
 * and other facts about the file.
 */
export async function cleanRedacted(
  pdf: Uint8Array,
  areas: RedactedArea[],
  texts: string[]
): Promise<Uint8Array> {
  const document = await openPdf(pdf);
  forgetFacts(document, censorOf(texts));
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
    for (const key of ['ActualText', 'Alt', 'E', 'T']) object.delete(named(key));
  }
}

const word = /[\p{L}\p{N}]+/gu;

/**
 * Blackens what a text repeats of the removed ones: names, numbers, any two words in a row, and a word that was removed
 * alone. Others say nothing by themselves, and without them half of a contract's headings would be gone.
 */
function censorOf(removed: string[]) {
  const telling = new Set<string>();
  const join = (...words: (string | undefined)[]) => words.join(' ').toLowerCase();
  for (const text of removed) {
    const words = text.match(word) ?? [];
    words.forEach((own, at) => {
      if (words.length === 1 || /^(?=.*[\p{Lu}\p{N}]).{3,}/u.test(own)) telling.add(join(own));
      if (at > 0) telling.add(join(words[at - 1], own));
    });
  }
  return (text: string) => {
    const words = text.match(word) ?? [];
    const isTold = (...places: number[]) => telling.has(join(...places.map((place) => words[place])));
    let at = -1;
    const marked = text.replace(word, (own) => {
      at += 1;
      return isTold(at) || isTold(at - 1, at) || isTold(at, at + 1) ? '█' : own;
    });
    return marked.replace(/█([^\p{L}\p{N}]*█)+/gu, '█');
  };
}

function forgetFacts({ context }: PDFDocument, censor: (text: string) => string) {
  const clean = (dictionary: PDFDict, keys = dictionary.keys()) => {
    for (const key of keys) {
      const text = textIn(dictionary, key.decodeText());
      if (censor(text) !== text) dictionary.set(key, PDFHexString.fromText(censor(text)));
    }
  };
  const facts = context.lookup(context.trailerInfo.Info);
  if (facts instanceof PDFDict) clean(facts);
  for (const [, object] of context.enumerateIndirectObjects()) {
    const dictionary = object instanceof PDFRawStream ? object.dict : object;
    if (!(dictionary instanceof PDFDict)) continue;
    clean(dictionary, [named('Title')]);
    // The same facts once more, as XML. Nobody misses them.
    const metadata = dictionary.lookup(named('Metadata'));
    if (!(metadata instanceof PDFRawStream)) continue;
    const xml = new TextDecoder().decode(decodePDFRawStream(metadata).decode());
    if (censor(xml) !== xml) dictionary.delete(named('Metadata'));
  }
}
