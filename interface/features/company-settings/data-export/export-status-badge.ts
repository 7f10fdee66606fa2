import type { BadgeColor } from '#components/ColorBadge.svelte';
import { exportStatuses } from '#contract/data-export.ts';
import { translate } from '#core/language.svelte.ts';

const colors: Record<(typeof exportStatuses)[number], BadgeColor> = {
  completed: 'green',
  failed: 'red',
  running: 'blue',
  pending: 'yellow',
  cancelled: 'gray'
};

/** A state that is new in the service is shown by its own name. */
export function exportStatusBadge(status: string): { label: string; color: BadgeColor } {
  const known = exportStatuses.find((name) => name === status);
  return known
    ? { label: translate(`dataExport.statuses.${known}`), color: colors[known] }
    : { label: status, color: 'gray' };
}
