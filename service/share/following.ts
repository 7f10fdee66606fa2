import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { keepFile, shownSql, type LinkRow, type SharedFile } from './links.ts';

type Version = Omit<SharedFile, 'id'>;

/** How a file was before its last changes, by the name that it has now. */
export const versionOf = (db: Database, nodeId: number, changes = 0) =>
  db.one<Version>(
    `SELECT name, mime_type, versions.size, hash FROM drive_nodes n
     JOIN drive_versions versions ON node_id = n.id AND number = content - :changes WHERE n.id = :nodeId`,
    { nodeId, changes }
  )!;

/**
 * The links by which rules have shared a file, also those that were withdrawn. One that keeps the file may still show it as
 * it is now, as long as only its name has changed.
 */
export const listRuleLinks = (db: Database, nodeId: number) =>
  db.all<LinkRow & { follows: number; is_current: number }>(
    `SELECT share_links.*, follows, follows OR EXISTS (
       SELECT 1 FROM share_link_files kept JOIN drive_nodes n ON n.id = :nodeId
       JOIN drive_versions versions ON versions.node_id = n.id AND number = content AND versions.hash = kept.hash
       WHERE link_id = share_links.id AND (share_links.node_id IS NOT NULL OR kept.node_id = :nodeId)) AS is_current
     FROM (${shownSql}) files JOIN share_links ON share_links.id = link_id
     WHERE files.node_id = :nodeId AND NOT is_handmade`,
    { nodeId }
  );

/** Those of the files that a link has ever shown. Of thousands that are new, none has. */
export const listWithLinks = (db: Database, nodeIds: string[]) =>
  db.all<{ id: number }>(
    `SELECT files.id FROM (SELECT CAST(value AS INTEGER) AS id FROM json_each(:nodeIds)) AS files
     WHERE EXISTS (SELECT 1 FROM share_links WHERE node_id = files.id)
       OR EXISTS (SELECT 1 FROM share_link_files WHERE node_id = files.id)`,
    { nodeIds: JSON.stringify(nodeIds) }
  );

type Rules = {
  /** Whether a link is one of theirs. */
  haveMade: (link: LinkRow) => boolean;
  /** Who has got it by them. To others somebody has sent it by hand: they follow the file for as long as it lives. */
  receiversOf: (db: Database, link: LinkRow) => string[];
  /** To whom they show what a file of the company becomes. */
  listPresent: (db: Database, companyId: string, nodeId: number) => string[];
  /** Sends it to those of them who have only an old version. */
  catchUp: (db: Database, companyId: string, nodeId: number) => void;
};

/**
 * Whoever gets nothing any more by a rule keeps each file as he has it: what it becomes later is for those who still get
 * it. Whoever is back gets a new link once the file changes.
 */
export function followRules(rules: Rules) {
  const follow = (db: Database, nodeId: number, before: () => Version) => {
    const links = listRuleLinks(db, nodeId).filter(rules.haveMade);
    // Rules share nothing but their own company's files.
    const companyId = links[0]?.company_id;
    if (!companyId) return;
    const present = new Set(rules.listPresent(db, companyId, nodeId).map((email) => email.toLowerCase()));
    for (const link of links) {
      if (!link.follows || link.withdrawn_at) continue;
      const isForAll = rules.receiversOf(db, link).every((email) => present.has(email.toLowerCase()));
      if (!isForAll) keepFile(db, link, nodeId, before());
    }
    rules.catchUp(db, companyId, nodeId);
  };
  during('file.saved', (db, { nodeId }) => follow(db, nodeId, () => versionOf(db, nodeId, 1)));
  during('drive.renamed', (db, { nodeId, before: name }) =>
    follow(db, nodeId, () => ({ ...versionOf(db, nodeId), name }))
  );
}
