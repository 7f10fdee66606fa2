import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PDFDocument, PDFName } from '@cantoo/pdf-lib';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { startTestRelay } from '#service/signing/test-relay.ts';
import { listCertificates } from '../../helpers/signer/certificate-sources.ts';
import { addsOnlySignatures, listPdfDetails } from './pdf-details.ts';
import { signFile } from '../../helpers/signer/sign-file.ts';
import { appendSignature } from '../../helpers/signer/signature-field.ts';
import { requestToSign, writeDocument } from '../../helpers/signer/test-documents.ts';
import { requestTimestamp } from '../../helpers/signer/time-stamp.ts';

let desk: Awaited<ReturnType<typeof startTestRelay>>;
beforeAll(async () => {
  desk = await startTestRelay();
  vi.stubEnv('VELMORA_CERTIFICATES', desk.certificates);
});
afterEach(() => vi.useRealTimers());
afterAll(() => desk.stop());

test('an unsigned document has no signatures to speak of', async () => {
  expect(await listPdfDetails(await writeDocument(desk.folder))).toEqual({});
});

// The certificates of people end after three years, the authority's after five.
test.each([
  ['a plain signature while its certificate lasts', 2, false, 'TOTAL-PASSED'],
  ['no plain signature after that', 4, false, 'INDETERMINATE'],
  ['a time-stamped signature longer than its certificate', 4, true, 'TOTAL-PASSED'],
  ['no time-stamp that outlived its authority', 6, true, 'INDETERMINATE']
])('trusts %s', async (_promise, yearsLater, longTerm, verdict) => {
  const path = await sign({ longTerm });
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + yearsLater * 365 * 24 * 60 * 60 * 1000 });
  expect((await listPdfDetails(path)).OverallStatus).toBe(verdict);
});

test.each<[string, (document: PDFDocument) => void]>([
  ['a text on the page', (document) => document.getPage(0).drawText('Rok: 100 godina', { x: 50, y: 600 })],
  ['a page that is gone', (document) => document.removePage(0)],
  [
    'a note',
    (document) =>
      document.getPage(0).node.set(PDFName.of('Annots'), document.context.obj([{ Subtype: 'Text' }]))
  ],
  [
    'a signature field over the text that nobody signed',
    (document) => {
      const { context } = document;
      const field = context.register(context.obj({ Subtype: 'Widget', FT: 'Sig', Rect: [0, 0, 595, 842] }));
      document.getPage(0).node.set(PDFName.of('Annots'), context.obj([field]));
    }
  ]
])('notices what was added after the signature: %s', async (_case, change) => {
  const path = await sign({});
  const document = await PDFDocument.load(readFileSync(path), {
    forIncrementalUpdate: true,
    updateMetadata: false
  });
  change(document);
  writeFileSync(path, await document.commit());

  expect((await listPdfDetails(path)).Signatures).toMatchObject([
    { Status: 'INDETERMINATE', IsCryptographicallyValid: true, IsDocumentModified: true }
  ]);
});

test('notices a drawing that was replaced, whatever its name', async () => {
  const path = await writeDocument(desk.folder);
  const document = await PDFDocument.load(readFileSync(path));
  const { context } = document;
  const price = context.register(context.stream('100'));
  document.getPage(0).node.set(PDFName.of('Resources'), context.obj({ XObject: { DSS: price } }));
  writeFileSync(path, await document.save({ useObjectStreams: false }));
  const signed = await sign({ path });

  const forged = await PDFDocument.load(readFileSync(signed), { forIncrementalUpdate: true });
  forged.context.assign(price, forged.context.stream('900'));
  forged.context.snapshot!.markRefForSave(price);
  writeFileSync(signed, await forged.commit());
  expect((await listPdfDetails(signed)).Signatures).toMatchObject([{ IsDocumentModified: true }]);
});

test('notices a list of objects that sends readers back to an earlier page', async () => {
  const path = await sign({});
  const pdf = readFileSync(path, 'latin1');
  const [page, size, root, previous] = [
    /(\d+) 0 obj\s+<<[^>]*\/Type \/Page\b/g,
    /\/Size (\d+)/g,
    /\/Root (\d+)/g,
    /startxref\s+(\d+)/g
  ].map((pattern) => [...pdf.matchAll(pattern)].at(-1)![1]);
  const beforeSigning = pdf.indexOf(`\n${page} 0 obj`) + 1;
  const list =
    `\nxref\n${page} 1\n${String(beforeSigning).padStart(10, '0')} 00000 n \n` +
    `trailer\n<</Size ${size}/Root ${root} 0 R/Prev ${previous}>>\nstartxref\n${pdf.length + 1}\n%%EOF\n`;
  writeFileSync(path, pdf + list, 'latin1');
  expect((await listPdfDetails(path)).Signatures).toMatchObject([{ IsDocumentModified: true }]);
});

