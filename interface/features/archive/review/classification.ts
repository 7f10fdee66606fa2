import type { ArchiveReviewItem } from '#contract/archive-review.ts';

// The words of the review are Serbian in every language, as are the names of the types.

/** What the reading of a document says about its type. */
export function classificationBadge(item: ArchiveReviewItem): { badge: string; detail?: string } | undefined {
  if (item.state === 'ai_classified') {
    return {
      badge: item.document_group_name || 'Klasifikovano',
      detail: item.document_type_name || undefined
    };
  }
  if (item.ai_matched_group_id && item.matched_group_name) {
    return { badge: item.matched_group_name, detail: item.matched_subgroup_name || undefined };
  }
  return item.ai_suggested_group || item.ai_suggested_subgroup
    ? { badge: item.ai_suggested_group || 'Predlog', detail: item.ai_suggested_subgroup || undefined }
    : undefined;
}

/** In a word, and whether somebody has to look at the document. */
export function certaintyOf(item: ArchiveReviewItem) {
  if (item.state === 'ai_classified') return { label: 'Sigurno', isSure: true };
  if (!item.type_id) return { label: '', isSure: false };
  return { label: item.ai_matched_group_id ? 'Verovatno' : 'Nesigurno', isSure: false };
}
