import type { DriveNode } from '#contract/drive.ts';
import { formatDate, formatSize } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import { itemDisplayDate, type DriveView } from '../store/records.ts';

/** "-" for what has no size of its own. */
export const formatFileSize = ({ size_bytes: size }: Pick<DriveNode, 'size_bytes'>) =>
  size > 0 ? formatSize(size) : '-';

export const dateText = (item: DriveNode, view: DriveView) => formatDate(itemDisplayDate(item, view));

/** Whose folder or file stands here. Inside a shared folder its head says it for all. */
export const sharingCompany = (item: DriveNode) =>
  item.is_shared_mount || !item.parent_id ? item.source_company : null;

/** What is said below a name, in the words of the view that shows it. */
export function remarkOn(item: DriveNode, view: DriveView) {
  const company = sharingCompany(item)?.name;
  if (view === 'trash') {
    return [
      item.original_parent_name && `${translate('drive.originalLocation')}: ${item.original_parent_name}`,
      item.deleted_by_name && `${translate('drive.deletedBy')}: ${item.deleted_by_name}`,
      item.descendant_count > 0 &&
        translate('drive.containsItems', { values: { count: item.descendant_count } })
    ]
      .filter(Boolean)
      .join(' · ');
  }
  if (company) return translate('drive.folderSharing.sharedByCompany', { values: { company } });
  if (item.shared_by?.name && !item.parent_id)
    return `${translate('drive.colSharedBy')} ${item.shared_by.name}`;
  return view === 'recent' || view === 'starred' ? item.workspace.name : '';
}
