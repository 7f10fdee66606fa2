import { v7 as newId } from 'uuid';
import type { ArchiveDocument } from '#contract/archive.ts';
import { drivePermission } from '#contract/drive.ts';
import type { RetentionRule } from '#domain/retention.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import type { Upload } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import { mimeTypeOf } from '../drive/mime-types.ts';
import { readRow, visitOf } from '../drive/nodes.ts';
import { placesIn, type Step, type Viewer } from '../drive/rights.ts';
import { findNamesake, freeNameIn, insertNode, noteDocument, place, readName } from '../drive/tree.ts';
import { findArchiveDrive } from '../drive/workspaces.ts';
import { namesOf } from './library/tables.ts';
import './tables.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** A document is in the archive, under the name and type that a person has given it. */
    'document.archived': { documentId: string };
  }
}

export type DocumentRow = Omit<
  ArchiveDocument,
  'signed' | 'node_id' | 'type_name' | 'mime_type' | 'size_bytes'
> & {
  company_id: string;
  node_id: number | null;
  signed: number;
  type_name: string | null;
  mime_type: string | null;
  size_bytes: number | null;
};

/** What a document's file is worth as a signed one; needs the column that names the file. */
export const verdictOf = (nodeId: string) => `(SELECT verdict FROM signed_files WHERE node_id = ${nodeId})`;

export const documentsSql = `
  SELECT archive_documents.*, types.name AS type_name, nodes.mime_type, nodes.size AS size_bytes,
    ${verdictOf('nodes.id')} AS verdict
  FROM archive_documents LEFT JOIN drive_nodes nodes ON nodes.id = node_id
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
  reviewed_at: row.reviewed_at,
  signed: Boolean(row.signed),
  verdict: row.verdict,
  certificate: row.certificate,
  valid_until: row.valid_until,
  node_id: row.node_id === null ? null : String(row.node_id),
  storage_id: row.storage_id,
  mime_type: row.mime_type ?? '',
  size_bytes: row.size_bytes ?? 0,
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

export function seesFile(viewer: Viewer, nodeId: number | null) {
  const rights = nodeId === null ? undefined : viewer.rightsOn(nodeId);
  return rights !== undefined && !rights.isTrashed && (rights.mask & drivePermission.read) !== 0;
}

/** Those of many files that the viewer may see. */
export function seenFiles(db: Database, viewer: Viewer, nodeIds: (number | null)[]) {
  const files = db.all<Step>(
    `SELECT id, parent_id, name, workspace_id, origin_id FROM drive_nodes
     WHERE id IN (SELECT value FROM json_each(:ids))`,
    { ids: JSON.stringify(nodeIds) }
  );
  const placeOf = placesIn(db);
  const seen = files.filter((file) => {
    const place = placeOf(file);
    return place && !place.isTrashed && viewer.rightsAt(place).mask & drivePermission.read;
  });
  return new Set<number | null>(seen.map(({ id }) => id));
}

type Kept = Pick<RetentionRule, 'kind' | 'months'>;

/** How long a document of this type is kept: as its type says, unless somebody has chosen otherwise. */
export function retentionOf(db: Database, companyId: string, typeId: string, chosen?: Kept) {
  const type = db.one<Kept>(
    `SELECT saving_duration AS months, rok_cuvanja_tip AS kind
     FROM document_subgroups types JOIN document_groups ON document_groups.id = group_id
     WHERE types.id = :typeId AND company_id = :companyId`,
    { typeId, companyId }
  );
  if (!type) throw notFound('This type of document');
  const { months, kind } = chosen ?? type;
  const isOwn = months !== type.months || kind !== type.kind;
  return { duration: months, retention: kind, has_own_retention: isOwn };
}

type Fields = Pick<DocumentRow, 'name' | 'type_id' | 'date' | 'status'> &
  Partial<Pick<ArchiveDocument, 'signed' | 'certificate' | 'valid_until' | 'storage_id'>> & { chosen?: Kept };
type Archiving = Parameters<typeof visitOf>[0] & { company: Pick<CompanyAccess, 'id' | 'region'> };

export type ArchivedFile = Pick<Upload, 'name' | 'type' | 'hash' | 'size'>;

/** Its file goes into the drive that nobody changes by hand. Paper has none. */
export function addDocument(
  call: Archiving,
  file: ArchivedFile | undefined,
  { signed = false, certificate = '', valid_until = '', chosen, ...fields }: Fields
) {
  const { db, company, now } = call;
  const retention = fields.type_id ? retentionOf(db, company.id, fields.type_id, chosen) : { duration: 0 };
  const id = newId();
  const nodeId = file ? storeFile(call, file, fields.date) : null;
  db.insert('archive_documents', {
    id,
    company_id: company.id,
    node_id: nodeId,
    original_name: file ? readName(file.name) : '',
    signed,
    certificate,
    valid_until,
    ...fields,
    ...retention,
    ...namesOf(fields.name),
    created_by: visitOf(call).viewer.userId,
    created_at: now
  });
  if (nodeId !== null) noteDocument(db, nodeId, id);
  if (fields.status === 'archived') emit(db, 'document.archived', { documentId: id });
  return show(findDocument(db, company.id, id));
}

function findYearFolder(call: Archiving, date: string) {
  const { db, company, now } = call;
  const { root_id: rootId } = findArchiveDrive(db, company, now);
  const year = date.slice(0, 4);
  const root = { row: readRow(db, rootId), companyId: company.id };
  const id = findNamesake(db, rootId, year)?.id ?? insertNode(visitOf(call), root, { name: year });
  return readRow(db, id);
}

/** Into the folder of the document's year. */
function storeFile(call: Archiving, file: ArchivedFile, date: string) {
  const folder = findYearFolder(call, date);
  const original = readName(file.name);
  return insertNode(
    visitOf(call),
    { row: folder, companyId: call.company.id },
    { name: freeNameIn(call.db, folder.id, original), mime_type: mimeTypeOf(original, file.type) },
    file
  );
}

/** When somebody looks at it, a document may turn out to be of another year. Answers whether its file has moved. */
export function moveToYear(call: Archiving, nodeId: number, date: string) {
  const row = readRow(call.db, nodeId);
  const folder = findYearFolder(call, date);
  const isElsewhere = row.parent_id !== folder.id;
  if (isElsewhere) place(visitOf(call), row, { row: folder });
  return isElsewhere;
}
