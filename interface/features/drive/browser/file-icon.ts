import type { IconName } from '#components/icons.ts';
import type { DriveNode } from '#contract/drive.ts';

const icons: [IconName, extensions: string[]][] = [
  ['lucide:file-text', ['pdf', 'txt', 'md', 'rtf']],
  ['lucide:file-type', ['doc', 'docx', 'odt']],
  ['lucide:file-spreadsheet', ['xls', 'xlsx', 'ods', 'csv']],
  ['lucide:presentation', ['ppt', 'pptx', 'odp']],
  ['lucide:image', ['jpg', 'jpeg', 'png', 'gif', 'webp', 'svg', 'heic', 'tif', 'tiff', 'bmp']],
  ['lucide:file-archive', ['zip', 'rar', '7z', 'tar', 'gz']],
  ['lucide:file-video', ['mp4', 'mov', 'avi', 'mkv', 'webm']],
  ['lucide:file-music', ['mp3', 'wav', 'ogg', 'm4a']],
  ['lucide:file-code', ['xml', 'json', 'html']]
];

/** The icon of a file, by the ending of its name. */
export function fileIcon(name: string): IconName {
  const extension = name.split('.').at(-1)?.toLowerCase() ?? '';
  return icons.find(([, extensions]) => extensions.includes(extension))?.[0] ?? 'lucide:file';
}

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
