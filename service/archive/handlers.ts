import { archiveFile, getDocumentFile, quickArchiveFile } from '#contract/archive.ts';
import { dayOf } from '../core/days.ts';
import { FileAnswer, handle, type CallContext, type Upload } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { readRow } from '../drive/nodes.ts';
import { currentHash } from '../drive/tree.ts';
import './books.ts';
import './disposals.ts';
import { addDocument, findDocument } from './documents.ts';
import './entries.ts';
import './storages.ts';
import './types.ts';

const onlyFile = ({ uploads }: CallContext): Upload => {
  const file = uploads.find((upload) => upload.field === 'file');
  if (!file) throw new Refusal(400, 'FILE_REQUIRED', 'There is no file in the part "file"');
  return file;
};

handle(archiveFile, (call) => {
  const { db, company, body } = call;
  const type = db.one<{ saving_duration: number }>(
    `SELECT saving_duration FROM document_subgroups types JOIN document_groups ON document_groups.id = group_id
     WHERE types.id = :typeId AND company_id = :companyId`,
    { typeId: body.type_id, companyId: company.id }
  );
  if (!type) throw notFound('This type of document');
  return addDocument(call, onlyFile(call), {
    name: body.name.trim(),
    type_id: body.type_id,
    date: body.date,
    duration: body.duration || type.saving_duration,
    status: 'archived',
    signed: body.signed,
    certificate: body.certificate,
    valid_until: body.valid_until
  });
});

handle(quickArchiveFile, (call) => {
  const file = onlyFile(call);
  return addDocument(call, file, {
    name: file.name.replace(/\.[^./]+$/, '') || file.name,
    type_id: null,
    date: dayOf(call.now),
    duration: 0,
    status: 'review'
  });
});

handle(getDocumentFile, ({ db, company, params }) => {
  const document = findDocument(db, company.id, params.documentId);
  const content = currentHash(db, readRow(db, document.node_id));
  if (!content) throw notFound('The content of this document');
  return new FileAnswer(document.original_name, document.mime_type, content);
});
