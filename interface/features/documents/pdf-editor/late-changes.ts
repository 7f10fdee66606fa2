import {
  PdfAnnotationSubtype,
  type AnnotationCreateContext,
  type PdfAnnotationObject
} from '@embedpdf/models';
import type { Viewer } from './viewer.ts';

type Change = {
  /** As it was in the file that was read. */
  was: PdfAnnotationObject;
  isNew: boolean;
  context?: AnnotationCreateContext<PdfAnnotationObject>;
};

/** What the user did on the pages after the file was read. The file that takes its place gets it as well. */
export class LateChanges {
  readonly #changes = new Map<string, Change>();

  get any() {
    return this.#changes.size > 0;
  }

  note(was: PdfAnnotationObject, isNew = false, context?: Change['context']) {
    const known = this.#changes.get(was.id);
    this.#changes.set(was.id, {
      was: known?.was ?? was,
      isNew: isNew || known?.isNew === true,
      context: context ?? known?.context
    });
  }

  /** They are in the file now, except for a text that is still being written. */
  forget(written?: string) {
    for (const id of this.#changes.keys()) if (id !== written) this.#changes.delete(id);
  }

  /** `placeOf` answers where a page stands now, or -1 where it is gone. */
  repeat(from: Viewer, to: Viewer, placeOf: (pageIndex: number) => number) {
    for (const [id, { was, isNew, context }] of this.#changes) {
      const { object, commitState } = from.annotations.getAnnotationById(id) ?? {};
      const present = to.annotations.getAnnotationById(id)?.object ?? twinOf(was, to, placeOf(was.pageIndex));
      const place = present?.pageIndex ?? placeOf(was.pageIndex);
      if (!object || commitState === 'deleted') {
        if (present) to.annotations.deleteAnnotation(place, present.id);
        continue;
      }
      const wanted = { ...object, id: present?.id ?? id, pageIndex: place };
      const isField = present?.type === PdfAnnotationSubtype.WIDGET && object.type === present.type;
      if (isField && present.field.value !== object.field.value)
        to.fields.setFormFieldValues(place, present, object.field);
      else if (present) to.annotations.updateAnnotation(place, present.id, wanted);
      else if (isNew && place >= 0) to.annotations.createAnnotation(place, wanted, context);
    }
  }
}

/** Many programs give no names to what they write, so that it gets another one with each opening. */
const twinOf = (was: PdfAnnotationObject, { annotations }: Viewer, pageIndex: number) =>
  annotations
    .getAnnotations({ pageIndex })
    .map(({ object }) => object)
    .find(({ type, rect }) => type === was.type && JSON.stringify(rect) === JSON.stringify(was.rect));
