import { translateAny } from '#core/language.svelte.ts';

/** The word for a status of the books or of the exchange; one that isn't known is shown as it came. */
export const statusLabel = (status: string) =>
  translateAny(`invoices.statuses.${status}`, { default: status });
