import type { DelovodnikEntry } from '#contract/registry-book.ts';
import type { IconName } from '#components/icons.ts';

/** What an entry is about, each with its icon. */
export const fileKindIcons = {
  archive: 'lucide:file-archive',
  excel: 'lucide:file-spreadsheet',
  image: 'lucide:file-image',
  invoice: 'lucide:receipt-text',
  manual: 'lucide:notebook-pen',
  other: 'lucide:file',
  pdf: 'lucide:file-text',
  presentation: 'lucide:presentation',
  text: 'lucide:file-code-2',
  word: 'lucide:file-type-2'
} satisfies Record<string, IconName>;
export type FileKind = keyof typeof fileKindIcons;

/** Extensions, and parts of media types. */
const signs: [FileKind, extensions: string[], mediaType: string][] = [
  ['pdf', ['pdf'], 'application/pdf'],
  ['word', ['doc', 'docx', 'odt', 'rtf'], 'wordprocessingml'],
  ['excel', ['xls', 'xlsx', 'xlsm', 'ods', 'csv'], 'spreadsheetml'],
  ['image', ['png', 'jpg', 'jpeg', 'webp', 'gif', 'tif', 'tiff', 'bmp', 'heic'], 'image/'],
  ['presentation', ['ppt', 'pptx', 'odp'], 'presentationml'],
  ['archive', ['zip', 'rar', '7z'], ''],
  ['text', ['xml', 'json', 'txt'], '']
];

type Entry = Partial<
  Pick<
    DelovodnikEntry,
    'document_id' | 'invoice_id' | 'receipt_id' | 'drive_node_id' | 'document_file_type' | 'sadrzaj'
  >
>;

export const isLinked = (entry: Entry) =>
  Boolean(entry.document_id || entry.invoice_id || entry.receipt_id || entry.drive_node_id);

export function delovodnikFileKind(entry: Entry): FileKind {
  if (!isLinked(entry)) return 'manual';
  if (entry.invoice_id || entry.receipt_id) return 'invoice';
  const type = (entry.document_file_type ?? '').trim().toLowerCase().replace(/^\./, '');
  const sign = type || endingOf((entry.sadrzaj ?? '').trim().toLowerCase());
  const found = signs.find(
    ([, extensions, mediaType]) => extensions.includes(sign) || (mediaType && sign.includes(mediaType))
  );
  return found?.[0] ?? 'other';
}

const endingOf = (name: string) => (name.includes('.') ? name.slice(name.lastIndexOf('.') + 1) : '');
