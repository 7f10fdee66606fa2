/*
 * Words and figures for how far the documents of a building are, used wherever a row shows its
 * readiness. They are plain functions of the counts and the state, apart from the language that
 * `translate` and `formatNumber` use.
 */
import type { BuildingReadiness, PortfolioEntity } from '#contract/asset-assurance.ts';
import { formatNumber } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';

export const reviewText = ({ state, failed }: BuildingReadiness) =>
  state === 'failed'
    ? translate('realEstate.dashboard.documentReview_failed', { values: { count: failed } })
    : translate(`realEstate.dashboard.documentReview_${state}`);

/** "61 od 64"; where all are read, their number alone. */
export function processedText({ processed, total }: BuildingReadiness) {
  // Has to come before the comparison below, where 0 of 0 would count as all read and show a
  // number.
  if (total === 0) return '';
  if (processed === total) return formatNumber(total);
  return translate('realEstate.properties.processedOf', {
    values: { processed: formatNumber(processed), total: formatNumber(total) }
  });
}

export const percentOf = (part: number, whole: number) =>
  // Not one hundred before the last one is done.
  whole === 0 ? 0 : Math.floor((part / whole) * 100);

export const isInUse = ({ status }: PortfolioEntity) => status === 'active';
