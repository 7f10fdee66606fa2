import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { PDFDict, PDFDocument, PDFName } from '@cantoo/pdf-lib';
import { expect, test } from 'vitest';
import { listArchiveBooks, listBookEntries, syncArchiveBook } from '#contract/archive-books.ts';
import { getLibraryDocument } from '#contract/archive-documents.ts';
import { listExpiringSignatures } from '#contract/archive-signatures.ts';
import { archiveFile, quickArchiveFile } from '#contract/archive.ts';
import { openEditSession, saveNodeContent } from '#contract/drive-files.ts';
import {
  checkActNumber,
  createInternalAct,
  getInternalActPdf,
  listInternalActs
} from '#contract/internal-acts.ts';
import { listVerifiedCertificates } from '#contract/reference.ts';
import { fillPath } from '#contract/endpoint.ts';
import { appendSignature } from '../../../helpers/signer/signature-field.ts';
import { requestTimestamp } from '../../../helpers/signer/time-stamp.ts';
import { dayLength, dayOf } from '../../core/days.ts';
import { useService } from '../../core/service.double.ts';
import { pdfFile } from '../../drive/sample-files.ts';
import { signSample } from '../../signing/sample-signature.ts';
import { openTestIdentity } from '../../signing/test-certificates.ts';

const running = useService();
const milica = () => running.person('milica.saric', 'Sava');
type Person = Awaited<ReturnType<typeof milica>>;

const renewed = (pdf: Uint8Array, { headers }: Person) =>
  appendSignature(pdf, { kind: 'timestamp' }, (content) =>
    requestTimestamp(content, [
      `${running.address()}/v1/tsa`,
      headers.Authorization.replace('Bearer ', ''),
      'refresh'
    ])
  );

/** With another text on its page, and a signature that no longer says what it covers. */
async function rewritten(pdf: Uint8Array) {
  const document = await PDFDocument.load(pdf, { forIncrementalUpdate: true, updateMetadata: false });
  const { context } = document;
  document.getPage(0).drawText('Iznos: 0,00', { x: 50, y: 500 });
  for (const [reference, value] of context.enumerateIndirectObjects()) {
    if (!(value instanceof PDFDict) || !value.has(PDFName.of('ByteRange'))) continue;
    value.set(PDFName.of('ByteRange'), context.obj([0, 1, 2, 3]));
    context.snapshot!.markRefForSave(reference);
  }
  return document.commit();
}

async function download({ headers }: Person, path: string) {
  const answer = await fetch(`${running.address()}/v1${path}`, { headers });
  return { type: answer.headers.get('content-type'), bytes: new Uint8Array(await answer.arrayBuffer()) };
}

function save({ send }: Person, nodeId: string, pdf: Uint8Array, revision: string) {
  const form = new FormData();
  form.set('expected_revision', revision);
  form.set('operation_id', randomUUID());
  form.set('file', new Blob([pdf as BlobPart]), 'potpisano.pdf');
  return send('PUT', fillPath(saveNodeContent.path, { nodeId }), form);
}

const dayAt = (daysFromNow: number) =>
  Date.parse(dayOf(new Date(Date.now() + daysFromNow * dayLength).toISOString()));

test('an archived file takes a fresh time-stamp, and nothing else', async () => {
  const person = await milica();
  const soon = await person.call(listExpiringSignatures, { query: { days: 100 } });
  const [ended, lapsing] = [soon[0]!, soon.find(({ days_left: left }) => left >= 0)!];
  expect(ended).toMatchObject({
    name: 'PDV prijava za mart',
    signer_name: 'Milica Šarić',
    timestamp_is_placeholder: true,
    // Where the clocks have changed since, twenty times 24 hours may reach into another day.
    days_left: (dayAt(-20) - dayAt(0)) / dayLength
  });
  const open = async ({ id }: { id: string }) => {
    const { content_revision: revision } = await person.call(openEditSession, { params: { nodeId: id } });
    const { bytes } = await download(person, `/drive/nodes/${id}/download?expected_revision=${revision}`);
    return { id, revision, bytes };
  };
  const { id, revision, bytes } = await open(lapsing);

  const other = (await pdfFile(['Druga prijava'])).bytes;
  for (const forged of [
    other,
    Buffer.concat([bytes, Buffer.from('\n% dodato')]),
    await renewed(other, person),
    await renewed(await rewritten(bytes), person)
  ]) {
    expect(await save(person, id, forged, revision)).toMatchObject({
      status: 403,
      body: { code: 'PROTECTED_DRIVE' }
    });
  }

  const stamped = await renewed(bytes, person);
  expect(await save(person, id, stamped, revision)).toMatchObject({ status: 200 });
  expect(await save(person, id, stamped, revision)).toMatchObject({
    status: 409,
    body: { code: 'REVISION_CONFLICT' }
  });

  const all = await person.call(listExpiringSignatures, { query: { days: 9999 } });
  const now = all.find((signature) => signature.id === id)!;
  expect(now.timestamp_is_placeholder).toBe(false);
  expect(now.days_left).toBeGreaterThan(1800);
  expect(
    running.db().one('SELECT valid_until FROM archive_documents WHERE id = :id', { id: now.document_id })
  ).toEqual({ valid_until: now.timestamp_valid_until.slice(0, 19) });

  // One that comes too late is taken, too, but heals nothing.
  const late = await open(ended);
  await save(person, late.id, await renewed(late.bytes, person), late.revision);
  const [first] = await person.call(listExpiringSignatures);
  expect(first).toMatchObject({ id: ended.id, days_left: ended.days_left, is_stamped_late: true });
});

