import type { EntityField } from '#contract/assurance-values.ts';
import { translate } from '#core/language.svelte.ts';
import { formatReviewValue } from '../value-text.ts';

/** What a value says once a person has decided on it; before that, how it stands. */
export function formatFactValue({ definition, resolution }: EntityField) {
  if (resolution.state !== 'verified') return translate(`realEstate.documents.units.${resolution.state}`);
  const unknown = translate('realEstate.properties.unknown');
  return formatReviewValue(resolution.resolved_value, definition.data_type, unknown);
}
