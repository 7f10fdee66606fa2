import { drivePermission, type DriveNode, type DriveWorkspace } from '#contract/drive.ts';
import { nameSortKey } from '#domain/drive-names.ts';

/** What the drive can show. "files" and "shared" show a folder, the others a list of their own. */
export const driveViews = [
  'files',
  'recent',
  'starred',
  'trash',
  'shared',
  'sharedByMe',
  'restricted',
  'audit',
  'permissions',
  'roles',
  'auditLogs',
  'sharedLinks',
  'storage',
  'workflows'
] as const;
export type DriveView = (typeof driveViews)[number];

/** A refusal of the drive itself, made before anything reaches the service. */
export type DriveGuardResult = { ok: false; code: string; message: string };

/** Nobody changes such a drive by hand: the system keeps it, or puts it together. */
export const isProtected = (workspace: Pick<DriveWorkspace, 'is_system' | 'is_synthetic'> | null) =>
  workspace?.is_system === true || workspace?.is_synthetic === true;

/** Whether the page offers a deed. The service has the last word. */
export function hasItemPermission(
  item: Pick<DriveNode, 'allow_mask' | 'is_external_read_only' | 'workspace'>,
  right: number,
  sharedView = false
) {
  const { read, write, delete: remove } = drivePermission;
  if (item.is_external_read_only && right & (write | remove)) return false;
  if (right !== read) {
    // Of what others share, a drive that doesn't say what it is counts as the system's.
    if (sharedView ? item.workspace?.is_system !== false : isProtected(item.workspace)) return false;
  }
  return Boolean((item.allow_mask ?? 0) & right);
}

const typeNames: Record<string, string> = {
  'application/pdf': 'PDF',
  'image/jpeg': 'JPG',
  'image/png': 'PNG',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': 'DOCX',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': 'XLSX'
};

/** "PDF" for lists. */
export function fileTypeLabel({ name, mime_type }: Pick<DriveNode, 'name' | 'mime_type'>) {
  return typeNames[mime_type] ?? (/\.([^.\s]+)$/.exec(name)?.[1]?.toUpperCase() || '-');
}

/** The day that counts in a view: of the last opening, of the deletion, else of the last change. */
export function itemDisplayDate(item: DriveNode, view: DriveView) {
  const own = view === 'recent' ? item.accessed_at : view === 'trash' ? item.deleted_at : null;
  if (own && !Number.isNaN(Date.parse(own))) return new Date(own);
  if (item.modified) return new Date(item.modified * 1000);
  const written = item.updated_at || item.created_at;
  return written ? new Date(written) : undefined;
}

export type DriveSortKey = 'name' | 'size' | 'modified' | 'accessed' | 'deleted';

/** Names are folded once; a folder is sorted again with every page that arrives. */
const nameKeys = new WeakMap<DriveNode, string>();

function nameKeyOf(item: DriveNode) {
  let key = nameKeys.get(item);
  if (key === undefined) nameKeys.set(item, (key = nameSortKey(item.name ?? '')));
  return key;
}

const sortValues: Record<DriveSortKey, (item: DriveNode) => string | number> = {
  name: nameKeyOf,
  size: (item) => item.size_bytes ?? 0,
  modified: (item) => itemDisplayDate(item, 'files')?.getTime() ?? 0,
  accessed: (item) => itemDisplayDate(item, 'recent')?.getTime() ?? 0,
  deleted: (item) => itemDisplayDate(item, 'trash')?.getTime() ?? 0
};

/** Folders stand before files, but for lists that follow what happened last. */
export function sortDriveItems(items: DriveNode[], key: DriveSortKey, direction: 'asc' | 'desc') {
  const valueOf = sortValues[key] ?? nameKeyOf;
  const sign = direction === 'desc' ? -1 : 1;
  const sort = (part: DriveNode[]) =>
    part.toSorted((one, other) => {
      const [a, b] = [valueOf(one), valueOf(other)];
      return a === b ? 0 : a < b ? -sign : sign;
    });
  if (key === 'accessed' || key === 'deleted') return sort(items);
  return [...sort(items.filter(({ isDir }) => isDir)), ...sort(items.filter(({ isDir }) => !isDir))];
}
