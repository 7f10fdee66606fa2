import { randomBytes } from 'node:crypto';
import { v7 as newId } from 'uuid';
import type { ShareLink } from '#contract/share.ts';
import { personSql, userIdOf, type Caller, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { pageAddress, type CallContext } from '../core/handle.ts';
import { mayKnow, visitOf, whereIs, type Visit } from '../drive/nodes.ts';

export type LinkRow = {
  id: string;
  public_id: string;
  company_id: string;
  kind: 'file' | 'digest' | 'backup' | 'fiscal_receipt';
  node_id: number | null;
  document_id: string | null;
  invoice_id: string | null;
  invoice_artifact: string;
  name: string;
  message: string;
  allow_download: number;
  watermark: number;
  password_hash: string | null;
  expires_at: string | null;
  max_views: number | null;
  views: number;
  details: string;
  created_by: string | null;
  created_at: string;
  withdrawn_at: string | null;
  /** Made by a person, and not by a rule in his name. */
  is_handmade: number;
};

type NewLink = Pick<LinkRow, 'company_id' | 'name' | 'created_by' | 'created_at'> &
  Partial<Omit<LinkRow, 'allow_download' | 'watermark'>> & { allow_download: boolean; watermark: boolean };
/** A file as it is shared; one of the drive follows what happens to it there. */
type NewFile = { name: string; mime_type: string; size: number; hash: string; node_id?: number };

/** Makes the link that a person, or a rule in his name, wants. He was asked before whether he may share these files. */
export function addLink(db: Database, link: NewLink, files: NewFile[] = []) {
  const id = newId();
  db.insert('share_links', { ...link, id, public_id: randomBytes(24).toString('base64url') });
  setFiles(db, id, files);
  return db.one<LinkRow>('SELECT * FROM share_links WHERE id = :id', { id })!;
}

/** From now on the link shows these. */
export function setFiles(db: Database, linkId: string, files: NewFile[]) {
  db.run('DELETE FROM share_link_files WHERE link_id = :linkId', { linkId });
  // In one go: a folder can bring thousands.
  db.run(
    `INSERT INTO share_link_files (id, link_id, place, name, mime_type, size, hash, node_id)
     SELECT value ->> 'id', :linkId, key, value ->> 'name', value ->> 'mime_type', value ->> 'size', value ->> 'hash',
       value ->> 'node_id' FROM json_each(:files)`,
    { linkId, files: JSON.stringify(files.map((file) => ({ id: newId(), ...file }))) }
  );
}

/** Which links show which files of the drive. Those that follow a file show it as it is there now, others as it was. */
export const shownSql = `
  SELECT id AS link_id, node_id, NOT EXISTS (SELECT 1 FROM share_link_files WHERE link_id = share_links.id) AS follows
  FROM share_links WHERE node_id IS NOT NULL
  UNION ALL SELECT link_id, node_id, NOT is_kept FROM share_link_files WHERE node_id IS NOT NULL`;

/** From now on the link shows a file of the drive so, whatever becomes of it there. */
export function keepFile(db: Database, link: LinkRow, nodeId: number, file: NewFile) {
  if (link.node_id !== null) return setFiles(db, link.id, [file]);
  db.run(
    `UPDATE share_link_files SET is_kept = 1, size = :size, hash = :hash
     WHERE link_id = :linkId AND node_id = :nodeId`,
    { linkId: link.id, nodeId, size: file.size, hash: file.hash }
  );
}

/** Takes a link away that has reached nobody. */
export function removeUnread(db: Database, id: string) {
  const isRead = db.one(
    `SELECT 1 FROM share_links
     WHERE id = :id AND (views > 0 OR EXISTS (SELECT 1 FROM share_deliveries WHERE link_id = :id))`,
    { id }
  );
  if (isRead) return;
  const files = db.all<{ hash: string }>('SELECT hash FROM share_link_files WHERE link_id = :id', { id });
  db.run('DELETE FROM share_links WHERE id = :id', { id });
  for (const { hash } of files) emit(db, 'file.dropped', { hash });
}

/** Whether a link to a file of the drive keeps showing one version of it. */
const hasOwnFiles = (db: Database, { id }: LinkRow) =>
  db.one('SELECT 1 FROM share_link_files WHERE link_id = :id', { id }) !== undefined;

/** A file as it stands behind a link: that of the drive as it is now, others as they were shared. */
export type SharedFile = { id: string; name: string; mime_type: string; size: number; hash: string };

export function listSharedFiles(db: Database, link: LinkRow): SharedFile[] {
  if (link.node_id === null || hasOwnFiles(db, link)) {
    // Files of the drive are shared as they are there now, and no longer once they are deleted.
    return db
      .all<SharedFile & { node_id: number | null }>(
        `SELECT files.id, files.name, files.mime_type, coalesce(versions.size, files.size) AS size,
           coalesce(versions.hash, files.hash) AS hash, files.node_id
         FROM share_link_files files LEFT JOIN drive_nodes n ON n.id = files.node_id
         LEFT JOIN drive_versions versions ON versions.node_id = n.id AND versions.number = n.content AND NOT is_kept
         WHERE link_id = :id ORDER BY place`,
        { id: link.id }
      )
      .filter(({ node_id: nodeId }) => nodeId === null || isShared(db, nodeId))
      .map(({ id, name, mime_type, size, hash }) => ({ id, name, mime_type, size, hash }));
  }
  return db.all(
    `SELECT CAST(n.id AS TEXT) AS id, n.name, n.mime_type, versions.size, versions.hash
     FROM drive_nodes n JOIN drive_versions versions ON versions.node_id = n.id AND versions.number = n.content
     WHERE n.id = :nodeId`,
    { nodeId: link.node_id }
  );
}

const isShared = (db: Database, nodeId: number) => whereIs(db, nodeId)?.isTrashed === false;

function isThere(db: Database, { id, node_id: nodeId }: LinkRow) {
  if (nodeId !== null) return isShared(db, nodeId);
  const files = db.all<{ nodeId: number | null }>(
    'SELECT node_id AS nodeId FROM share_link_files WHERE link_id = :id ORDER BY place',
    { id }
  );
  return files.some((file) => file.nodeId === null || isShared(db, file.nodeId));
}

export type LinkState = 'open' | 'withdrawn' | 'empty' | 'expired' | 'used-up';

/** What lies in the trash is shared no more; it is again when it comes back. */
export function stateOf(db: Database, link: LinkRow, now: string): LinkState {
  if (link.withdrawn_at) return 'withdrawn';
  if (!isThere(db, link)) return 'empty';
  if (link.expires_at && link.expires_at <= now) return 'expired';
  return link.max_views !== null && link.views >= link.max_views ? 'used-up' : 'open';
}

/** Administrators manage all links of the company, others their own. */
export const mayManageLink = (
  { caller, company }: { caller: Caller; company: CompanyAccess },
  { created_by: maker }: LinkRow
) => maker === userIdOf(caller) || company.permissions.includes('*');

/** What the document is called to which a link leads; of several, the first. */
export const documentNameSql = `coalesce(
  (SELECT name FROM drive_nodes WHERE id = node_id),
  (SELECT name FROM share_link_files WHERE link_id = share_links.id ORDER BY place LIMIT 1), share_links.name)`;

/** A file that is closed to the reader by now is called for him as the link is. */
export const knowsDocument = (
  visit: Visit,
  { company_id: companyId, node_id: nodeId }: Pick<LinkRow, 'company_id' | 'node_id'>
) => nodeId === null || mayKnow(visit, { companyId, nodeId });

export function showLink(
  call: Pick<CallContext, 'db' | 'service' | 'now' | 'headers'> & { caller: Caller },
  link: LinkRow
): ShareLink {
  const { db, now } = call;
  const more = db.one<{ created_by_name: string; document_name: string; deliveries: number }>(
    `SELECT (SELECT ${personSql()} FROM users WHERE id = created_by) AS created_by_name,
       ${documentNameSql} AS document_name,
       (SELECT count(*) FROM share_deliveries WHERE link_id = :id AND is_unsure = 0) AS deliveries
     FROM share_links WHERE id = :id`,
    { id: link.id }
  )!;
  return {
    id: link.id,
    node_id: link.node_id === null ? null : String(link.node_id),
    document_id: link.document_id,
    invoice_id: link.invoice_id,
    invoice_artifact: link.invoice_artifact,
    name: link.name,
    document_name: knowsDocument(visitOf(call), link) ? more.document_name : link.name,
    message: link.message,
    allow_download: Boolean(link.allow_download),
    watermark: Boolean(link.watermark),
    is_active: stateOf(db, link, now) === 'open',
    has_password: link.password_hash !== null,
    expires_at: link.expires_at,
    max_views: link.max_views,
    views: link.views,
    url: pageAddress(call, `/s/${link.public_id}`),
    created_at: link.created_at,
    created_by_name: more.created_by_name ?? '',
    deliveries: more.deliveries
  };
}
