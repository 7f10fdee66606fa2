import { archiveFile, getDocumentFile, quickArchiveFile } from '#contract/archive.ts';
import type { Body } from '#contract/endpoint.ts';
import { ruleOf, type RetentionChoice } from '#domain/retention.ts';
import { dayOf } from '../core/days.ts';
import { FileAnswer, handle, type CallContext } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { readRow } from '../drive/nodes.ts';
import { currentHash } from '../drive/tree.ts';
import './signing/acts.ts';
import { addQuickAction } from '../workspace/quick-actions.ts';
import './books/books.ts';
import './deadlines/deadlines.ts';
import './books/disposals.ts';
import './duplicates/duplicates.ts';
import { addDocument, findDocument } from './documents.ts';
import './books/entries.ts';
import './library/library.ts';
import './registry/registry.ts';
import './review/review.ts';
import './signing/signatures.ts';
import { requireStorageUnit } from './storages.ts';
import './suggestions.ts';
import './types.ts';
import './waiting.ts';

addQuickAction({ id: 'archive', permissions: ['archive-document'], family: 'archive:write' });

function fileOf({ uploads }: CallContext) {
  const file = uploads.find(({ field }) => field === 'file');
  if (file?.size === 0) throw new Refusal(400, 'FILE_EMPTY', 'Nothing is in this file');
  return file;
}

handle(archiveFile, (call) => {
  const { db, company, body } = call;
  const file = fileOf(call);
  if (body.storage_id) requireStorageUnit(db, company.id, body.storage_id);
  else if (!file)
    throw new Refusal(400, 'FILE_REQUIRED', 'A document needs a file, or the place of its paper');

  return addDocument(call, file, {
    name: body.name.trim(),
    type_id: body.type_id,
    date: body.date,
    chosen: body.duration === undefined ? undefined : ruleOf(body.duration as RetentionChoice),
    storage_id: body.storage_id,
    status: 'archived',
    ...(file && signatureIn(body))
  });
});

handle(quickArchiveFile, (call) => {
  const file = fileOf(call);
  if (!file) throw new Refusal(400, 'FILE_REQUIRED', 'There is no file in the part "file"');
  return addDocument(call, file, {
    name: file.name.replace(/\.[^./]+$/, '') || file.name,
    type_id: null,
    date: dayOf(call.now),
    status: 'review',
    ...signatureIn(call.body)
  });
});

const signatureIn = ({ signed, certificate, valid_until }: Body<typeof quickArchiveFile>) =>
  signed ? { signed, certificate, valid_until } : {};

handle(getDocumentFile, ({ db, company, params }) => {
  const document = findDocument(db, company.id, params.documentId);
  const content = document.node_id !== null && currentHash(db, readRow(db, document.node_id));
  if (!content) throw notFound('The content of this document');
  return new FileAnswer(document.original_name, document.mime_type ?? '', content);
});
