import { createEmitter, type Listener } from '@embedpdf/core';
import {
  isWidgetChecked,
  PDF_FORM_FIELD_FLAG as Flag,
  PDF_FORM_FIELD_TYPE as FieldType,
  PdfTaskHelper,
  type PdfDocumentObject,
  type PdfWidgetAnnoField,
  type PdfWidgetAnnoObject
} from '@embedpdf/models';
import { AnnotationPlugin } from '@embedpdf/plugin-annotation/svelte';
import {
  FormPlugin,
  FormPluginPackage,
  type FieldValueChangeEvent,
  type FormCapability
} from '@embedpdf/plugin-form/svelte';
import { HistoryPlugin } from '@embedpdf/plugin-history/svelte';
import { pdfEngine } from '#core/pdf-engine.ts';
import { changesAny, isSame, whenWritten } from './notes.ts';
import { keepName } from './viewer-engine.ts';

/** An answer in a form, as all places of its field show it. */
type Answer = {
  documentId: string;
  /** Where it was given. */
  id: string;
  places: PdfWidgetAnnoObject[];
};

/**
 * The viewer's forms. By themselves they show an answer, and know it as a step to undo, only once the engine has taken it: by
 * then the user may have done something else. Here it counts at once, and the engine hears of it by and by.
 */
export class Forms extends FormPlugin {
  /** Asked before fields are filled in; what was typed until a refusal is dropped. */
  mayFill: () => true | Promise<boolean> = () => true;
  onanswer = () => {};

  /** The newest answers that were given while the user is asked, by their places. */
  readonly #asked = new Map<string, () => void>();
  #asking?: Promise<void>;
  /** The newest answer of each field that the engine has yet to take. */
  readonly #untold = new Map<string, Answer>();
  /** What it couldn't take. */
  readonly #refused = new Map<string, { answer: Answer; reason: unknown }>();
  #work?: Promise<void>;
  readonly #taken = createEmitter<FieldValueChangeEvent>();
  /** The field into which the user types: all of its letters are one step. */
  #typed?: Answer & { before: PdfWidgetAnnoObject[] };

