/*
 * Tests archiving through the HTTP service, with people of three sample companies. Documents are
 * sent as forms by the archive helper, and the answers are checked along with what the drive,
 * share links and the archive book make of them. The second test also reads the database and calls
 * syncBook directly, so it needs no job to run.
 */
import { expect, test } from 'vitest';
import type { ArchiveDocument } from '#contract/archive.ts';
import { listStorageLocations } from '#contract/archive-types.ts';
import { listDocumentTypes } from '#contract/company.ts';
import { deleteDriveNode, getDriveNode } from '#contract/drive.ts';
import { createShareLink } from '#contract/share.ts';
import { useService } from '../core/service.double.ts';
import { syncBook } from './books/sync.ts';

const running = useService();
type Person = Awaited<ReturnType<typeof running.person>>;

/**
 * Sends the form as a browser would. The path chooses between full and quick archiving, and
 * hasFile = false stands for a document that exists on paper only.
 */
function archive({ send }: Person, path: string, fields: Record<string, string> = {}, hasFile = true) {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.set(name, value);
  if (hasFile) form.set('file', new Blob(['Odluka']), 'Odluka 7.txt');
  return send('POST', `/archive/documents${path}`, form) as Promise<{
    status: number;
    body: ArchiveDocument & { code?: string };
  }>;
}

test('what is archived has its period, and nobody changes it in the drive', async () => {
  const nikola = await running.person('nikola.djukic', 'Sava');
  const type = (await nikola.call(listDocumentTypes)).find((known) => known.save_duration > 0)!;
  // The operation_id marks a repeated sending as the same one, which is why the second call below
  // gets the first document's id.
  const fields = {
    name: 'Odluka o popisu',
    type_id: type.id,
    date: '2026-03-01',
    operation_id: 'a-1'
  };
  const { body: document } = await archive(nikola, '', fields);
  expect(document).toMatchObject({ status: 'archived', duration: type.save_duration, type_name: type.name });
  // Its answer was lost: the document isn't there twice.
  expect((await archive(nikola, '', fields)).body.id).toBe(document.id);

  const params = { nodeId: document.node_id! };
  expect(await nikola.call(getDriveNode, { params })).toMatchObject({
    node: { document_id: document.id, allow_mask: 1, workspace: { is_system: true } }
  });
  expect(await nikola.call(deleteDriveNode, { params })).toMatchObject({ code: 'PROTECTED_DRIVE' });
  // Protection in the drive doesn't stand in the way of sharing: the same document can still have
  // a link.
  const link = { document_id: document.id, allow_download: true, watermark: false, expires_in: 7 };
  expect(await nikola.call(createShareLink, { body: link })).toMatchObject({
    document_id: document.id,
    is_active: true
  });

  const stranger = await running.person('vrsac.prodaja', 'Vršac');
  // The type belongs to Sava, so somebody from Vršac is told that it doesn't exist, and the
  // document is as invisible to him.
  expect((await archive(stranger, '', fields)).status).toBe(404);
  expect((await stranger.send('GET', `/document/${document.id}`)).status).toBe(404);
  // Quick archiving sends no fields: the name comes from the file without its ending, and the
  // document waits for review without a type.
  expect((await archive(nikola, '/quick')).body).toMatchObject({
    status: 'review',
    name: 'Odluka 7',
    type_id: null
  });
});

test('paper says where it lies, and each document may be kept in its own way', async () => {
  const nikola = await running.person('nikola.djukic', 'Sava');
  const type = (await nikola.call(listDocumentTypes)).find((known) => known.save_duration === 60)!;
  const { db } = running.service();
  // The books of earlier years are handed over and locked.
  const { id: bookId, year } = db.one<{ id: string; year: number }>(
    'SELECT id, year FROM archive_books WHERE company_id = :companyId ORDER BY year DESC',
    { companyId: running.companyId('Sava') }
  )!;
  const fields = { name: 'Nalog 12', type_id: type.id, date: `${year}-01-01` };
  expect((await archive(nikola, '', fields, false)).body.code).toBe('FILE_REQUIRED');

  const places = await nikola.call(listStorageLocations);
  const storage_id = places.flatMap(({ storages }) => storages)[0]!.id;
  // Nothing is signed where there is no file.
  const paper = { ...fields, storage_id, signed: 'true', valid_until: `${year + 1}-03-01 10:20:30` };
  // The form says signed and valid until a date, yet both are dropped because there is no file to
  // carry a signature.
  expect((await archive(nikola, '', paper, false)).body).toMatchObject({
    node_id: null,
    storage_id,
    duration: 60,
    signed: false,
    valid_until: ''
  });
  // The document's own duration wins over the 60 months of its type, and 0 means for ever, so it
  // mustn't be taken for a missing value.
  expect((await archive(nikola, '', { ...paper, duration: '0' })).body).toMatchObject({
    duration: 0,
    signed: true,
    valid_until: paper.valid_until
  });

  syncBook(db, bookId);
  // Both documents share type and place and so fall under one key; its middle part is empty here.
  const entry = db.one('SELECT kolicina, rok_cuvanja_tip FROM archive_entries WHERE source_key = :key', {
    key: `${type.id}||${storage_id}`
  });
  // One is kept for ever, so all of them are.
  expect(entry).toEqual({ kolicina: 2, rok_cuvanja_tip: 'PERMANENT' });

  const stranger = await running.person('vrsac.prodaja', 'Vršac');
  const [own] = await stranger.call(listDocumentTypes);
  // The type is the stranger's own this time, so it is the storage place of the other company that
  // is refused.
  expect((await archive(stranger, '', { ...paper, type_id: own!.id })).status).toBe(404);
});

test('companies in the Union archive, too', async () => {
  const milica = await running.person('milica.saric', 'Triglav');
  const [type] = await milica.call(listDocumentTypes);
  const fields = { name: 'Račun 12', type_id: type!.id, date: '2026-03-01' };
  expect((await archive(milica, '', fields)).body).toMatchObject({ status: 'archived', duration: 120 });
});
