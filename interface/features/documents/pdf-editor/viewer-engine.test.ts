import {
  PdfAnnotationSubtype,
  PdfTaskHelper,
  type PdfAnnotationObject,
  type PdfDocumentObject,
  type PdfPageObject
} from '@embedpdf/models';
import { initialDocumentState } from '@embedpdf/plugin-annotation/svelte';
import { expect, test, vi } from 'vitest';
import { ViewerEngine } from './viewer-engine.ts';

vi.mock('#core/pdf-engine.ts', () => {
  const done = () => PdfTaskHelper.resolve(true);
  return {
    pdfEngine: () => ({
      createPageAnnotation: done,
      updatePageAnnotation: done,
      removePageAnnotation: done
    })
  };
});

const documentId = 'contract';
const [file, page] = [{ id: documentId } as PdfDocumentObject, {} as PdfPageObject];
const square = { id: 'square', type: PdfAnnotationSubtype.SQUARE, pageIndex: 0 } as PdfAnnotationObject;

/** The viewer's notes as its own deeds change them, while the engine is told of some. */
function startViewer() {
  const { forViewer, notes } = new ViewerEngine();
  let state = notes.initialState as ReturnType<typeof notes.reducer>;
  if (typeof notes.initialState === 'function') state = notes.initialState({} as never, {});
  const act = (type: string, payload: object) => {
    state = notes.reducer(state, { type, payload: { documentId, pageIndex: 0, ...payload } } as never);
  };
  act('ANNOTATION/INIT_STATE', { state: initialDocumentState({}) });
  const note = () => state.documents[documentId]!.byUid[square.id];
  return {
    note,
    isPending: () => state.documents[documentId]!.hasPendingChanges,
    create: () => act('ANNOTATION/CREATE_ANNOTATION', { annotation: square }),
    change: (patch: object) => act('ANNOTATION/PATCH_ANNOTATION', { id: square.id, patch }),
    remove: () => act('ANNOTATION/DELETE_ANNOTATION', { id: square.id }),
    /** What the user does while the engine writes comes before the viewer hears that it is done. */
    write: (meanwhile = () => {}) => {
      const { commitState, object } = note()!;
      if (commitState === 'deleted') forViewer.removePageAnnotation(file, page, object);
      else if (commitState === 'new') forViewer.createPageAnnotation(file, page, object);
      else forViewer.updatePageAnnotation(file, page, object);
      meanwhile();
      if (commitState === 'deleted') act('ANNOTATION/PURGE_ANNOTATION', { uid: square.id });
      act('ANNOTATION/COMMIT', { committedUids: [square.id] });
    }
  };
}

test('what changes while the engine writes it is written again', () => {
  const viewer = startViewer();
  viewer.create();
  viewer.write(() => viewer.change({ contents: 'Rok' }));
  expect(viewer.isPending()).toBe(true);
  viewer.write();
  expect(viewer.isPending()).toBe(false);

  viewer.change({ contents: 'Cena' });
  viewer.write(viewer.remove);
  expect(viewer.isPending()).toBe(true);
  viewer.write(viewer.create);
  expect(viewer.note()?.object).toBe(square);
  expect(viewer.isPending()).toBe(true);
  viewer.write();
  expect(viewer.isPending()).toBe(false);
});
