import type { SourceSummary } from '#contract/assurance-documents.ts';
import { formatNumber } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';

const waiting = [
  ['review', 'needs_review_files'],
  ['failed', 'error_files'],
  ['untracked', 'untracked_files']
] as const;

/** What a person has to look at before all files tell what they could, such as "Za proveru 3"; empty when all is done. */
export const whatWaits = (summary: SourceSummary) =>
  waiting
    .filter(([, count]) => summary[count] > 0)
    .map(([name, count]) => {
      return `${translate(`assetAssurance.sourceInventory.facts.${name}`)} ${formatNumber(summary[count])}`;
    })
    .join(' · ');