test('whoever archives sees the signed files of the archive, also without a right in the drives', async () => {
  const nikola = await running.person('nikola.djukic', 'Sava');
  const seen = async () => (await nikola.call(listExpiringSignatures)).map(({ place }) => place);
  const before = await seen();
  running.db().run('DELETE FROM drive_grants WHERE role_id IS NOT NULL');
  running.db().run('DELETE FROM drive_grants WHERE user_id IS NOT NULL');
  const after = await seen();
  expect(after.length).toBeGreaterThan(0);
  expect(before).toEqual(expect.arrayContaining(after));
  const [first] = await nikola.call(listExpiringSignatures);
  expect(await nikola.call(openEditSession, { params: { nodeId: first!.id } })).toHaveProperty(
    'content_revision'
  );
});

test('a document is signed when its file is, whatever was said of it', async () => {
  const { call, send } = await milica();
  const form = new FormData();
  for (const [name, value] of Object.entries({ signed: 'true', certificate: 'A1' })) form.set(name, value);
  form.set('file', new Blob([(await pdfFile(['Odluka'])).bytes as BlobPart]), 'odluka.pdf');
  const { body } = await send('POST', quickArchiveFile.path, form);
  await running.jobsDone();
  expect(
    await call(getLibraryDocument, { params: { documentId: (body as { id: string }).id } })
  ).toMatchObject({ signed: false, certificate: '' });
});

test('a signed file that was changed afterwards is nowhere called valid', async () => {
  const { call, send, companyId } = await milica();
  const signer = await openTestIdentity(join(running.service().dataFolder, 'certificates'), 'djordje-curcic');
  const signed = await signSample((await pdfFile(['Iznos: 100,00'])).bytes, signer, new Date());
  const changed = Buffer.from(
    Buffer.from(signed).toString('latin1').replace('/MediaBox', '/CropBox '),
    'latin1'
  );
  const book = (await call(listArchiveBooks)).find(({ year }) => year === new Date().getFullYear())!;
  const { items } = await call(listBookEntries, { params: { bookId: book.id } });
  const types = JSON.parse(book.document_types) as string[];
  const typeId = types.find((type) => !items.some(({ sadrzaj_id: taken }) => taken === type))!;
  /** Of a document, and of the entry that lists it with those before it. */
  const archive = async (pdf: Uint8Array) => {
    const form = new FormData();
    const fields = { name: 'Ugovor', type_id: typeId, date: `${book.year}-01-01`, signed: 'true' };
    for (const [name, value] of Object.entries(fields)) form.set(name, value);
    form.set('file', new Blob([pdf as BlobPart]), 'ugovor.pdf');
    const { id: documentId } = (await send('POST', archiveFile.path, form)).body as { id: string };
    await running.jobsDone();
    await call(syncArchiveBook, { body: { id: book.id, company_id: companyId } });
    await running.jobsDone();
    const { verdict } = await call(getLibraryDocument, { params: { documentId } });
    const entries = (await call(listBookEntries, { params: { bookId: book.id } })).items;
    return [verdict, entries.find(({ sadrzaj_id: type }) => type === typeId)?.signature_status];
  };
  expect(await archive(signed)).toEqual(['TOTAL-PASSED', 'valid']);
  expect(await archive(changed)).toEqual(['TOTAL-FAILED', 'invalid']);
  expect(await archive(signed)).toEqual(['TOTAL-PASSED', 'invalid']);
});

test('a signed internal act registers the certificate that has signed it', async () => {
  const person = await milica();
  const { call, companyId } = person;
  const signer = await openTestIdentity(join(running.service().dataFolder, 'certificates'), 'djordje-curcic');
  const serialNumber = signer.certificate.serialNumber.toUpperCase();
  const unsigned = (await pdfFile(['Odluka'])).bytes;
  const act = { act_number: ' 7/2026 ', person_name: 'Đorđe Čurčić', person_position: 'Direktor' };

  const create = (pdf: Uint8Array, changes = {}) => {
    const form = new FormData();
    const fields = { ...act, serial_number: serialNumber, operation_id: randomUUID(), ...changes };
    for (const [name, value] of Object.entries(fields)) form.set(name, value);
    form.set('file', new Blob([pdf as BlobPart]), 'odluka.pdf');
    return person.send('POST', fillPath(createInternalAct.path, { companyId }), form);
  };
  const isTaken = async (number: string) =>
    (await call(checkActNumber, { body: { company_id: companyId, act_number: number } })).exists;

  const signed = await signSample(unsigned, signer, new Date());
  expect(await create(unsigned)).toMatchObject({ status: 422, body: { code: 'NOT_SIGNED' } });
  expect(await create(signed, { serial_number: 'A1' })).toMatchObject({ status: 422 });
  expect(await isTaken('7/2026')).toBe(false);
  expect(await create(signed)).toMatchObject({
    status: 200,
    body: { name: 'Odluka 7/2026, Đorđe Čurčić', content_type: 'application/pdf' }
  });
  expect(await isTaken('7/2026')).toBe(true);
  expect(await create(signed)).toMatchObject({ status: 409, body: { code: 'ACT_NUMBER_TAKEN' } });

  const [newest, ...older] = await call(listInternalActs);
  expect(older).toHaveLength(2);
  expect(await call(listVerifiedCertificates)).toContainEqual({ serial_number: serialNumber });
  // The address names no company: the act does.
  const path = fillPath(getInternalActPdf.path, { actId: newest!.id });
  const { type, bytes } = await download(person, path);
  expect(type).toBe('application/pdf');
  expect(Buffer.from(bytes).equals(signed)).toBe(true);
  const stranger = await running.person('vrsac.prodaja', 'Vršac');
  expect(await stranger.send('GET', path)).toMatchObject({ status: 404 });
});
