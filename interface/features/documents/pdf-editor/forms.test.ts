import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { PDFDocument } from '@cantoo/pdf-lib';
import { PluginRegistry } from '@embedpdf/core';
import { PdfEngine, PdfiumNative } from '@embedpdf/engines/pdfium';
import {
  isWidgetChecked,
  PDF_FORM_FIELD_FLAG,
  PdfErrorCode,
  PdfTaskHelper,
  type PdfTask,
  type PdfWidgetAnnoObject
} from '@embedpdf/models';
import { init } from '@embedpdf/pdfium';
import { expect, test, vi } from 'vitest';
import { whenWritten } from './notes.ts';
import { ViewerEngine } from './viewer-engine.ts';
import { documentsOf, openIn, viewerOf, viewerPlugins } from './viewer.ts';

const program = await readFile(createRequire(import.meta.url).resolve('@embedpdf/pdfium/pdfium.wasm'));
const engine = new PdfEngine(new PdfiumNative(await init({ wasmBinary: new Uint8Array(program).buffer })), {
  imageConverter: () => Promise.reject(new Error('No picture is wanted'))
});
vi.mock('#core/pdf-engine.ts', () => ({ pdfEngine: () => engine }));
vi.stubGlobal('window', globalThis);

/** As on a busy machine: the user does the next thing before it answers. */
const late = <Result>(task: PdfTask<Result>) => {
  const answer = PdfTaskHelper.create<Result>();
  task.wait(
    (result) => setTimeout(() => answer.resolve(result), 20),
    (error) => setTimeout(() => answer.fail(error), 20)
  );
  return answer;
};
const update = engine.updatePageAnnotation.bind(engine);
engine.updatePageAnnotation = (...change) => late(update(...change));

const required = PDF_FORM_FIELD_FLAG.REQUIRED;

/** A page with two boxes, of which one can be ticked, and a field that stands there twice. */
async function openForm() {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage();
  const [choice, name] = [pdf.getForm().createRadioGroup('Izbor'), pdf.getForm().createTextField('Ime')];
  for (const [at, answer] of ['Da', 'Ne'].entries()) {
    choice.addOptionToPage(answer, page, { y: 50 * at, width: 20, height: 20 });
    name.addToPage(page, { x: 100, y: 50 * at });
  }
  const told = new ViewerEngine();
  const registry = new PluginRegistry(told.forViewer);
  registry.registerPluginBatch(viewerPlugins('Milica', told));
  await registry.initialize();
  const document = await openIn(registry, await pdf.save());
  const viewer = viewerOf(registry, document.id);
  const places = (name: string) =>
    viewer.annotations
      .getAnnotations()
      .map(({ object }) => object as PdfWidgetAnnoObject)
      .filter(({ field }) => field.name === name)
      .sort((one, other) => other.rect.origin.y - one.rect.origin.y);
  const whenDone = async () => {
    await viewer.forms.whenTaken();
    await whenWritten(viewer.annotations);
  };
  return {
    ...viewer,
    places,
    whenDone,
    closeAnother: async () => {
      const { id } = await openIn(registry, await pdf.save());
      await documentsOf(registry).closeDocument(id).toPromise();
    },
    tick: (at: number) => {
      const box = places('Izbor')[at]!;
      viewer.fields.setFormFieldValues(0, box, { ...box.field, value: box.exportValue! });
    },
    /** Of both boxes, as the engine would save them. */
    ticks: async () => {
      await whenDone();
      const notes = await engine.getPageAnnotations(document, document.pages[0]!).toPromise();
      return places('Izbor').map(({ id }) =>
        isWidgetChecked(notes.find((note) => note.id === id) as PdfWidgetAnnoObject)
      );
    }
  };
}

test('an answer holds, whatever the engine still has to do with its field', async () => {
  const { annotations, history, places, tick, ticks, whenDone } = await openForm();
  tick(0);
  await whenDone();
  annotations.deleteAnnotation(0, places('Izbor')[0]!.id);
  await whenDone();
  history.undo();
  tick(1);
  expect(await ticks()).toEqual([false, true]);
});

test('what the engine can’t take is held against a field for as long as it is there', async () => {
  const { annotations, closeAnother, forms, history, places, tick, ticks } = await openForm();
  const reason = { code: PdfErrorCode.NotFound, message: 'annotation not found' };
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  const refusing = vi
    .spyOn(engine, 'setFormFieldState')
    .mockImplementation(() => PdfTaskHelper.reject(reason));
  tick(0);
  await expect(forms.whenTaken()).rejects.toMatchObject({ reason });
  await closeAnother();
  await expect(forms.whenTaken()).rejects.toMatchObject({ reason });
  annotations.deleteAnnotations(places('Izbor').map(({ id }) => ({ pageIndex: 0, id })));
  await forms.whenTaken();
  history.undo();
  await expect(forms.whenTaken()).rejects.toMatchObject({ reason });
  history.undo();
  refusing.mockRestore();
  expect(await ticks()).toEqual([true, false]);
});

test('what all places of a field take over is one step', async () => {
  const { annotations, history, places, whenDone } = await openForm();
  const flags = () => places('Ime').map(({ field }) => field.flag);
  const [{ id, field }] = places('Ime') as [PdfWidgetAnnoObject];
  annotations.updateAnnotation(0, id, { field: { ...field, flag: required } } as object);
  await whenDone();
  expect(flags()).toEqual([required, required]);
  history.undo();
  await whenDone();
  expect(flags()).toEqual([0, 0]);
  expect(history.canUndo()).toBe(false);
});

test('a field keeps the name that it got, whatever is taken back', async () => {
  const { annotations, fields, history, places, whenDone } = await openForm();
  const [{ id, field }] = places('Ime') as [PdfWidgetAnnoObject];
  fields.setFormFieldValues(0, places('Ime')[0]!, { ...field, value: 'Ana' });
  annotations.updateAnnotation(0, id, { field: { ...places('Ime')[0]!.field, flag: required } } as object);
  await whenDone();
  await fields.renameField(id, 'Prezime').toPromise();
  for (const [flag, value] of [
    [0, 'Ana'],
    [0, '']
  ]) {
    history.undo();
    await whenDone();
    const left = places('Prezime').map((place) => [place.field.flag, place.field.value]);
    expect(left).toEqual([
      [flag, value],
      [flag, value]
    ]);
  }

  const box = { ...places('Izbor')[0]!, id: 'new', field: { ...places('Izbor')[0]!.field, name: 'Novo' } };
  annotations.createAnnotation(0, {
    ...box,
    field: { ...box.field, fieldObjectId: undefined }
  } as typeof box);
  await whenDone();
  await fields.renameField('new', 'Saglasnost').toPromise();
  history.undo();
  await whenDone();
  history.redo();
  expect(places('Saglasnost')).toHaveLength(1);
});

test('a file opens at once also where what lies on its pages can’t be read', async () => {
  const reason = { code: PdfErrorCode.PageError, message: 'page can not be read' };
  vi.spyOn(engine, 'getAllAnnotations').mockImplementationOnce(
    () => late(PdfTaskHelper.reject(reason)) as never
  );
  expect((await openForm()).places('Ime')).toEqual([]);
});
