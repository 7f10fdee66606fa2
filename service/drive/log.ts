import type { driveAuditCategories, FolderActivityRecord } from '#contract/drive-access.ts';
import type { Database } from '../core/database.ts';
import type { Place } from './rights.ts';
import type { Visit } from './nodes.ts';

type Category = (typeof driveAuditCategories)[number];

/** What people who share a folder hear of, and to which category of the audit it belongs. */
const categories: Record<FolderActivityRecord['action'], Category> = {
  created: 'structure',
  uploaded: 'content',
  changed: 'content',
  renamed: 'structure',
  moved: 'structure',
  copied: 'content',
  deleted: 'trash',
  restored: 'trash'
};
export const activityActions = Object.keys(categories);

type Entry = {
  action: string;
  category?: Category;
  outcome?: 'success' | 'denied';
  isFile?: boolean;
  details?: Record<string, unknown>;
};

/** Keeps what was done to a node, for the drive's history and for those who work in the same shared folder. */
export function writeLog(
  { db, viewer, now }: Visit,
  { workspace, path }: Place,
  { action, category, outcome = 'success', isFile = false, details = {} }: Entry
) {
  const [node] = path;
  const shared = sharedFolders(db);
  db.insert('drive_log', {
    company_id: workspace.company_id,
    at: now,
    user_id: viewer.userId,
    category: category ?? categories[action as keyof typeof categories],
    outcome,
    action,
    node_id: node?.id,
    parent_id: node?.parent_id,
    is_file: isFile,
    name: node?.name ?? '',
    workspace_name: workspace.name,
    shared_root_id: path.find(({ id }) => shared.has(id))?.id,
    details: JSON.stringify(details)
  });
}

/** Folders that companies share with others. */
export const sharedFolders = (db: Database) =>
  db.remember(
    'drive shared folders',
    () =>
      new Set(
        db.all<{ node_id: number }>('SELECT node_id FROM drive_folder_shares').map((row) => row.node_id)
      )
  );
