/*
 * Chooses an icon and a CSS colour variable for an attachment, and recognises calendar files, by
 * MIME type or file name. Both are lowercased first, since the patterns know only small letters.
 */
import type { IconName } from '#components/icons.ts';
import type { EmailAttachment } from '#contract/email.ts';

type File = Pick<EmailAttachment, 'mime_type' | 'filename'>;

/** The first row that fits counts: senders often name no type, or a wrong one. */
const kinds: [IconName, color: string, type: RegExp, name: RegExp][] = [
  ['mdi:file-pdf-box', 'red', /pdf/, /\.pdf$/],
  ['mdi:file-excel-box', 'green', /spreadsheet|excel/, /\.(xlsx?|csv)$/],
  ['mdi:file-word-box', 'blue', /word/, /\.docx?$/],
  ['mdi:file-powerpoint-box', 'orange', /presentation|powerpoint/, /\.pptx?$/],
  ['mdi:file-image', 'blue', /image/, /\.(png|jpe?g|gif|webp|svg|heic)$/],
  ['mdi:calendar', 'action', /calendar/, /\.ics$/],
  ['mdi:file-music', 'neutral', /audio/, /\.(mp3|wav|m4a|ogg|flac)$/],
  ['mdi:file-video', 'neutral', /video/, /\.(mp4|mov|avi|mkv|webm)$/],
  ['mdi:folder-zip', 'neutral', /zip|compressed/, /\.(zip|rar|7z|tar|gz)$/],
  ['mdi:file-document-outline', 'neutral', /text/, /\.(txt|rtf|md)$/]
];

export function attachmentIcon({ mime_type, filename }: File) {
  const type = mime_type.toLowerCase();
  const name = filename.toLowerCase();
  // Type and name are tried together row by row, so application/pdf named a.docx stops at the pdf
  // row and is red.
  const [icon, color] = kinds.find(([, , ofType, ofName]) => ofType.test(type) || ofName.test(name)) ?? [
    'mdi:file-outline' as const,
    'neutral'
  ];
  return { icon, color: `var(--${color})` };
}

/**
 * One sign is enough: invite.ics sent as application/octet-stream counts, and so does
 * text/calendar under another name.
 */
export const isInvitation = ({ mime_type, filename }: File) =>
  mime_type.toLowerCase().includes('calendar') || filename.toLowerCase().endsWith('.ics');
