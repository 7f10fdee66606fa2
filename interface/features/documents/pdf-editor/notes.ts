import { PdfAnnotationSubtype, type PdfAnnotationObject } from '@embedpdf/models';
import type { TrackedAnnotation } from '@embedpdf/plugin-annotation/svelte';
import type { TextStyle } from '#documents/pdf/draw-free-text.ts';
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

/**
 * Does in `to` what the user did in `from` since it was as in `before`, and answers whether there was anything. `placeOf`
 * answers where a page stands now, or -1 where it is gone.
 */
export function repeatChanges(
  before: Notes,
  from: Viewer,
  to: Viewer,
  placeOf: (pageIndex: number) => number
) {
  const notes = notesOf(from);
  let hasChanges = false;
  for (const id of new Set([...before.keys(), ...notes.keys()])) {
    const [was, object] = [before.get(id)?.object, notes.get(id)?.object];
    if (was && object && isSame(was, object)) continue;
    hasChanges = true;
    const known = (was ?? object)!;
    const pageIndex = placeOf(known.pageIndex);
    if (pageIndex < 0) continue;
    const present = findNote(known, to, pageIndex);
    if (!object) {
      if (present) to.annotations.deleteAnnotation(pageIndex, present.id);
      continue;
    }
    const wanted = { ...object, id: present?.id ?? id, pageIndex };
    if (present?.type === PdfAnnotationSubtype.WIDGET && object.type === present.type)
      to.fields.setFormFieldValues(pageIndex, present, object.field);
    else if (present) to.annotations.updateAnnotation(pageIndex, present.id, wanted);
    // What was there before and isn't was removed by the change, where it was redacted for good.
    else if (!was) to.annotations.createAnnotation(pageIndex, wanted);
  }
  return hasChanges;
}

/** Many programs give no names to what they write, so that it gets another one with each opening. */
function findNote(known: PdfAnnotationObject, { annotations }: Viewer, pageIndex: number) {
  const present = annotations.getAnnotations({ pageIndex }).map(({ object }) => object);
  const isTwin = ({ type, rect }: PdfAnnotationObject) =>
    type === known.type && JSON.stringify(rect) === JSON.stringify(known.rect);
  return present.find(({ id }) => id === known.id) ?? present.find(isTwin);
}
