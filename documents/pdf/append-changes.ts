import { PDFDict, PDFDocument, PDFObjectCopier, PDFRef } from '@cantoo/pdf-lib';
import { lookOf } from './annotation-look.ts';
import { drawTexts, type Edited } from './draw-free-text.ts';
import type { PdfFonts } from './letters.ts';
import {
  annotationsOf,
  fieldsOf,
  listFields,
  named,
  nameIn,
  numberIn,
  openPdf,
  removeFields,
  take,
  textIn,
  valueOf,
  type Annotation,
  type Field
} from './pdf-objects.ts';

/** Pages were changed, which can't be added to a signed file. */
export class NotAppendable extends Error {}

/**
 * The original with the annotations and field values of its edited copy written behind it. The old bytes stay as they
 * are, and with them the signatures; the PDF engine would write the whole file anew. Without `mayAnnotate` only answers in
 * its form and marks for redaction are taken over.
 */
export async function appendChanges(
  original: Uint8Array,
  edited: Uint8Array,
  fonts: PdfFonts,
  { mayAnnotate = true, ...typed }: Omit<Edited, 'before'> & { mayAnnotate?: boolean } = {}
): Promise<Uint8Array> {
  const to = await PDFDocument.load(original, { forIncrementalUpdate: true, updateMetadata: false });
  const from = await openPdf(edited);
  if (from.getPageCount() !== to.getPageCount()) throw new NotAppendable('The pages were changed');
  await drawTexts(from, fonts, { ...typed, before: async () => to });
  await from.flush();

  const copier = PDFObjectCopier.for(from.context, to.context);
  const present = fieldsOf(to);
  const hasChanges = [
    copyAnnotations(from, to, copier, mayAnnotate),
    copyFields(from, present, copier, mayAnnotate)
  ].some(Boolean);
  return hasChanges ? to.commit() : original;
}

function copyAnnotations(from: PDFDocument, to: PDFDocument, copier: PDFObjectCopier, mayAnnotate: boolean) {
  const mayChange = ({ dictionary }: Annotation) => mayAnnotate || nameIn(dictionary, 'Subtype') === 'Redact';
  const gone = new Set(mayAnnotate ? deletedPlaces(from, to) : []);
  const known = new Set(fieldsOf(to).flatMap(({ widgets }) => widgets.map(({ reference }) => reference)));
  const newFields = new Map(
    fieldsOf(from)
      .filter(({ widgets }) => !widgets.some(({ reference }) => known.has(reference)))
      .filter(({ dictionary }) => !dictionary.has(named('Parent')))
      .flatMap((field) => field.widgets.map(({ reference }) => [reference, field] as const))
  );
  const added = new Set<PDFRef>();
  let hasChanges = false;
  for (const [index, page] of to.getPages().entries()) {
    const present = annotationsOf(to, index);
    const wanted = annotationsOf(from, index)
      .filter(mayChange)
      .filter(
        ({ reference, dictionary }) => nameIn(dictionary, 'Subtype') !== 'Widget' || newFields.has(reference)
      );
    const left = new Map(wanted.map((annotation) => [annotation, versionOf(annotation)]));
    const kept = present.filter((annotation) => {
      const { reference, dictionary } = annotation;
      if (gone.has(reference)) return false;
      if (!mayChange(annotation) || ['Widget', 'Popup'].includes(nameIn(dictionary, 'Subtype'))) return true;
      const version = versionOf(annotation);
      const twin = [...left].find(([, other]) => other === version)?.[0];
      return twin !== undefined && left.delete(twin);
    });
    const fresh = [...left.keys()].filter(({ dictionary }) => nameIn(dictionary, 'Subtype') !== 'Popup');
    if (kept.length === present.length && !fresh.length) continue;

    hasChanges = true;
    const copies = fresh.map(({ reference, dictionary }) => {
      // These lead to the page, which is there already.
      for (const key of ['P', 'Popup', 'StructParent']) dictionary.delete(named(key));
      const copy = copier.copy(reference);
      to.context.lookup(copy, PDFDict).set(named('P'), page.ref);
      const field = newFields.get(reference);
      if (field) added.add(copier.copy(field.reference));
      return copy;
    });
    page.node.set(named('Annots'), to.context.obj([...kept.map(({ reference }) => reference), ...copies]));
  }
  removeFields(to, gone);
  if (added.size) listFields(to, [...added]);
  return hasChanges;
}

/** Where fields lay before. The signatures stay. */
function deletedPlaces(from: PDFDocument, to: PDFDocument) {
  const onPages = (document: PDFDocument) =>
    document.getPageIndices().flatMap((page) => annotationsOf(document, page).map((one) => one.reference));
  const [before, left] = [onPages(to), onPages(from)].map((references) => new Set(references));
  return fieldsOf(to)
    .filter(({ dictionary }) => nameIn(dictionary, 'FT') !== 'Sig')
    .flatMap(({ widgets }) => widgets.map(({ reference }) => reference))
    .filter((reference) => before!.has(reference) && !left!.has(reference));
}

/** Texts name their fonts in their style. */
const versionOf = ({ dictionary }: Annotation) => lookOf(dictionary) + textIn(dictionary, 'DS');

/** What whoever designs a form may change of a field that is there. */
const designOf = ({ name, dictionary, widgets }: Field) =>
  [
    name,
    numberIn(dictionary, 'Ff') ?? 0,
    dictionary.lookup(named('Opt')),
    ...widgets.map((widget) => lookOf(widget.dictionary))
  ].join('|');

/** Takes over what was typed, ticked or chosen, and what else became of the fields. */
function copyFields(from: PDFDocument, present: Field[], copier: PDFObjectCopier, mayAnnotate: boolean) {
  const edited = new Map(
    fieldsOf(from).flatMap((field) => field.widgets.map(({ reference }) => [reference, field] as const))
  );
  let hasChanges = false;
  for (const field of present) {
    const twin = field.widgets.map(({ reference }) => edited.get(reference)).find((one) => one);
    if (!twin || nameIn(field.dictionary, 'FT') === 'Sig') continue;
    const isOther = mayAnnotate && designOf(twin) !== designOf(field);
    if (!isOther && valueOf(twin) === valueOf(field)) continue;
    hasChanges = true;
    for (const key of ['V', 'I', 'RV', 'Ff', ...(isOther ? ['T', 'Opt'] : [])])
      take(key, twin.dictionary, field.dictionary, copier);
    field.widgets.forEach(({ reference, dictionary }) => {
      const source = twin.widgets.find((widget) => widget.reference === reference)?.dictionary;
      if (!source) return;
      if (isOther) take('Rect', source, dictionary, copier);
      take('AS', source, dictionary, copier);
      // Ticks have a drawing for each state already.
      if (isOther || !source.has(named('AS'))) take('AP', source, dictionary, copier);
    });
  }
  return hasChanges;
}
