import {
  isWidgetChecked,
  PdfAnnotationSubtype,
  PdfErrorCode,
  PdfTaskHelper,
  type AnnotationCreateContext,
  type PdfAnnotationObject,
  type PdfDocumentObject,
  type PdfEngine,
  type PdfErrorReason,
  type PdfPageObject,
  type PdfStampAnnoObject,
  type PdfTask,
  type PdfWidgetAnnoObject
} from '@embedpdf/models';
import { AnnotationPluginPackage, type TrackedAnnotation } from '@embedpdf/plugin-annotation/svelte';
import { pdfEngine } from '#core/pdf-engine.ts';
import { isBegun } from './text-styles.ts';

type Drawing = AnnotationCreateContext<PdfStampAnnoObject>;

/** The engine as the viewer uses it, which knows what it was told of each note. */
export class ViewerEngine {
  readonly #engine = pdfEngine();
  /** Each note as the engine was last told, by its document and name; nothing where it is gone. */
  readonly #told = new Map<string, PdfAnnotationObject | undefined>();
  readonly #refused = new Map<string, PdfErrorReason>();
  /** How pictures look: the viewer by itself brings a deleted one back as an empty frame. */
  readonly #pictures = new Map<string, Drawing>();
  /** Deleted fields. */
  readonly #fields = new Map<string, PdfWidgetAnnoObject>();

