import type { Invoice } from '#contract/invoices.ts';

type Related = Pick<Invoice, 'type' | 'avans_summary' | 'links' | 'lifecycle'>;

export const isAdvance = ({ type, avans_summary: summary }: Pick<Related, 'type' | 'avans_summary'>) =>
  type === '386' || summary?.is_advance === true;

/** Advances have a place of their own beside the other documents that an invoice refers to. */
export const otherLinksOf = ({ avans_summary: summary, links }: Related) =>
  links.filter((link) => !summary || link.link_type !== 'advance_applied');

/** Troubles at the exchange, and why the other side has refused. That something is to be done says the status. */
export const warningsOf = ({
  lifecycle: { warnings, blocking_reason: reason }
}: Pick<Related, 'lifecycle'>) => [...warnings, reason].filter(Boolean);

/** Whether an invoice has more to tell in a list than its status. */
export function hasRelations(invoice: Related) {
  const { avans_summary: summary } = invoice;
  if (warningsOf(invoice).length > 0 || otherLinksOf(invoice).length > 0) return true;
  if (!summary) return false;
  const count = isAdvance(invoice) ? summary.used_on_count : summary.applied_count;
  return count > 0 || summary.references.some(({ pending }) => pending);
}
