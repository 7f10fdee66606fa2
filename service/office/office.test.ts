import { PDFDocument } from '@cantoo/pdf-lib';
import { strToU8, zipSync } from 'fflate';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { useService } from '../core/service.double.ts';

const { signIn, stranger } = useService();

test('the browser gets its conversions from the service, or a code that says what is wrong', async () => {
  const milica = await signIn('milica.saric');
  const send = (operation: string, content: string | Uint8Array) => {
    const form = new FormData();
    form.set('file', new Blob([content as BlobPart]), 'ugovor.docx');
    return milica('POST', `/office/convert/${operation}`, form);
  };
  const docx = zipSync({ 'word/document.xml': strToU8('<w:document/>') });
  const text = (await send('docx-to-sfdt', docx)).body as string;
  expect(JSON.parse(text)).toMatchObject({ Format: 'docx', Version: 1 });
  expect((await send('docx-info', docx)).body).toMatchObject({ type: 'word' });
  expect(await send('xlsx-to-sfjson', docx)).toMatchObject({
    status: 422,
    body: { code: 'XLSX_UNSUPPORTED_FILE' }
  });
  // Only the packed text, which follows the header and its name.
  const damaged = docx.slice().fill(255, 30 + 'word/document.xml'.length, 60);
  expect(await send('docx-to-sfdt', damaged)).toMatchObject({
    status: 422,
    body: { code: 'OFFICE_UNSUPPORTED_FILE' }
  });
  expect(await send('docx-to-epub', docx)).toMatchObject({
    status: 404,
    body: { code: 'OFFICE_OPERATION_UNAVAILABLE' }
  });
  expect(await stranger('POST', '/office/convert/docx-to-sfdt')).toMatchObject({ status: 401 });
});

test('a browser without a signer learns what signed a PDF', async () => {
  const milica = await signIn('milica.saric');
  const send = (content: Uint8Array | string) => {
    const form = new FormData();
    form.set('file', new Blob([content as BlobPart]), 'a.pdf');
    return milica('POST', '/office/signatures', form);
  };
  const pdf = await PDFDocument.create();
  expect(await send(await pdf.save())).toMatchObject({ status: 200, body: {} });
  expect(await send('no PDF')).toMatchObject({ status: 422, body: { code: 'UNREADABLE_PDF' } });
});

/** 64 by 48 pixels, as phones take them. */
const photo = Buffer.from(
  'AAAAHGZ0eXBoZWljAAAAAG1pZjFoZWljbWlhZgAAAaptZXRhAAAAAAAAACFoZGxyAAAAAAAAAABwaWN0AAAAAAAAAAAAAAAAAAAA' +
    'AA5waXRtAAAAAAACAAAAEGlkYXQAAAAAAEAAMAAAADhpbG9jAQAAAERAAAIAAQAAAAAAAAHOAAEAAAAAAAAAGAACAAEAAAAAAAAA' +
    'AQAAAAAAAAAIAAAAOGlpbmYAAAAAAAIAAAAVaW5mZQIAAAEAAQAAaHZjMQAAAAAVaW5mZQIAAAAAAgAAZ3JpZAAAAADVaXBycAAA' +
    'ALNpcGNvAAAAc2h2Y0MBA3AAAAAAAAAAAAAe8AD8/fj4AAAPAyAAAQAYQAEMAf//A3AAAAMAkAAAAwAAAwAeugJAIQABACdCAQED' +
    'cAAAAwCQAAADAAADAB6gIIEFlurkprmwIAAAAwAgAAADACEiAAEABkQBwXPAiQAAABRpc3BlAAAAAAAAAEAAAABAAAAAFGlzcGUA' +
    'AAAAAAAAQAAAADAAAAAQcGl4aQAAAAADCAgIAAAAGmlwbWEAAAAAAAAAAgABAoECAAICA4QAAAAaaXJlZgAAAAAAAAAOZGltZwAC' +
    'AAEAAQAAACBtZGF0AAAAFCgBrwQY+Mpx1//wIk9yk/anEhHn',
  'base64'
);

test('pictures that browsers do not read come as ones that they do', async () => {
  const milica = await signIn('milica.saric');
  const send = (content: Uint8Array | string) => {
    const form = new FormData();
    form.set('file', new Blob([content as BlobPart]), 'skenirano.tif');
    return milica('POST', '/office/pictures', form);
  };
  const scan = await sharp({ create: { width: 20, height: 30, channels: 3, background: 'teal' } })
    .tiff()
    .toBuffer();
  for (const picture of [scan, photo]) {
    const { status, body } = await send(picture);
    expect([status, String(body).slice(0, 2)]).toEqual([200, 'PK']);
  }
  expect(await send('no picture')).toMatchObject({ status: 422, body: { code: 'UNREADABLE_PICTURE' } });
});

test('it says beforehand what it can do with a document', async () => {
  const milica = await signIn('milica.saric');
  const ask = async (query: string) => (await milica('GET', `/office/capabilities?${query}`)).body;
  expect(await ask('')).toMatchObject({ available: true, document_type: null });
  expect(await ask('name=cene.XLSX&size=5')).toMatchObject({ available: true, document_type: 'sheet' });
  expect(await ask('name=film.mp4')).toMatchObject({ available: false, reason: 'format', operations: [] });
  expect(await ask('name=a.docx&size=999999999')).toMatchObject({ available: false, reason: 'size' });
});
