import type { ShareLink } from '#contract/share.ts';
import type { Database } from '../core/database.ts';
import { pageAddress, type CallContext } from '../core/handle.ts';
import { findPlace } from '../drive/rights.ts';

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
};

/** A file as it stands behind a link: that of the drive as it is now, others as they were shared. */
export type SharedFile = { id: string; name: string; mime_type: string; size: number; hash: string };

export function listSharedFiles(db: Database, link: LinkRow): SharedFile[] {
  if (link.node_id === null) {
    return db.all(
      'SELECT id, name, mime_type, size, hash FROM share_link_files WHERE link_id = :id ORDER BY place',
      {
        id: link.id
      }
    );
  }
  return db.all(
    `SELECT CAST(n.id AS TEXT) AS id, n.name, n.mime_type, versions.size, versions.hash
     FROM drive_nodes n JOIN drive_versions versions ON versions.node_id = n.id AND versions.number = n.content
     WHERE n.id = :nodeId`,
    { nodeId: link.node_id }
  );
}

export type LinkState = 'open' | 'gone' | 'expired' | 'used-up';

/** What lies in the trash is shared no more; it is again when it comes back. */
export function stateOf(db: Database, link: LinkRow, now: string): LinkState {
  if (link.withdrawn_at) return 'gone';
  if (link.node_id !== null) {
    const place = findPlace(db, link.node_id);
    if (!place || place.isTrashed) return 'gone';
  }
  if (link.expires_at && link.expires_at <= now) return 'expired';
  return link.max_views !== null && link.views >= link.max_views ? 'used-up' : 'open';
}

export function showLink(
  { db, service, now, headers }: Pick<CallContext, 'db' | 'service' | 'now' | 'headers'>,
  link: LinkRow
): ShareLink {
  const more = db.one<{ created_by_name: string; deliveries: number }>(
    `SELECT (SELECT trim(first_name || ' ' || last_name) FROM users WHERE id = :userId) AS created_by_name,
       (SELECT count(*) FROM share_deliveries WHERE link_id = :id) AS deliveries`,
    { userId: link.created_by, id: link.id }
  )!;
  return {
    id: link.id,
    node_id: link.node_id === null ? null : String(link.node_id),
    document_id: link.document_id,
    invoice_id: link.invoice_id,
    invoice_artifact: link.invoice_artifact,
    name: link.name,
    message: link.message,
    allow_download: Boolean(link.allow_download),
    watermark: Boolean(link.watermark),
    is_active: stateOf(db, link, now) === 'open',
    has_password: link.password_hash !== null,
    expires_at: link.expires_at,
    max_views: link.max_views,
    views: link.views,
    url: pageAddress({ service, headers }, `/s/${link.public_id}`),
    created_at: link.created_at,
    created_by_name: more.created_by_name ?? '',
    deliveries: more.deliveries
  };
}
