/*
 * Turns the state of an archived document into what the page shows: a label and an icon for its
 * status, and a text about how long it must still be kept. That text rests on retentionInfo, whose
 * cases are tried in turn: unknown, permanent, expired, then soon to expire or a count of years.
 * The first that fits wins.
 */
import type { LibraryDocument } from '#contract/archive-documents.ts';
import type { IconName } from '#components/icons.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { retentionText } from '#core/retention-words.ts';
import { retentionInfo, type ArchiveDocumentStatus } from './document-state.ts';

export const statusLooks: Record<ArchiveDocumentStatus, { label: PlainMessageKey; icon: IconName }> = {
  needs_review: { label: 'documents.workspace.statuses.needsReview', icon: 'lucide:hourglass' },
  no_file: { label: 'documents.workspace.statuses.noFile', icon: 'lucide:file-x' },
  expiring: { label: 'documents.workspace.statuses.expiring', icon: 'lucide:clock-alert' },
  archived: { label: 'documents.workspace.statuses.archived', icon: 'lucide:archive' }
};

/** What is still to be waited for, and whether somebody should act. */
export function retentionLeft(document: LibraryDocument) {
  const info = retentionInfo(document);
  // The type that somebody will choose sets it.
  const isOpen = document.needs_review && !document.type_id;
  // Goes first, because the test for 'unknown' also narrows the type: permanent, expired and the
  // counts can be read only after it.
  if (isOpen || 'unknown' in info)
    return { text: translate('documents.workspace.retentionUnknown'), isUrgent: false };
  if (info.permanent) {
    const { rok_cuvanja_tip: kind, rok_cuvanja_uslov: condition } = document;
    // Nothing counts its years, but it isn't kept for ever either.
    const hasOtherEnd = kind === 'UNTIL_CONDITION' || kind === 'UNTIL_ARCHIVE_HANDOVER';
    // Zero years are passed, since the end hangs on a condition or a handover and not on a count.
    const text = hasOtherEnd
      ? retentionText(kind, 0, condition)
      : translate('documents.workspace.retentionPermanent');
    return { text, isUrgent: false };
  }
  // Only a term that has run out or soon will is urgent.
  if (info.expired) return { text: translate('documents.workspace.retentionExpired'), isUrgent: true };
  return info.expiringSoon
    ? {
        text: translate('documents.workspace.retentionExpiresInDays', { values: { count: info.daysLeft } }),
        isUrgent: true
      }
    : {
        text: translate('documents.workspace.retentionYears', { values: { count: info.yearsLeft } }),
        isUrgent: false
      };
}