test('a document whose objects an office program lists in two places stays as it was signed', async () => {
  const path = await writeDocument(desk.folder);
  const [, objects, table, end] = /^(.*\n)(xref\n.*)startxref(.*)$/s.exec(readFileSync(path, 'latin1'))!;
  const [row, offset] = /(\d{10}) 00000 n/.exec(table!)!;
  const place = `01${Number(offset).toString(16).padStart(8, '0')}00>`;
  const packed =
    `99 0 obj\n<</Type/XRef/Size 2/Index[1 1]/W[1 4 1]/Filter/ASCIIHexDecode/Length ${place.length}>>\n` +
    `stream\n${place}\nendstream\nendobj\n`;
  const hidden = table!
    .replace(row, '0000000000 65535 f')
    .replace('/Root', `/XRefStm ${objects!.length}\n/Root`);
  const listStart = objects!.length + packed.length;
  writeFileSync(
    path,
    `${objects}${packed}${hidden}startxref${end!.replace(/\d+/, String(listStart))}`,
    'latin1'
  );
  const signedTwice = await sign({ path: await sign({ path }) });
  const intact = { Status: 'TOTAL-PASSED', IsDocumentModified: false };
  expect((await listPdfDetails(signedTwice)).Signatures).toMatchObject([intact, intact]);
});

test('takes a time-stamp that shows something for a change', async () => {
  const path = await sign({});
  const seal = { lines: ['Rok: 100 godina'], box: { x: 50, y: 50, width: 400, height: 600 }, page: 1 };
  const stamped = await appendSignature(readFileSync(path), { kind: 'timestamp', seal }, (content) =>
    requestTimestamp(content, desk.relay)
  );
  writeFileSync(path, stamped);
  expect((await listPdfDetails(path)).OverallStatus).toBe('INDETERMINATE');
});

test('tells further signatures from other additions', async () => {
  const once = readFileSync(await sign({}));
  const continues = async (next: Promise<string>) =>
    addsOnlySignatures(readFileSync(await next), once.length);
  const withText = async () => {
    const path = join(desk.folder, 'added.pdf');
    const document = await PDFDocument.load(once, { forIncrementalUpdate: true, updateMetadata: false });
    document.getPage(0).drawText('Rok: 100 godina', { x: 50, y: 600 });
    writeFileSync(path, await document.commit());
    return path;
  };
  const path = join(desk.folder, 'once.pdf');
  writeFileSync(path, once);
  expect(await continues(sign({ path, longTerm: true }))).toBe(true);
  expect(await continues(withText())).toBe(false);
  expect(await continues(sign({ path: await withText() }))).toBe(false);
});

test('does not accept text that hides beside the signature', async () => {
  const path = await sign({});
  const pdf = readFileSync(path);
  // The place of the signature itself is the only part of the file that it can't cover.
  const hidden = '>/Reason(Nije potpisano)/X<';
  pdf.write(hidden, pdf.indexOf('0'.repeat(1000), 'latin1'));
  writeFileSync(path, pdf);
  expect((await listPdfDetails(path)).OverallStatus).toBe('TOTAL-FAILED');
});

test('does not trust an issuer that nobody vouches for', async () => {
  const path = await sign({});
  vi.stubEnv('VELMORA_CERTIFICATES', desk.folder);
  const { Signatures } = await listPdfDetails(path);
  vi.stubEnv('VELMORA_CERTIFICATES', desk.certificates);
  expect(Signatures).toMatchObject([
    { Status: 'INDETERMINATE', IsCryptographicallyValid: true, IsQualified: false }
  ]);
});

async function sign({ longTerm = false, path = '' }) {
  const [certificate] = await listCertificates();
  const request = requestToSign(path || (await writeDocument(desk.folder)), certificate!.Thumbprint);
  const { Output } = await signFile({ request: { ...request, longTerm }, relay: desk.relay });
  return Output;
}
