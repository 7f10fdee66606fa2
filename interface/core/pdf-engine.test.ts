import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { PDFDocument, PDFName } from '@cantoo/pdf-lib';
import { PdfEngine, PdfiumNative } from '@embedpdf/engines/pdfium';
import { init } from '@embedpdf/pdfium';
import { PdfTaskHelper, type PdfDocumentObject, type PdfMetadataObject } from '@embedpdf/models';
import { expect, test, vi } from 'vitest';
import { placeByPaper, workInOrder } from './pdf-engine.ts';

test('a note lies where it was put, also on a page that is cropped to more than its paper', async () => {
  const program = await readFile(createRequire(import.meta.url).resolve('@embedpdf/pdfium/pdfium.wasm'));
  const native = new PdfiumNative(await init({ wasmBinary: new Uint8Array(program).buffer }));
  const engine = placeByPaper(
    new PdfEngine(native, { imageConverter: () => Promise.reject(new Error('No picture is wanted')) })
  );
  const file = await PDFDocument.create();
  const { node } = file.addPage([300, 200]);
  node.set(PDFName.of('CropBox'), file.context.obj([-50, -60, 360, 280]));
  const note = { Type: 'Annot', Subtype: 'Square', Rect: [100, 150, 130, 170] };
  node.addAnnot(file.context.register(file.context.obj(note)));
  const content = (await file.save()).slice().buffer;
  const document = await engine.openDocumentBuffer({ id: 'cropped', content }).toPromise();
  const [square] = await engine.getPageAnnotations(document, document.pages[0]!).toPromise();
  expect(square!.rect).toEqual({ origin: { x: 100, y: 30 }, size: { width: 30, height: 20 } });
});

test('equally urgent work is done in the order in which it is asked for', async () => {
  const ids = ['70000000', '90000000', '10000000', '30000000'];
  vi.spyOn(crypto, 'randomUUID').mockImplementation(() => `${ids.shift()}-0-0-0-0`);
  const done: string[] = [];
  const getMetadata = ({ id }: PdfDocumentObject) => {
    done.push(id);
    return PdfTaskHelper.resolve({} as PdfMetadataObject);
  };
  const engine = workInOrder(
    new PdfEngine({ getMetadata } as unknown as PdfiumNative, {
      imageConverter: () => Promise.reject(new Error('No picture is wanted'))
    })
  );
  const asked = ['first', 'second', 'third', 'last'];
  await Promise.all(asked.map((id) => engine.getMetadata({ id } as PdfDocumentObject).toPromise()));
  expect(done).toEqual(asked);
});