  readonly #remove: PdfEngine['removePageAnnotation'] = (document, page, annotation) => {
    if (annotation.type === PdfAnnotationSubtype.WIDGET) return this.#removeField(document, page, annotation);
    if (annotation.type === PdfAnnotationSubtype.STAMP)
      this.#engine.exportAnnotationAppearanceAsPdf(document, page, annotation).wait(
        (data) => this.#pictures.set(annotation.id, { data }),
        () => {}
      );
    this.#told.set(nameOf(document.id, annotation.id), undefined);
    return this.#heard(document, annotation, this.#engine.removePageAnnotation(document, page, annotation));
  };

  readonly #create: PdfEngine['createPageAnnotation'] = (document, page, annotation, context) => {
    if (annotation.type === PdfAnnotationSubtype.WIDGET) return this.#createField(document, page, annotation);
    if (context) this.#pictures.set(annotation.id, context as Drawing);
    const created = PdfTaskHelper.create<string>();
    const create = () =>
      this.#engine
        .createPageAnnotation(
          document,
          page,
          annotation,
          context ?? (this.#pictures.get(annotation.id) as typeof context)
        )
        .wait(
          (id) => created.resolve(id),
          (error) => created.fail(error)
        );
    // What was deleted and brought back may be there still.
    this.#remove(document, page, annotation).wait(
      () => (isBegun(annotation) ? created.resolve(annotation.id) : create()),
      (error) => created.fail(error)
    );
    this.#told.set(nameOf(document.id, annotation.id), annotation);
    return this.#heard(document, annotation, created);
  };

  /**
   * The engine would bring a deleted field back as another one, without its tick and outside of its group. So it keeps it,
   * beside the page, and the file is written without it.
   */
  #removeField(document: PdfDocumentObject, page: PdfPageObject, field: PdfWidgetAnnoObject) {
    this.#told.set(nameOf(document.id, field.id), undefined);
    this.#fields.set(field.id, field);
    const { size } = field.rect;
    const away = { origin: { x: -9000, y: -9000 }, size };
    return this.#heard(document, field, taskOf(this.#place(document, page, { ...field, rect: away })));
  }

  #createField(document: PdfDocumentObject, page: PdfPageObject, field: PdfWidgetAnnoObject) {
    this.#told.set(nameOf(document.id, field.id), field);
    const create = async () => {
      if (!(await this.#place(document, page, field)))
        await this.#engine.createPageAnnotation(document, page, field).toPromise();
      // Meanwhile another box of its group may have been ticked.
      if (isWidgetChecked(field))
        await this.#engine.setFormFieldState(document, page, field, field.field).toPromise();
      return field.id;
    };
    return this.#heard(document, field, taskOf(create()));
  }

  /** Answers whether there is such a field. */
  async #place(document: PdfDocumentObject, page: PdfPageObject, { id, rect }: PdfWidgetAnnoObject) {
    // Of a kind that it doesn't know the engine changes the place alone, and calls that a failure.
    const unknown = { id, rect, type: PdfAnnotationSubtype.UNKNOWN } as PdfAnnotationObject;
    try {
      return await this.#engine.updatePageAnnotation(document, page, unknown).toPromise();
    } catch (error) {
      const { code } = (error as { reason: PdfErrorReason }).reason;
      if (code === PdfErrorCode.CantSetAnnotContent) return true;
      if (code === PdfErrorCode.NotFound) return false;
      throw error;
    }
  }

  /** The names of what the user has taken from the pages. */
  deletedIn = (documentId: string) =>
    new Set(
      [...this.#told]
        .filter(([name, note]) => !note && name.startsWith(documentId))
        .map(([name]) => name.slice(documentId.length + 1))
    );

  readonly #update: PdfEngine['updatePageAnnotation'] = (document, page, annotation, options) => {
    this.#told.set(nameOf(document.id, annotation.id), annotation);
    if (isBegun(annotation)) return PdfTaskHelper.resolve(true);
    const told = annotation.type === PdfAnnotationSubtype.WIDGET ? keepName(annotation) : annotation;
    const updated = this.#engine.updatePageAnnotation(document, page, told, options);
    return this.#heard(document, annotation, updated);
  };

  /** Where a page can't be read, the viewer by itself would never say that it is done. */
  readonly #readAll: PdfEngine['getAllAnnotations'] = (document) => {
    const read = PdfTaskHelper.create<Record<number, PdfAnnotationObject[]>>();
    this.#engine.getAllAnnotations(document).wait(
      (notes) => read.resolve(notes),
      () => read.resolve({})
    );
    // It asks for nothing but the answer.
    return read as unknown as ReturnType<PdfEngine['getAllAnnotations']>;
  };

  readonly forViewer = Object.assign(Object.create(this.#engine) as PdfEngine, {
    getAllAnnotations: this.#readAll,
    removePageAnnotation: this.#remove,
    createPageAnnotation: this.#create,
    updatePageAnnotation: this.#update
  });

  #heard<Result>({ id }: PdfDocumentObject, annotation: PdfAnnotationObject, task: PdfTask<Result>) {
    const name = nameOf(id, annotation.id);
    task.wait(
      () => this.#refused.delete(name),
      ({ reason }) => this.#refused.set(name, reason)
    );
    return task;
  }

  /** Fails for as long as a page shows what the engine couldn't take. */
  checkTaken(documentId: string) {
    for (const [name, reason] of this.#refused) if (name.startsWith(documentId)) throw reason;
  }

  #knows(documentId: string, id: string, note?: TrackedAnnotation) {
    return (
      this.#told.get(nameOf(documentId, id)) === (note?.commitState === 'deleted' ? undefined : note?.object)
    );
  }

  /**
   * The viewer's notes. By itself it holds for written what was changed again while the engine was busy with it, and for gone
   * what was brought back while the engine deleted it. A field's name is no step to undo, so that one of before would come back
   * with any other step.
   */
  readonly notes: typeof AnnotationPluginPackage = {
    ...AnnotationPluginPackage,
    reducer: (state, action) => {
      const { reducer } = AnnotationPluginPackage;
      if (action.type === 'ANNOTATION/PURGE_ANNOTATION') {
        const { documentId, uid } = action.payload;
        const isGone = state.documents[documentId]?.byUid[uid]?.commitState === 'deleted';
        return isGone ? reducer(state, action) : state;
      }
      if (action.type === 'ANNOTATION/PATCH_ANNOTATION') {
        const { documentId, id, patch } = action.payload;
        const known = state.documents[documentId]?.byUid[id]?.object;
        return reducer(state, { ...action, payload: { ...action.payload, patch: named(patch, known) } });
      }
      if (action.type === 'ANNOTATION/CREATE_ANNOTATION') {
        const { documentId, annotation } = action.payload;
        const { id } = annotation;
        const known = state.documents[documentId]?.byUid[id]?.object ?? this.#fields.get(id);
        const payload = { ...action.payload, annotation: named(annotation, known) };
        return reducer(state, { ...action, payload });
      }
      if (action.type !== 'ANNOTATION/COMMIT') return reducer(state, action);
      const { documentId, committedUids } = action.payload;
      const notes = state.documents[documentId]?.byUid ?? {};
      const written = committedUids.filter((id: string) => this.#knows(documentId, id, notes[id]));
      return reducer(state, { ...action, payload: { documentId, committedUids: written } });
    }
  };
}

/** With the name that the field got last. */
function named<Change extends Partial<PdfAnnotationObject>>(change: Change, known?: PdfAnnotationObject) {
  const [to, last] = [change, known].map((one) => (one as Partial<PdfWidgetAnnoObject> | undefined)?.field);
  if (!to || !last) return change;
  return { ...change, field: { ...to, name: last.name, fieldObjectId: last.fieldObjectId } };
}

/** Told its name, the engine would put those of its groups before it once more. */
export const keepName = (widget: PdfWidgetAnnoObject): PdfWidgetAnnoObject => ({
  ...widget,
  field: { ...widget.field, name: '' }
});

/** As the viewer waits for it. */
function taskOf<Result>(work: Promise<Result>): PdfTask<Result> {
  const task = PdfTaskHelper.create<Result>();
  work.then(
    (result) => task.resolve(result),
    (error: { reason: PdfErrorReason }) => task.reject(error.reason)
  );
  return task;
}

const nameOf = (documentId: string, id: string) => `${documentId} ${id}`;
