import { PdfAnnotationSubtype, PdfTaskHelper, type PdfEngine, type PdfTask } from '@embedpdf/models';
import { pdfEngine } from '#core/pdf-engine.ts';

type Remove = PdfEngine['removePageAnnotation'];
type Create = PdfEngine['createPageAnnotation'];

/**
 * The engine for the viewer, which by itself brings a deleted picture back as an empty frame, and has twice what was
 * undone and done again before the engine had it.
 */
export function viewerEngine(): PdfEngine {
  const engine = pdfEngine();
  const pictures = new Map<string, PdfTask<ArrayBuffer>>();
  const known = new Set<string>();
  const removePageAnnotation: Remove = (document, page, annotation) => {
    if (annotation.type === PdfAnnotationSubtype.STAMP)
      pictures.set(annotation.id, engine.exportAnnotationAppearanceAsPdf(document, page, annotation));
    return engine.removePageAnnotation(document, page, annotation);
  };
  const createPageAnnotation: Create = (document, page, annotation, context) => {
    const name = `${document.id} ${annotation.id}`;
    if (known.has(name)) engine.removePageAnnotation(document, page, annotation);
    known.add(name);
    const picture = context ? undefined : pictures.get(annotation.id);
    if (!picture) return engine.createPageAnnotation(document, page, annotation, context);
    const created = PdfTaskHelper.create<string>();
    const create = (drawing?: typeof context) =>
      engine.createPageAnnotation(document, page, annotation, drawing).wait(
        (id) => created.resolve(id),
        (error) => created.fail(error)
      );
    picture.wait(
      (data) => create({ data } as typeof context),
      () => create()
    );
    return created;
  };
  return Object.assign(Object.create(engine) as PdfEngine, { removePageAnnotation, createPageAnnotation });
}
