import type { Database } from '../core/database.ts';
import type { Place, Viewer } from './rights.ts';

/** A file or a whole folder: `filesAt` says which files that is. */
export type DriveEvent = {
  companyId: string;
  nodeId: number;
  /** The folder in which it lies; of what is in the trash, the one in which it lay. */
  folderId: number | null;
  /** Nobody where the system did it by itself. */
  userId: string | undefined;
};

declare module '../core/events.ts' {
  interface EventMap {
    /** A file has new content, whoever or whatever wrote it: uploads, editors, copies, the archive, synchronisation. */
    'file.saved': { nodeId: number };
    /** Somebody has brought a file into the drive, or a newer one over one that was there. */
    'drive.uploaded': DriveEvent & { isNew: boolean };
    'drive.renamed': { nodeId: number; name: string; before: string };
    'drive.moved': DriveEvent & { fromId: number | null };
    'drive.trashed': DriveEvent;
    'drive.restored': DriveEvent;
    /** For ever. All of it is still there to be read, but in nobody's sight once this change is made. */
    'drive.deleted': DriveEvent;
  }
}

export const eventOf = ({ viewer }: { viewer: Viewer }, { workspace, path }: Place): DriveEvent => ({
  companyId: workspace.company_id,
  nodeId: path[0]!.id,
  folderId: path[1]?.id ?? null,
  userId: viewer.userId
});

/** Folders below and with `:id`. Files hold nothing, so only folders are walked. */
export const foldersSql = `
  WITH RECURSIVE folders (id) AS (
    SELECT :id UNION ALL
    SELECT n.id FROM folders JOIN drive_nodes n ON n.parent_id = folders.id AND n.is_file = 0
  )`;

/** The file itself, or all files in a folder and below it. */
export const filesAt = (db: Database, nodeId: number) =>
  db
    .all<{ id: number }>(
      `${foldersSql} SELECT id FROM drive_nodes WHERE id = :id AND is_file = 1
       UNION ALL SELECT n.id FROM folders JOIN drive_nodes n ON n.parent_id = folders.id AND n.is_file = 1`,
      { id: nodeId }
    )
    .map(({ id }) => id);
