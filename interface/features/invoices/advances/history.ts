import type { TrackedAdvance } from '#contract/invoices.ts';
import { formatDateTime, writeMoney } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import type { SubTableEntry } from '#components/table/SubTable.svelte';
import { statusLabel } from '../status-label.ts';
import InvoiceButton from './InvoiceButton.svelte';
import type { AdvanceTracking } from './store.svelte.ts';

type Entry = TrackedAdvance['history'][number];

/** What happened, in words. Entries from before advances were followed here say that they were taken over. */
export function kindOf({ kind, source }: Pick<Entry, 'kind' | 'source'>) {
  if (source === 'legacy_snapshot') return translate('advanceTracking.legacySnapshot');
  if (kind === 'linked' && source === 'backfill') return translate('advanceTracking.backfilled');
  return translate(`advanceTracking.${kind}`);
}

function statusOf({ source, previous_status: previous, status }: Entry) {
  if (source === 'legacy_snapshot') return `${translate('advanceTracking.snapshot')}: ${statusLabel(status)}`;
  return previous ? `${statusLabel(previous)} → ${statusLabel(status)}` : statusLabel(status);
}

/** The nested rows of an advance. */
export function historyTable({ usages, history }: TrackedAdvance, tracking: AdvanceTracking): SubTableEntry {
  const rows = history.map((entry) => ({
    time: formatDateTime(entry.event_at),
    kind: kindOf(entry),
    invoice: entry.invoice_id && {
      component: InvoiceButton,
      text: entry.invoice_number,
      props: { id: entry.invoice_id, tracking }
    },
    amount: entry.amount && writeMoney(entry.amount, entry.currency),
    status: statusOf(entry)
  }));
  return {
    header: {
      kind: translate('advanceTracking.event'),
      invoice: translate('invoices.types.380'),
      amount: translate('invoices.amount'),
      status: translate('common.status'),
      time: translate('invoices.invoiceDate')
    },
    columnTypes: { amount: 'money' },
    data: usages.length > 0 ? rows : [{ kind: translate('advanceTracking.noUsages') }, ...rows]
  };
}
