/*
 * Judges a document by its dates and flags: how long it must still be kept, its status in the
 * archive and its icon. Both kinds of dates go through the same reading and the same count of
 * days, so a day means the same for retention and for signatures.
 */
import type { LibraryDocument, libraryStatuses } from '#contract/archive-documents.ts';
import { fileKind, iconOfKind } from '#components/file-look.ts';
import type { IconName } from '#components/icons.ts';

const dayLength = 86_400_000;

export type RetentionInfo =
  | { permanent: true }
  | { unknown: true }
  | {
      permanent: false;
      end: Date;
      /**
       * Below 0 only once a full day has passed: for an end at midnight today it is 0 until the
       * next midnight.
       */
      daysLeft: number;
      yearsLeft: number;
      expiringSoon: boolean;
      expired: boolean;
    };

const soonDays = 60;
/** Whole days, rounded up: what ends later today has 0 left. */
const daysUntil = (end: Date) => Math.ceil((end.getTime() - Date.now()) / dayLength) + 0;

/** A day begins where the user is, and not in Greenwich. */
function readDate(text: string | null | undefined) {
  // A missing text becomes an empty one, which gives an invalid date and so undefined.
  const date = new Date(/^\d{4}-\d\d-\d\d$/.test(text ?? '') ? `${text}T00:00:00` : (text ?? ''));
  return Number.isNaN(date.getTime()) ? undefined : date;
}

type Kept = { save_duration?: unknown; create_date?: string | null };

/** How long a document is still kept. */
export function retentionInfo({ save_duration: duration, create_date: start }: Kept): RetentionInfo {
  const years = Number(duration) || 0;
  if (years <= 0 || years >= 1000) return { permanent: true };
  const end = readDate(start);
  if (!end) return { unknown: true };
  // Changes the date that was just made for this call. Years are whole, and 29 February plus one
  // year rolls over to 1 March.
  end.setFullYear(end.getFullYear() + Math.trunc(years));
  const daysLeft = daysUntil(end);
  return {
    permanent: false,
    end,
    daysLeft,
    yearsLeft: Math.max(0, Math.round(daysLeft / 365)),
    expiringSoon: daysLeft >= 0 && daysLeft <= soonDays,
    expired: daysLeft < 0
  };
}

export type ArchiveDocumentStatus = (typeof libraryStatuses)[number];
const signatureSoonDays = 30;

type Judged = Partial<Pick<LibraryDocument, 'needs_review' | 'reviewed_at' | 'has_file' | 'valid_until'>>;

export function documentArchiveStatus(document: Judged): ArchiveDocumentStatus {
  // The order decides: a document still to be reviewed says so even if its file is missing.
  if (document.needs_review && !document.reviewed_at) return 'needs_review';
  if (document.has_file === false) return 'no_file';
  const end = readDate(document.valid_until);
  const days = end && daysUntil(end);
  return days !== undefined && days >= 0 && days <= signatureSoonDays ? 'expiring' : 'archived';
}

export function archiveDocumentIcon(
  document: Partial<Pick<LibraryDocument, 'is_fiscal' | 'file_type' | 'has_file'>>
): IconName {
  if (document.is_fiscal) return 'lucide:receipt';
  const kind = fileKind(document.file_type ?? '');
  return kind === 'other' && !document.has_file ? 'lucide:file-x' : iconOfKind(kind);
}
