/*
 * Checks the badge of a document that is classified, matched, only suggested or unknown.
 */
import { expect, test } from 'vitest';
import type { ArchiveReviewItem } from '#contract/archive-review.ts';
import { classificationBadge } from './classification.ts';

/**
 * Waits, and nothing is known of its type. Each row below changes just the fields of its case.
 */
const item: ArchiveReviewItem = {
  id: 'd1',
  name: 'skan-0412',
  original_name: 'skan-0412.pdf',
  mime_type: 'application/pdf',
  date: '2026-04-12',
  is_reading: false,
  state: 'waiting',
  document_group_name: '',
  document_type_name: '',
  ai_matched_group_id: null,
  matched_group_name: '',
  matched_subgroup_name: '',
  ai_suggested_group: '',
  ai_suggested_subgroup: '',
  type_id: null,
  confidence: 0
};

test.each<[string, Partial<ArchiveReviewItem>, { badge: string; detail?: string } | undefined]>([
  [
    'classified without a group',
    { state: 'ai_classified', document_type_name: 'Izvodi' },
    { badge: 'archive.review.classified', detail: 'Izvodi' }
  ],
  [
    'matched to a group alone',
    { ai_matched_group_id: 'g1', matched_group_name: 'Porezi' },
    { badge: 'Porezi' }
  ],
  [
    'matched to a group without a name, but with a suggestion',
    { ai_matched_group_id: 'g1', ai_suggested_subgroup: 'Dopisi' },
    { badge: 'archive.review.suggestion', detail: 'Dopisi' }
  ],
  ['unknown', {}, undefined]
])('a document that is %s', (_what, changes, badge) => {
  // Some rows expect a bare key as the badge, so the test counts on translate giving the key back.
  // toEqual treats an undefined detail like a missing one, which the row of the group alone needs.
  expect(classificationBadge({ ...item, ...changes })).toEqual(badge);
});
