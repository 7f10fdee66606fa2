import type { SyncResult } from '#contract/exchange.ts';
import { translate } from '#core/language.svelte.ts';

/** "Novo: 3 ulazne fakture, 5 promena statusa". A synchronisation that was stopped may lack some numbers. */
export function summarizeSync(result: Partial<SyncResult> | null) {
  const { purchase_synced, sales_synced, purchase_changes, sales_changes, dispatch_advice_changes } =
    result ?? {};
  const statusChanges = countOf(purchase_changes) + countOf(sales_changes);
  const parts = [
    describe('incoming', countOf(purchase_synced)),
    describe('outgoing', countOf(sales_synced)),
    describe('statusChanges', statusChanges),
    describe('despatch', countOf(dispatch_advice_changes))
  ].filter(Boolean);
  return parts.length > 0
    ? translate('dashboard.controlCenter.sync.summary.complete', { values: { summary: parts.join(', ') } })
    : translate('dashboard.controlCenter.sync.summary.noChanges');
}

const describe = (part: 'incoming' | 'outgoing' | 'statusChanges' | 'despatch', count: number) =>
  count > 0 ? translate(`dashboard.controlCenter.sync.summary.${part}`, { values: { count } }) : '';

const countOf = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0);
