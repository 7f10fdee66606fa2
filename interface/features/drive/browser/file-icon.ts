import { fileIcon } from '#components/file-look.ts';
import type { IconName } from '#components/icons.ts';
import type { DriveNode } from '#contract/drive.ts';

/** What a user can choose for a folder or a drive. */
export const folderIcons = [
  'lucide:folder',
  'lucide:briefcase',
  'lucide:building-2',
  'lucide:calculator',
  'lucide:car',
  'lucide:file-text',
  'lucide:hammer',
  'lucide:heart',
  'lucide:image',
  'lucide:landmark',
  'lucide:package',
  'lucide:receipt',
  'lucide:scale',
  'lucide:star',
  'lucide:truck',
  'lucide:users'
] as const satisfies IconName[];

/** An icon that isn't offered any more would draw nothing. */
export const chosenIcon = (icon: string | null): IconName | undefined =>
  folderIcons.find((known) => known === icon);

export function nodeIcon(item: DriveNode): IconName {
  if (!item.isDir) return fileIcon(item.name);
  return (
    chosenIcon(item.appearance_icon) ?? (item.is_shared_mount ? 'lucide:folder-symlink' : 'lucide:folder')
  );
}
