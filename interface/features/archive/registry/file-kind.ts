/*
 * Decides what kind of thing a registry entry is about, and which icon stands for it. The signs
 * are taken in a fixed order: no link at all, an invoice or receipt, the file type, and last the
 * ending in the content.
 */
import type { DelovodnikEntry } from '#contract/registry-book.ts';
import { fileKind, iconOfKind, type FileKind } from '#components/file-look.ts';
import type { IconName } from '#components/icons.ts';

/** What an entry is about. */
export type EntryKind = FileKind | 'invoice' | 'manual';

export const entryIcon = (kind: EntryKind): IconName =>
  kind === 'invoice' ? 'lucide:receipt-text' : kind === 'manual' ? 'lucide:notebook-pen' : iconOfKind(kind);

/**
 * Searched for within the type, since the media types of office files are long names around these
 * parts.
 */
const partsOfMediaTypes: [part: string, FileKind][] = [
  ['application/pdf', 'pdf'],
  ['wordprocessingml', 'word'],
  ['spreadsheetml', 'excel'],
  ['presentationml', 'presentation'],
  ['image/', 'image']
];

type Entry = Partial<
  Pick<
    DelovodnikEntry,
    'document_id' | 'invoice_id' | 'receipt_id' | 'drive_node_id' | 'document_file_type' | 'sadrzaj'
  >
>;

export const isLinked = (entry: Entry) =>
  Boolean(entry.document_id || entry.invoice_id || entry.receipt_id || entry.drive_node_id);

export function delovodnikFileKind(entry: Entry): EntryKind {
  if (!isLinked(entry)) return 'manual';
  if (entry.invoice_id || entry.receipt_id) return 'invoice';
  // The field may hold a media type or an ending. ' .DOCX' becomes '.docx', fits none of the parts
  // and goes on to fileKind.
  const type = (entry.document_file_type ?? '').trim().toLowerCase();
  const name = (entry.sadrzaj ?? '').trim();
  const ofMedia = partsOfMediaTypes.find(([part]) => type.includes(part))?.[1];
  // A content without an ending is a sentence, whatever its last word.
  return ofMedia ?? fileKind(type || (name.includes('.') ? name : ''));
}
