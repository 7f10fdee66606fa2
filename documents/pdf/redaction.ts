import { PDFDict, PDFRawStream, PDFRef, type PDFDocument, type PDFObject } from '@cantoo/pdf-lib';
import { replaceByPicture, type PagePicture } from './page-picture.ts';
import {
  annotationsOf,
  fieldsOf,
  formOf,
  markCompressedMetadata,
  named,
  nameIn,
  numberIn,
  openPdf,
  removeAnnotations,
  savePdf,
  textIn,
  type Annotation
} from './pdf-objects.ts';
import { boxesOf, spokenTexts, type Box, type RedactedArea } from './prepare-redaction.ts';
import { dictionariesIn, RemovedTexts } from './removed-texts.ts';

/**
 * Takes away what the engine leaves when it removes text and pixels: comments, links and fields that lay on the
 * redacted areas, the texts for screen readers on these pages, and whatever repeats the removed `texts` in the rest of
 * the file. Signatures, which name their signers and are broken by now, go as well. Pages that the engine couldn't redact are
 * replaced by their `pictures`.
 */
export async function cleanRedacted(
  pdf: Uint8Array,
  areas: RedactedArea[],
  texts: string[],
  pictures: PagePicture[] = [],
  compress?: (document: PDFDocument) => Promise<void>
): Promise<Uint8Array> {
  const document = await openPdf(pdf);
  for (const picture of pictures) await replaceByPicture(document, picture);
  markCompressedMetadata(document);
  const removed = new RemovedTexts(texts);
  const gone = new Set(document.getPages().flatMap((_page, index) => coveredOn(document, index, areas)));
  // A second copy of all that was typed into the form.
  if (gone.size) formOf(document.catalog)?.delete(named('XFA'));
  for (const widget of hiddenThatTell(document, removed)) gone.add(widget);
  removeAnnotations(document, gone);
  forgetSpokenTexts(document, areas);
  forgetSignatures(document);
  removed.forgetIn(document);
  joinDrawings(document);
  await compress?.(document);
  return savePdf(document);
}

/** Each marked page got drawings of its own. Those from which nothing was removed are one again: a letterhead may be large. */
function joinDrawings(document: PDFDocument) {
  const known = new Map<string, { reference: PDFObject; drawing: PDFRawStream }[]>();
  for (const dictionary of dictionariesIn(document)) {
    const drawings = dictionary.lookup(named('XObject'));
    if (!(drawings instanceof PDFDict)) continue;
    for (const [key, reference] of drawings.entries()) {
      const drawing = drawings.lookup(key);
      if (!(drawing instanceof PDFRawStream)) continue;
      const look = `${drawing.dict} ${drawing.contents.length}`;
      const alike = known.get(look) ?? [];
      const twin = alike.find(
        (other) =>
          other.drawing === drawing ||
          other.drawing.contents.every((byte, at) => byte === drawing.contents[at])
      );
      if (twin) drawings.set(key, twin.reference);
      else known.set(look, [...alike, { reference, drawing }]);
    }
  }
}

/** The names of the files that are attached to a document. Redaction leaves them alone. */
export async function attachedFiles(pdf: Uint8Array): Promise<string[]> {
  const { context } = await openPdf(pdf);
  const names = context
    .enumerateIndirectObjects()
    .flatMap(([, object]) =>
      object instanceof PDFDict && object.has(named('EF'))
        ? [textIn(object, 'UF') || textIn(object, 'F')]
        : []
    );
  return [...new Set(names)];
}

const overlap = (one: Box, other: Box) =>
  one[0] < other[2] && other[0] < one[2] && one[1] < other[3] && other[1] < one[3];

/** What lies on the areas of a page, with the windows of comments and their answers, which quote them. */
function coveredOn(document: PDFDocument, index: number, areas: RedactedArea[]) {
  const boxes = areas.filter(({ page }) => page === index + 1).map(({ box }) => box);
  const covered = new Set<PDFRef>();
  const annotations = annotationsOf(document, index);
  for (const { reference, dictionary } of annotations) {
    if (boxesOf(dictionary).some((own) => boxes.some((box) => overlap(own, box)))) covered.add(reference);
  }
  for (const { reference, dictionary } of annotations) {
    const about = ['Parent', 'IRT'].map((key) => dictionary.get(named(key)));
    if (about.some((other) => other instanceof PDFRef && covered.has(other))) covered.add(reference);
  }
  return [...covered];
}

const [hidden, notOnScreen] = [2, 32];
const isShown = ({ dictionary }: Annotation) =>
  ((numberIn(dictionary, 'F') ?? 0) & (hidden | notOnScreen)) === 0;

/** Fields and comments that nobody sees, but who looks into the file. */
function hiddenThatTell(document: PDFDocument, removed: RemovedTexts) {
  const annotations = document.getPages().flatMap((_page, index) => annotationsOf(document, index));
  const shown = new Set(annotations.filter(isShown).map(({ reference }) => reference));
  const fields = fieldsOf(document)
    .filter(({ widgets }) => !widgets.some(({ reference }) => shown.has(reference)))
    .filter(({ dictionary, widgets }) =>
      [dictionary, ...widgets.map((widget) => widget.dictionary)].some(removed.isToldBy)
    );
  const comments = annotations.filter(
    (annotation) => !isShown(annotation) && removed.isToldBy(annotation.dictionary)
  );
  return [...fields.flatMap(({ widgets }) => widgets), ...comments].map(({ reference }) => reference);
}

/** What screen readers say about redacted pages. */
function forgetSpokenTexts(document: PDFDocument, areas: RedactedArea[]) {
  if (!areas.length) return;
  const pages = new Set<unknown>(areas.map(({ page }) => document.getPage(page - 1).ref));
  for (const [, object] of document.context.enumerateIndirectObjects()) {
    if (!(object instanceof PDFDict) || !object.has(named('S')) || !object.has(named('K'))) continue;
    const own = object.get(named('Pg'));
    if (own !== undefined && !pages.has(own)) continue;
    for (const key of [...spokenTexts, 'T']) object.delete(named(key));
  }
}

function forgetSignatures(document: PDFDocument) {
  for (const { dictionary } of fieldsOf(document)) {
    if (nameIn(dictionary, 'FT') === 'Sig') dictionary.delete(named('V'));
  }
  for (const key of ['Perms', 'DSS']) document.catalog.delete(named(key));
}
