import type { PdfAnnotationObject, PdfDocumentObject } from '@embedpdf/models';
import type { AnnotationEvent } from '@embedpdf/plugin-annotation/svelte';
import { pdfEngine } from '#core/pdf-engine.ts';
import type { Viewer } from './viewer.ts';

type Change = Exclude<AnnotationEvent, { type: 'loaded' }>;

/**
 * What the engine hasn't taken yet of the annotations. What is changed again while the engine is busy with it, the viewer
 * wrongly holds for written.
 */
export class Unwritten {
  readonly #annotations: Viewer['annotations'];
  readonly #document: PdfDocumentObject;
  /** Each as it is now; nothing where it was deleted. */
  readonly #latest = new Map<string, PdfAnnotationObject | undefined>();

  constructor({ annotations }: Viewer, document: PdfDocumentObject) {
    this.#annotations = annotations;
    this.#document = document;
  }

  note({ type, annotation: { id } }: Change) {
    this.#latest.set(id, type === 'delete' ? undefined : this.#annotations.getAnnotationById(id)?.object);
  }

  noteTaken({ type, annotation }: Change) {
    const latest = this.#latest.get(annotation.id);
    if (latest === (type === 'delete' ? undefined : annotation)) this.#latest.delete(annotation.id);
    else if (latest && type === 'delete')
      queueMicrotask(() => this.#annotations.importAnnotations([{ annotation: latest }]));
  }

  /** Where that can't be done, nothing is saved without it. */
  async write() {
    // While an earlier change is being written, it answers at once.
    while (this.#annotations.getState().hasPendingChanges) {
      await this.#annotations.commit().toPromise();
      await new Promise((resolve) => setTimeout(resolve, 10));
    }
    for (const id of this.#latest.keys()) {
      await this.#write(id);
      this.#latest.delete(id);
    }
  }

  async #write(id: string) {
    const { object, commitState, dictMode } = this.#annotations.getAnnotationById(id) ?? {};
    if (!object) return;
    const page = this.#document.pages[object.pageIndex]!;
    const written =
      commitState === 'deleted'
        ? pdfEngine().removePageAnnotation(this.#document, page, object)
        : // What was only moved keeps its drawing.
          pdfEngine().updatePageAnnotation(this.#document, page, object, {
            regenerateAppearance: dictMode ?? false
          });
    await written.toPromise();
  }
}
