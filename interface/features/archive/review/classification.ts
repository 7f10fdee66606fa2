/*
 * Puts into words what is known of a document's type and how sure that is. Both functions look
 * first at whether it is classified; after that the badge falls back from a match to a suggestion,
 * while the certainty hangs on the type and the matched group.
 */
import type { ArchiveReviewItem } from '#contract/archive-review.ts';
import { translate } from '#core/language.svelte.ts';

/** What the reading of a document says about its type. */
export function classificationBadge(item: ArchiveReviewItem): { badge: string; detail?: string } | undefined {
  if (item.state === 'ai_classified') {
    return {
      badge: item.document_group_name || translate('archive.review.classified'),
      detail: item.document_type_name || undefined
    };
  }
  // A match without a name has nothing to show, so it falls through to the suggestion.
  if (item.ai_matched_group_id && item.matched_group_name) {
    return { badge: item.matched_group_name, detail: item.matched_subgroup_name || undefined };
  }
  return item.ai_suggested_group || item.ai_suggested_subgroup
    ? {
        badge: item.ai_suggested_group || translate('archive.review.suggestion'),
        detail: item.ai_suggested_subgroup || undefined
      }
    : undefined;
}

/** In a word, and whether somebody has to look at the document. */
export function certaintyOf(item: ArchiveReviewItem): {
  label?: `archive.review.${'certain' | 'probable' | 'doubtful'}`;
  isSure?: boolean;
  isDoubtful?: boolean;
} {
  if (item.state === 'ai_classified') return { label: 'archive.review.certain', isSure: true };
  // Without a type there is no label, not even a doubtful one.
  if (!item.type_id) return {};
  return item.ai_matched_group_id
    ? { label: 'archive.review.probable' }
    : { label: 'archive.review.doubtful', isDoubtful: true };
}
