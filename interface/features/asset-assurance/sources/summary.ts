import type { SourceSummary } from '#contract/assurance-documents.ts';

/** Whether a person has something to do before all files tell what they could. */
export const needsAttention = (summary: SourceSummary) =>
  summary.error_files + summary.needs_review_files + summary.untracked_files > 0;
