import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { followedSql, keepFile, type LinkRow, type SharedFile } from './links.ts';

type Version = Omit<SharedFile, 'id'>;

/** How a file was before its last changes, by the name that it has now. */
export const versionOf = (db: Database, nodeId: number, changes = 0) =>
  db.one<Version>(
    `SELECT name, mime_type, versions.size, hash FROM drive_nodes n
     JOIN drive_versions versions ON node_id = n.id AND number = content - :changes WHERE n.id = :nodeId`,
    { nodeId, changes }
  )!;

type Listener = (db: Database, nodeId: number, links: LinkRow[], keep: (link: LinkRow) => void) => void;

/**
 * Whoever gets nothing any more by a rule keeps each file as he has it: what it becomes later is for those who still get
 * it. When a file changes, its rules hear which of their links follow it, and say which keep showing it as it was.
 */
export function duringChange(listener: Listener) {
  const tell = (db: Database, nodeId: number, before: () => Version) => {
    const links = db.all<LinkRow>(
      `SELECT share_links.* FROM (${followedSql}) followed JOIN share_links ON share_links.id = link_id
       WHERE followed.node_id = :nodeId AND withdrawn_at IS NULL AND NOT is_handmade`,
      { nodeId }
    );
    listener(db, nodeId, links, (link) => keepFile(db, link, nodeId, before()));
  };
  during('file.saved', (db, { nodeId }) => tell(db, nodeId, () => versionOf(db, nodeId, 1)));
  during('drive.renamed', (db, { nodeId, before: name }) =>
    tell(db, nodeId, () => ({ ...versionOf(db, nodeId), name }))
  );
}
