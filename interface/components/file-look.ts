import type { IconName } from './icons.ts';
import { colorOf, type RecordColor } from './palette.ts';

const kinds = {
  pdf: ['lucide:file-text', 'red', ['pdf']],
  word: ['lucide:file-type', 'blue', ['doc', 'docx', 'odt', 'rtf']],
  excel: ['lucide:file-spreadsheet', 'green', ['xls', 'xlsx', 'xlsm', 'ods', 'csv']],
  presentation: ['lucide:presentation', 'orange', ['ppt', 'pptx', 'odp']],
  image: ['lucide:image', 'teal', ['jpg', 'jpeg', 'png', 'gif', 'webp', 'svg', 'heic', 'tif', 'tiff', 'bmp']],
  archive: ['lucide:file-archive', 'gray', ['zip', 'rar', '7z', 'tar', 'gz']],
  video: ['lucide:file-video', 'gray', ['mp4', 'mov', 'avi', 'mkv', 'webm']],
  sound: ['lucide:file-music', 'gray', ['mp3', 'wav', 'ogg', 'm4a']],
  text: ['lucide:file-text', 'gray', ['txt', 'md', 'xml', 'json', 'html']],
  other: ['lucide:file', 'gray', []]
} satisfies Record<string, [IconName, RecordColor['id'], extensions: string[]]>;
export type FileKind = keyof typeof kinds;

/** What a file is, by the ending of its name, or by that ending alone. */
export function fileKind(name: string): FileKind {
  const ending = name.split('.').at(-1)!.toLowerCase();
  const known = Object.entries(kinds).find(([, [, , endings]]) => (endings as string[]).includes(ending));
  return known ? (known[0] as FileKind) : 'other';
}

export const iconOfKind = (kind: FileKind): IconName => kinds[kind][0];
export const fileIcon = (name: string) => iconOfKind(fileKind(name));
export const fileColor = (name: string) => colorOf(kinds[fileKind(name)][1]).value;
