import { v7 as newId } from 'uuid';
import type { ArchiveDocument } from '#contract/archive.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import type { Upload } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import { mimeTypeOf } from '../drive/mime-types.ts';
import { readRow, visitOf } from '../drive/nodes.ts';
import { findNamesake, freeNameIn, insertNode, readName } from '../drive/tree.ts';
import { findArchiveDrive } from '../drive/workspaces.ts';
import './tables.ts';

export type DocumentRow = Omit<ArchiveDocument, 'signed' | 'node_id' | 'type_name'> & {
  company_id: string;
  node_id: number;
  signed: number;
  type_name: string | null;
};

export const documentsSql = `
  SELECT archive_documents.*, types.name AS type_name, nodes.mime_type, nodes.size AS size_bytes
  FROM archive_documents JOIN drive_nodes nodes ON nodes.id = node_id
  LEFT JOIN document_subgroups types ON types.id = type_id`;

export const show = (row: DocumentRow): ArchiveDocument => ({
  id: row.id,
  name: row.name,
  original_name: row.original_name,
  type_id: row.type_id,
  type_name: row.type_name ?? '',
  date: row.date,
  duration: row.duration,
  status: row.status,
  signed: Boolean(row.signed),
  certificate: row.certificate,
  valid_until: row.valid_until,
  node_id: String(row.node_id),
  mime_type: row.mime_type,
  size_bytes: row.size_bytes,
  created_at: row.created_at
});

export function findDocument(db: Database, companyId: string, id: string) {
  const row = db.one<DocumentRow>(
    `${documentsSql} WHERE archive_documents.id = :id AND archive_documents.company_id = :companyId`,
    {
      id,
      companyId
    }
  );
  if (!row) throw notFound('This document');
  return row;
}

type Fields = Pick<DocumentRow, 'name' | 'type_id' | 'date' | 'duration' | 'status'> &
  Partial<Pick<ArchiveDocument, 'signed' | 'certificate' | 'valid_until'>>;
type Archiving = Parameters<typeof visitOf>[0] & { company: Pick<CompanyAccess, 'id' | 'region'> };

/** The file goes into the drive that nobody changes by hand, into the folder of its year. */
export function addDocument(
  call: Archiving,
  file: Pick<Upload, 'name' | 'type' | 'hash' | 'size'>,
  { signed = false, certificate = '', valid_until = '', ...fields }: Fields
) {
  const { db, company, now } = call;
  const visit = visitOf(call);
  const { root_id: rootId } = findArchiveDrive(db, company, now);
  const year = fields.date.slice(0, 4);
  const companyId = company.id;
  const folderId =
    findNamesake(db, rootId, year)?.id ??
    insertNode(visit, { row: readRow(db, rootId), companyId }, { name: year });
  const original = readName(file.name);
  const nodeId = insertNode(
    visit,
    { row: readRow(db, folderId), companyId },
    { name: freeNameIn(db, folderId, original), mime_type: mimeTypeOf(original, file.type) },
    file
  );
  const id = newId();
  db.run('UPDATE drive_nodes SET document_id = :id WHERE id = :nodeId', { id, nodeId });
  db.insert('archive_documents', {
    id,
    company_id: companyId,
    node_id: nodeId,
    original_name: original,
    ...fields,
    signed,
    certificate,
    valid_until,
    created_by: visit.viewer.userId,
    created_at: now
  });
  return show(findDocument(db, companyId, id));
}
