import { PdfAnnotationSubtype, type PdfAnnotationObject, type PdfWidgetAnnoObject } from '@embedpdf/models';
import type { TrackedAnnotation } from '@embedpdf/plugin-annotation/svelte';
import type { TextStyle } from '#documents/pdf/draw-free-text.ts';
import type { PageMark } from './page-marks.ts';
import { isBegun, styleOf } from './text-styles.ts';
import type { Viewer } from './viewer.ts';

/** All that lies on the pages at one moment, by its names. The viewer changes none of it, but puts another in its place. */
export type Notes = ReadonlyMap<string, TrackedAnnotation>;

export const notesOf = ({ annotations }: Viewer): Notes =>
  new Map(
    annotations
      .getAnnotations()
      .filter(({ commitState, object }) => commitState !== 'deleted' && !isBegun(object))
      .map((note) => [note.object.id, note])
  );

/** Until the engine knows all that the user has drawn, changed and taken away. */
export async function whenWritten(annotations: Viewer['annotations']) {
  // While an earlier change is being written, it answers at once.
  while (annotations.getState().hasPendingChanges) {
    await annotations.commit().toPromise();
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
}

/**
 * Who changed it last is told also where the change was taken back, and a mere touch of a handle shifts the note by less than
 * a billionth of a point.
 */
const describe = (annotation: PdfAnnotationObject) =>
  JSON.stringify({ ...annotation, author: '' }, (_name, value: unknown) =>
    typeof value === 'number' ? Math.round(value * 1000) / 1000 : value
  );
export const isSame = (one: PdfAnnotationObject, other: PdfAnnotationObject) =>
  one === other || describe(one) === describe(other);
export const changesAny = (annotation: PdfAnnotationObject, patch: Partial<PdfAnnotationObject>) =>
  !isSame(annotation, { ...annotation, ...patch } as PdfAnnotationObject);

export const areSame = (some: Notes, others: Notes) =>
  some.size === others.size &&
  [...some].every(([id, { object }]) => {
    const other = others.get(id)?.object;
    return other !== undefined && isSame(object, other);
  });

/** How the texts are written that were typed or changed since; those of other programs keep their own drawing. */
export function stylesOf(notes: Notes, before: Notes) {
  const styles: Record<string, TextStyle> = {};
  for (const [id, { object, dictMode }] of notes) {
    const known = before.get(id);
    // What was only moved keeps its drawing, too.
    const isTyped = object.type === PdfAnnotationSubtype.FREETEXT && dictMode;
    if (isTyped && !(known && isSame(known.object, object))) styles[id] = styleOf(object);
  }
  return styles;
}

/** What the user did to a note, wherever its page stands by now: it came where it wasn't, or went where nothing is left. */
export type Change = { page: PageMark; was?: PdfAnnotationObject; object?: PdfAnnotationObject };

export const changesBetween = (before: Notes, now: Notes, pages: PageMark[]): Change[] =>
  [...new Set([...before.keys(), ...now.keys()])]
    .map((id) => ({ was: before.get(id)?.object, object: now.get(id)?.object }))
    .filter(({ was, object }) => !was || !object || !isSame(was, object))
    .map((change) => ({ ...change, page: pages[(change.was ?? change.object)!.pageIndex]! }));

/** As if the user had done both at once. */
export function joinChanges(first: Change[], later: Change[]) {
  const joined = new Map(first.map((change) => [(change.was ?? change.object)!.id, change]));
  for (const change of later) {
    const { id } = (change.was ?? change.object)!;
    const known = joined.get(id);
    joined.set(id, known?.object && change.object ? { ...change, was: known.was } : change);
  }
  return [...joined.values()];
}

/** Does again what the user did on other pages. What he did on those that aren't among these is left out. */
export function repeatChanges(changes: Change[], to: Viewer, pages: PageMark[]) {
  for (const { page, was, object } of changes) {
    const pageIndex = pages.indexOf(page);
    if (pageIndex < 0) continue;
    const present = findNote((was ?? object)!, to, pageIndex);
    if (!object) {
      if (present) to.annotations.deleteAnnotation(pageIndex, present.id);
      continue;
    }
    const wanted = { ...object, id: present?.id ?? object.id, pageIndex };
    if (present && isField(present) && isField(object)) {
      const { rect, field } = object;
      if (was && designOf(was) !== designOf(object))
        to.annotations.updateAnnotation(pageIndex, present.id, { rect, field } as object);
      to.fields.setFormFieldValues(pageIndex, present, field);
    } else if (present) to.annotations.updateAnnotation(pageIndex, present.id, wanted);
    // What was there before and isn't was removed by the change, where it was redacted for good.
    else if (!was) to.annotations.createAnnotation(pageIndex, wanted);
  }
}

const isField = (note: PdfAnnotationObject): note is PdfWidgetAnnoObject =>
  note.type === PdfAnnotationSubtype.WIDGET;

/** What isn't an answer. */
const designOf = (note: PdfAnnotationObject) => {
  const { rect, field } = note as PdfWidgetAnnoObject;
  return JSON.stringify([rect, field.flag, 'options' in field && field.options.map(({ label }) => label)]);
};

/** Many programs give no names to what they write, so that it gets another one with each opening. */
function findNote(known: PdfAnnotationObject, { annotations }: Viewer, pageIndex: number) {
  const present = annotations
    .getAnnotations({ pageIndex })
    .filter(({ commitState }) => commitState !== 'deleted')
    .map(({ object }) => object);
  const isTwin = ({ type, rect }: PdfAnnotationObject) =>
    type === known.type && JSON.stringify(rect) === JSON.stringify(known.rect);
  return present.find(({ id }) => id === known.id) ?? present.find(isTwin);
}