  constructor(...viewer: ConstructorParameters<typeof FormPlugin>) {
    super(...viewer);
    // Whatever became of one place of a field, the viewer by itself does to the others as a step of its own: each step back
    // would bring another, and answers that were given meanwhile would be lost.
    this['propagateFieldLevelChanges'] = (documentId: string, { id, field }: PdfWidgetAnnoObject) => {
      if (this.#placeOf(documentId, id)?.field !== field) return;
      for (const { annotationId } of this.getFieldSiblings(id, documentId)) {
        const place = this.#placeOf(documentId, annotationId);
        if (place && changesAny(place, { field }))
          this.#notesIn(documentId).syncAnnotationObject(annotationId, { field });
      }
    };
  }

  /** Until the user has said whether he fills in a signed document. */
  whenAllowed = async () => this.#asking;

  /** Fails for as long as a field shows what the engine can't take. */
  async whenTaken() {
    await this.#asking;
    await this.#work;
    // What stood in the way may be gone. A field that was deleted may come back, and needs its answer then.
    for (const [name, { answer }] of this.#refused)
      if (!this.#untold.has(name)) this.#untold.set(name, answer);
    if (this.#untold.size) await (this.#work ??= this.#tellAll());
    for (const { answer, reason } of this.#refused.values())
      if (answer.places.some((place) => this.#isShown(answer.documentId, place))) throw reason;
  }

  protected override buildCapability(): FormCapability {
    const forms = super.buildCapability();
    return {
      ...forms,
      forDocument: (documentId) => {
        const fields = forms.forDocument(documentId);
        return {
          ...fields,
          setFormFieldValues: (_page, { id }, field) => {
            this.#fill(id, () => this.#answer(documentId, id, field));
            return PdfTaskHelper.resolve(true);
          },
          deselectField: () => {
            this.#typed = undefined;
            fields.deselectField();
          },
          onFieldValueChange: (listener: Listener<FieldValueChangeEvent>) =>
            this.#taken.on((event) => {
              if (event.documentId === documentId) listener(event);
            })
        };
      }
    };
  }

  #fill(id: string, answer: () => void) {
    if (!this.#asking) {
      const isAllowed = this.mayFill();
      if (isAllowed === true) return answer();
      this.#asking = isAllowed.then((agreed) => {
        if (agreed) for (const given of this.#asked.values()) given();
        this.#asked.clear();
        this.#asking = undefined;
      });
    }
    this.#asked.set(id, answer);
  }

  #notesIn = (documentId: string) =>
    this.registry.getPlugin<AnnotationPlugin>(AnnotationPlugin.id)!.provides().forDocument(documentId);

  /** As it is shown now. */
  #placeOf = (documentId: string, id: string) =>
    this.#notesIn(documentId).getAnnotationById(id)?.object as PdfWidgetAnnoObject | undefined;

  #isShown = (documentId: string, { id }: PdfWidgetAnnoObject) => {
    const place = this.#notesIn(documentId).getAnnotationById(id);
    return Boolean(place) && place!.commitState !== 'deleted';
  };

  #answer(documentId: string, id: string, field: PdfWidgetAnnoField) {
    const before = this.getFieldGroup(id, documentId).flatMap(
      ({ annotationId }) => this.#placeOf(documentId, annotationId) ?? []
    );
    const places = before.map((place) => answered(place, field));
    if (areSame(before, places)) return;
    const steps = this.registry
      .getPlugin<HistoryPlugin>(HistoryPlugin.id)!
      .provides()
      .forDocument(documentId);
    const typed = this.#typed;
    if (typed?.documentId === documentId && typed.id === id) {
      typed.places = places;
      this.#show(typed);
      if (areSame(typed.before, places)) {
        // All of it was deleted again.
        steps.purgeByMetadata((answer) => answer === typed);
        this.#typed = undefined;
      }
    } else {
      const given = { documentId, id, places, before };
      const undo = () => this.#show({ ...given, places: before });
      steps.register({ execute: () => this.#show(given), undo, metadata: given }, Forms.id);
      this.#typed = field.type === FieldType.TEXTFIELD ? given : undefined;
    }
    this.onanswer();
  }

  #show({ documentId, id, places }: Answer) {
    const notes = this.#notesIn(documentId);
    for (const { id, field } of places) {
      // It may have got another name since.
      const place = this.#placeOf(documentId, id);
      if (place) notes.syncAnnotationObject(id, { field: answered(place, field).field });
    }
    const name = `${documentId} ${places[0]!.id}`;
    this.#untold.delete(name);
    this.#untold.set(name, { documentId, id, places });
    this.#work ??= this.#tellAll();
  }

  async #tellAll() {
    // What is filled in meanwhile comes behind the others, and has its turn as well.
    for (const [name, answer] of this.#untold) {
      this.#untold.delete(name);
      const { document } = this.getCoreDocument(answer.documentId) ?? {};
      if (!document) continue;
      try {
        await this.#tell(document, answer);
        this.#refused.delete(name);
      } catch (error) {
        if (!this.getCoreDocument(answer.documentId)) continue;
        if (!this.#refused.has(name)) console.error('[PdfEditor] A field was not filled in:', error);
        this.#refused.set(name, { answer, reason: error });
      }
    }
    this.#work = undefined;
  }

  async #tell(document: PdfDocumentObject, { documentId, id, places: told }: Answer) {
    const notes = this.#notesIn(documentId);
    // A box that comes back would bring its old tick after this one, and a new field may not be there yet.
    await whenWritten(notes);
    // They may have been moved since.
    const places = told.map((place) => this.#placeOf(documentId, place.id) ?? place);
    const shown = places.filter((place) => this.#isShown(documentId, place));
    // Of a place that went as quickly as it came the engine has never heard.
    const given = shown.find((place) => place.id === id) ?? shown[0] ?? places[0]!;
    const hasTicks = [FieldType.CHECKBOX, FieldType.RADIOBUTTON].includes(given.field.type);
    if (hasTicks) await tick(document, places);
    else await write(document, given);
    for (const page of document.pages) {
      const there = places.filter(({ pageIndex }) => pageIndex === page.index);
      if (!there.length) continue;
      const ids = there.map((place) => place.id);
      if (!hasTicks) await pdfEngine().regenerateWidgetAppearances(document, page, ids).toPromise();
      notes.invalidatePageAppearances(page.index);
      for (const widget of there)
        this.#taken.emit({ documentId, pageIndex: page.index, annotationId: widget.id, widget });
    }
  }

  protected override onDocumentClosed(documentId: string) {
    super.onDocumentClosed(documentId);
    for (const [name, { answer }] of this.#refused)
      if (answer.documentId === documentId) this.#refused.delete(name);
  }
}

const answered = (place: PdfWidgetAnnoObject, field: PdfWidgetAnnoField) => {
  const answer = { value: field.value, ...('options' in field && { options: field.options }) };
  return { ...place, field: { ...place.field, ...answer } } as PdfWidgetAnnoObject;
};

const areSame = (some: PdfWidgetAnnoObject[], others: PdfWidgetAnnoObject[]) =>
  some.every((place, at) => isSame(place, others[at]!));

/** As it says by itself, without a change of how it looks. */
const change = (document: PdfDocumentObject, place: PdfWidgetAnnoObject) =>
  pdfEngine()
    .updatePageAnnotation(document, document.pages[place.pageIndex]!, keepName(place), {
      regenerateAppearance: false
    })
    .toPromise();
const set = (document: PdfDocumentObject, place: PdfWidgetAnnoObject) =>
  pdfEngine().setFormFieldState(document, document.pages[place.pageIndex]!, place, place.field).toPromise();

async function write(document: PdfDocumentObject, place: PdfWidgetAnnoObject) {
  const { field } = place;
  const isOpen = field.type === FieldType.COMBOBOX && !field.options.some(({ isSelected }) => isSelected);
  // By itself the engine takes no choice away.
  if (isOpen) await change(document, { ...place, field: { ...field, options: [] } });
  else await set(document, place);
}

/** By itself the engine takes a tick from the touched box only, and never from radio buttons. */
async function tick(document: PdfDocumentObject, boxes: PdfWidgetAnnoObject[]) {
  const ticked = boxes.find(isWidgetChecked);
  if (ticked) {
    await set(document, ticked);
    return;
  }
  const plain = boxes.map((box) => {
    const flag = box.field.flag & ~(Flag.BUTTON_RADIO | Flag.BUTTON_NOTOGGLETOOFF);
    return { ...box, field: { ...box.field, type: FieldType.CHECKBOX, flag, value: 'Off' } } as typeof box;
  });
  const isRadio = boxes[0]!.field.type === FieldType.RADIOBUTTON;
  // Asked for at once: in between, somebody could make them radio buttons again.
  await Promise.all([
    isRadio && change(document, plain[0]!),
    ...plain.map((box) => set(document, box)),
    isRadio && change(document, boxes[0]!)
  ]);
}

export const FormsPackage: typeof FormPluginPackage = {
  ...FormPluginPackage,
  create: (registry, config) => new Forms(Forms.id, registry, config)
};
