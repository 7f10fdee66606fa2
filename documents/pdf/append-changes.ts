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
  openPdf,
  take,
  textIn,
  unlistFields,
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
  const hasChanges = [copyAnnotations(from, to, copier, mayAnnotate), copyFields(from, to, copier)].some(
    Boolean
  );
  return hasChanges ? to.commit() : original;
}

function copyAnnotations(from: PDFDocument, to: PDFDocument, copier: PDFObjectCopier, mayAnnotate: boolean) {
  const mayChange = ({ dictionary }: Annotation) => mayAnnotate || nameIn(dictionary, 'Subtype') === 'Redact';
  const knownFields = new Set(fieldsOf(to).map(({ name }) => name));
  const newFields = new Map(
    fieldsOf(from)
      .filter(({ name, dictionary }) => !knownFields.has(name) && !dictionary.has(named('Parent')))
      .flatMap((field) => field.widgets.map(({ reference }) => [reference, field] as const))
  );
  const added = new Set<PDFRef>();
  const deleted = mayAnnotate ? deletedFields(from, to) : [];
  const gone = new Set(deleted.flatMap(({ widgets }) => widgets.map(({ reference }) => reference)));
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
  unlistFields(to, deleted);
  if (added.size) listFields(to, [...added]);
  return hasChanges;
}

/** The engine takes a field off its page, but leaves it in the form; one that is brought back is another of the same name. */
function deletedFields(from: PDFDocument, to: PDFDocument) {
  const onPages = (document: PDFDocument) =>
    new Set(
      document.getPageIndices().flatMap((page) => annotationsOf(document, page).map((one) => one.reference))
    );
  const [before, left] = [onPages(to), onPages(from)];
  const isOn = (references: Set<PDFRef>, { widgets }: Field) =>
    widgets.some(({ reference }) => references.has(reference));
  const names = new Set(
    fieldsOf(from)
      .filter((field) => isOn(left, field))
      .map(({ name }) => name)
  );
  return fieldsOf(to).filter(
    (field) =>
      nameIn(field.dictionary, 'FT') !== 'Sig' &&
      isOn(before, field) &&
      !isOn(left, field) &&
      !names.has(field.name)
  );
}

/** Texts name their fonts in their style. */
const versionOf = ({ dictionary }: Annotation) => lookOf(dictionary) + textIn(dictionary, 'DS');

const valueOf = ({ dictionary, widgets }: Field) =>
  [
    textIn(dictionary, 'V') || nameIn(dictionary, 'V') || (dictionary.lookup(named('V'))?.toString() ?? ''),
    ...widgets.map((widget) => nameIn(widget.dictionary, 'AS'))
  ].join('|');

/** Takes over what was typed, ticked or chosen. */
function copyFields(from: PDFDocument, to: PDFDocument, copier: PDFObjectCopier) {
  const edited = new Map(fieldsOf(from).map((field) => [field.name, field]));
  let hasChanges = false;
  for (const field of fieldsOf(to)) {
    const twin = edited.get(field.name);
    if (!twin || nameIn(field.dictionary, 'FT') === 'Sig' || valueOf(twin) === valueOf(field)) continue;
    hasChanges = true;
    take('V', twin.dictionary, field.dictionary, copier);
    take('I', twin.dictionary, field.dictionary, copier);
    take('RV', twin.dictionary, field.dictionary, copier);
    take('Ff', twin.dictionary, field.dictionary, copier);
    field.widgets.forEach(({ dictionary }, at) => {
      const source = twin.widgets[at]?.dictionary;
      if (!source) return;
      take('AS', source, dictionary, copier);
      // Ticks have a drawing for each state already.
      if (!source.has(named('AS'))) take('AP', source, dictionary, copier);
    });
  }
  return hasChanges;
}
