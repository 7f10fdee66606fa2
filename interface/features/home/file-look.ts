import type { IconName } from '#components/icons.ts';

type FileTone = 'pdf' | 'word' | 'sheet' | 'slides' | 'image' | 'archive' | 'media' | 'text' | 'generic';

const looks: [icon: IconName, tone: FileTone, extensions: string[]][] = [
  ['mdi:file-pdf-box', 'pdf', ['pdf']],
  ['mdi:file-word-box', 'word', ['doc', 'docx', 'odt', 'rtf']],
  ['mdi:file-excel-box', 'sheet', ['xls', 'xlsx', 'ods', 'csv']],
  ['mdi:file-powerpoint-box', 'slides', ['ppt', 'pptx', 'odp']],
  ['mdi:file-image-box', 'image', ['jpg', 'jpeg', 'png', 'gif', 'webp', 'svg', 'heic']],
  ['mdi:folder-zip', 'archive', ['zip', 'rar', '7z', 'tar', 'gz']],
  ['mdi:file-video', 'media', ['mp4', 'mov', 'avi', 'mkv', 'webm']],
  ['mdi:file-music', 'media', ['mp3', 'wav', 'ogg', 'm4a']],
  ['mdi:file-document-outline', 'text', ['txt', 'md', 'json', 'xml']]
];

/** Icon and tone of a file, by the ending of its name. */
export function fileLook(name: string): { icon: IconName; tone: FileTone } {
  const extension = name.includes('.') ? name.split('.').at(-1)!.toLowerCase() : '';
  const [icon, tone] = looks.find(([, , extensions]) => extensions.includes(extension)) ?? [
    'mdi:file-outline' as const,
    'generic' as const
  ];
  return { icon, tone };
}
