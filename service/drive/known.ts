import { drivePermission } from '#contract/drive.ts';
import type { Visit } from './nodes.ts';
import { listWorkspaces } from './workspaces.ts';

const { read } = drivePermission;

/**
 * What `mayKnow` says of one file, for lists that are too long to ask for each: whether the caller may know all files,
 * folders and drives whose ids stand in a column of JSON.
 */
export function knownSql(
  { db, viewer }: Visit,
  companyId: string,
  column: string
): { sql: string; values: Record<string, string> } {
  if (viewer.isAdministrator(companyId)) return { sql: 'TRUE', values: {} };
  const held = [
    ...viewer.grantsIn(companyId),
    ...[...viewer.sharedRoots()].filter(([id]) => viewer.rightsOn(id)?.sharedRoot)
  ];
  const whole = held.filter(([, { inside }]) => inside & read).map(([id]) => id);
  const drives = listWorkspaces(db, companyId).filter((drive) => whole.includes(drive.root_id));
  const roots = drives.map((drive) => drive.root_id);
  return {
    sql: `NOT EXISTS (
      SELECT 1 FROM json_each(${column}) LEFT JOIN drive_nodes n ON n.id = value
      WHERE NOT coalesce(
        n.workspace_id IN (SELECT value FROM json_each(:knownDrives))
        OR value IN (SELECT value FROM json_each(:knownNodes))
        OR coalesce(n.origin_id, n.parent_id) IN (${insideSql}), FALSE))`,
    values: {
      knownDrives: JSON.stringify(drives.map(({ id }) => id)),
      knownNodes: JSON.stringify([
        ...drives.map(({ id }) => id),
        ...held.filter(([, { self }]) => self & read).map(([id]) => id)
      ]),
      knownFolders: JSON.stringify(whole.filter((id) => !roots.includes(id)))
    }
  };
}

/** The folders that were given with what lies in them, and all folders inside, also those in the trash. */
const insideSql = `
  WITH RECURSIVE inside (id) AS (
    SELECT value FROM json_each(:knownFolders)
    UNION SELECT n.id FROM inside JOIN drive_nodes n ON n.parent_id = inside.id AND n.is_file = 0
    UNION SELECT n.id FROM inside JOIN drive_nodes n ON n.origin_id = inside.id
  ) SELECT id FROM inside`;
