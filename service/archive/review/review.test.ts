/*
 * Follows two uploaded files from the quick upload through the background reading to the list of
 * waiting documents and into the archive. The steps build on one another: the same statement is
 * first sent along with a type that is not the company's, then confirmed, and at last found to be
 * archived already. Answers come from the contract's calls, while the archived row and its folder
 * are read straight from the database.
 */
import { expect, test } from 'vitest';
import { listDocumentHistory } from '#contract/archive-documents.ts';
import { listReviewDocuments, reviewDocuments, suggestReviewType } from '#contract/archive-review.ts';
import type { ArchiveDocument } from '#contract/archive.ts';
import { listDocumentTypes } from '#contract/company.ts';
import { useService } from '../../core/service.double.ts';

const running = useService();
type Person = Awaited<ReturnType<typeof running.person>>;

async function archiveQuickly({ send }: Person, name: string, text: string) {
  const form = new FormData();
  form.set('file', new Blob([text]), name);
  return (await send('POST', '/archive/documents/quick', form)).body as ArchiveDocument;
}

test('what was read in a file suggests its type, and a person archives it under the one he has seen', async () => {
  const ana = await running.person('ana.kovac', 'Bilans');
  const { call } = ana;
  const statement = await archiveQuickly(
    ana,
    'skan 12.txt',
    'Izvod broj 75\nDatum: 03.02.2026.\nSavska banka'
  );
  const other = await archiveQuickly(ana, 'skan 13.txt', 'xyz');
  // The suggestions are made while the files are being read in the background, so the list is
  // asked for only after those jobs are done.
  await running.jobsDone();

  const { items, total } = await call(listReviewDocuments);
  expect(total).toBe(2);
  // The higher confidence comes first, so the statement stands before the file in which nothing
  // was recognised.
  const [suggested, unknown] = items;
  expect(suggested).toMatchObject({ id: statement.id, is_reading: false, date: '2026-02-03' });
  expect(unknown).toMatchObject({ id: other.id, type_id: null, confidence: 0 });
  const type = (await call(listDocumentTypes)).find(({ id }) => id === suggested!.type_id)!;
  expect(type.name).toBe('Izvodi i nalozi za plaćanje');

  // It is of last year.
  const confirmed = { id: statement.id, type_id: type.id, date: '2025-12-30', name: 'Izvod 75' };
  // The first document of this request is in order and the second is not. A total that is still 2
  // afterwards shows that the first was not archived on its own.
  const stolen = { ...confirmed, id: other.id, type_id: 'other-company' };
  expect(await call(reviewDocuments, { body: { documents: [confirmed, stolen] } })).toMatchObject({
    code: 'NOT_FOUND'
  });
  expect((await call(listReviewDocuments)).total).toBe(2);

  // The operation_id marks the second sending as a repeat of the first. The later call without it
  // is refused as already reviewed.
  const reviewing = { body: { documents: [confirmed], operation_id: 'one' } };
  await call(reviewDocuments, reviewing);
  // After a lost answer it is no colleague who was faster.
  expect(await call(reviewDocuments, reviewing)).not.toHaveProperty('code');
  // The folder follows the confirmed day, 2025-12-30, and not the 2026-02-03 that was read in the
  // file.
  expect(
    running.db().one(
      `SELECT documents.name, status, duration, date, folders.name AS folder FROM archive_documents documents
       JOIN drive_nodes files ON files.id = node_id JOIN drive_nodes folders ON folders.id = files.parent_id
       WHERE documents.id = :id`,
      { id: statement.id }
    )
  ).toEqual({
    name: 'Izvod 75',
    status: 'archived',
    duration: type.save_duration,
    date: '2025-12-30',
    folder: '2025'
  });
  expect(await call(reviewDocuments, { body: { documents: [confirmed] } })).toMatchObject({
    code: 'ALREADY_REVIEWED'
  });
  const history = await call(listDocumentHistory, { params: { documentId: statement.id } });
  expect(history[0]).toMatchObject({ action: 'reviewed', actor_name: 'Ana Kovač' });
  expect(await call(suggestReviewType, { params: { documentId: other.id } })).toMatchObject({
    id: other.id,
    type_id: null
  });
});
