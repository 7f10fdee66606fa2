import {
  isWidgetChecked,
  PDF_FORM_FIELD_FLAG as Flag,
  PDF_FORM_FIELD_TYPE as FieldType,
  PdfAnnotationSubtype,
  PdfTaskHelper,
  type AnnotationCreateContext,
  type PdfAnnotationObject,
  type PdfDocumentObject,
  type PdfEngine,
  type PdfErrorReason,
  type PdfPageObject,
  type PdfStampAnnoObject,
  type PdfTask,
  type PdfWidgetAnnoField,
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

  readonly #remove: PdfEngine['removePageAnnotation'] = (document, page, annotation) => {
    if (annotation.type === PdfAnnotationSubtype.STAMP)
      this.#engine.exportAnnotationAppearanceAsPdf(document, page, annotation).wait(
        (data) => this.#pictures.set(annotation.id, { data }),
        () => {}
      );
    this.#told.set(nameOf(document.id, annotation.id), undefined);
    return this.#heard(document, annotation, this.#engine.removePageAnnotation(document, page, annotation));
  };

  readonly #create: PdfEngine['createPageAnnotation'] = (document, page, annotation, context) => {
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

  readonly #update: PdfEngine['updatePageAnnotation'] = (document, page, annotation, options) => {
    this.#told.set(nameOf(document.id, annotation.id), annotation);
    if (isBegun(annotation)) return PdfTaskHelper.resolve(true);
    const told = annotation.type === PdfAnnotationSubtype.WIDGET ? keepName(annotation) : annotation;
    const updated = this.#engine.updatePageAnnotation(document, page, told, options);
    return this.#heard(document, annotation, updated);
  };

  #lastTick: Promise<unknown> = Promise.resolve();
  /** Boxes are ticked one after the other, since taking a tick away needs several steps. */
  readonly #tick: PdfEngine['setFormFieldState'] = (document, page, widget, field) => {
    // By itself the engine takes no choice away.
    if (field.type === FieldType.COMBOBOX && !field.options.some(({ isSelected }) => isSelected)) {
      const open = keepName({ ...widget, field: { ...field, options: [] } });
      return this.#engine.updatePageAnnotation(document, page, open, { regenerateAppearance: false });
    }
    if (!hasTicks(widget)) return this.#engine.setFormFieldState(document, page, widget, field);
    // Where a group lists its answers apart, the engine would take away the tick alone, and keep the answer.
    const keepsAnswer = 'options' in field && field.options.length > 0;
    const isTicked = keepsAnswer || (field.value !== '' && field.value !== 'Off');
    const done = PdfTaskHelper.create<boolean>();
    const tick = this.#lastTick.then(async () => {
      if (isTicked) await this.#engine.setFormFieldState(document, page, widget, field).toPromise();
      else await this.#untick(document, page, field);
    });
    this.#lastTick = tick.catch(() => {});
    tick.then(
      () => done.resolve(true),
      ({ reason }: { reason: PdfErrorReason }) => done.reject(reason)
    );
    return done;
  };

  /** By itself the engine looks for the tick in one box of a group only, and never takes one from radio buttons. */
  async #untick(document: PdfDocumentObject, first: PdfPageObject, { name }: PdfWidgetAnnoField) {
    let page = first;
    let widget: PdfWidgetAnnoObject | undefined;
    // The boxes of a group may stand on several pages.
    for (page of new Set([first, ...document.pages])) {
      const widgets = await this.#engine.getPageAnnoWidgets(document, page).toPromise();
      widget = widgets.find((one) => one.field.name === name && isWidgetChecked(one));
      if (widget) break;
    }
    if (!widget) return;
    const { field } = widget;
    const flag = field.flag & ~(Flag.BUTTON_RADIO | Flag.BUTTON_NOTOGGLETOOFF);
    const box = { ...widget, field: { ...field, type: FieldType.CHECKBOX, flag } } as PdfWidgetAnnoObject;
    const change = (to: PdfWidgetAnnoObject) =>
      this.#engine
        .updatePageAnnotation(document, page, keepName(to), { regenerateAppearance: false })
        .toPromise();
    const isRadio = field.type === FieldType.RADIOBUTTON;
    if (isRadio) await change(box);
    await this.#engine
      .setFormFieldState(document, page, box, { ...box.field, value: 'Off' } as PdfWidgetAnnoField)
      .toPromise();
    if (isRadio) await change(widget);
  }

  /** How many steps the engine has yet to do so that fields hold what they should. */
  #filling = 0;
  readonly #fill =
    <Subject extends unknown[], Result>(step: (...subject: Subject) => PdfTask<Result>) =>
    (...subject: Subject) => {
      const task = step.apply(this.#engine, subject);
      const end = () => void (this.#filling -= 1);
      this.#filling += 1;
      task.wait(end, end);
      return task;
    };

  readonly forViewer = Object.assign(Object.create(this.#engine) as PdfEngine, {
    removePageAnnotation: this.#remove,
    createPageAnnotation: this.#create,
    updatePageAnnotation: this.#update,
    setFormFieldState: this.#fill(this.#tick),
    regenerateWidgetAppearances: this.#fill(this.#engine.regenerateWidgetAppearances)
  });

  /** Answers that are taken back, or come again, reach the engine by and by. */
  async whenFilled() {
    while (this.#filling > 0) await new Promise((resolve) => setTimeout(resolve, 10));
  }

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
   * what was brought back while the engine deleted it.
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
      if (action.type !== 'ANNOTATION/COMMIT') return reducer(state, action);
      const { documentId, committedUids } = action.payload;
      const notes = state.documents[documentId]?.byUid ?? {};
      const written = committedUids.filter((id: string) => this.#knows(documentId, id, notes[id]));
      return reducer(state, { ...action, payload: { documentId, committedUids: written } });
    }
  };
}

const hasTicks = ({ field }: PdfWidgetAnnoObject) =>
  field.type === FieldType.CHECKBOX || field.type === FieldType.RADIOBUTTON;

/** Told its name, the engine would put those of its groups before it once more. */
const keepName = (widget: PdfWidgetAnnoObject): PdfWidgetAnnoObject => ({
  ...widget,
  field: { ...widget.field, name: '' }
});

const nameOf = (documentId: string, id: string) => `${documentId} ${id}`;
