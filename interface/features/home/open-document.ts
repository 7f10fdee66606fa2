import { getDespatchAdvice } from '#contract/despatch-advices.ts';
import type { ActionItem, ChangeItem } from '#contract/home.ts';
import { getInvoice } from '#contract/invoices.ts';
import { reportFailedDeed, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { createRequestScope, requestScopeKey } from '#core/request-scope.ts';
import { reportError } from '#core/toasts.svelte.ts';
import { documentPanels, type DocumentPanelType } from '#features/documents/index.ts';
import { isDraft, prepareForLists } from '#features/invoices/index.ts';

/** Of two documents that are chosen quickly one after the other, the second one opens. */
const opening = createRequestScope(requestScopeKey);

export function openChange({ id, kind, direction }: Pick<ChangeItem, 'id' | 'kind' | 'direction'>) {
  if (kind === 'invoice') return openInvoice(id, direction);
  return openDelivery(id, /receipt|prijemnica/i.test(kind) ? 'receipt_advice' : 'despatch_advice');
}

export function openWaiting(item: ActionItem) {
  if (item.kind === 'invoice') return openInvoice(item.document_id, item.direction);
  return openDelivery(item.document_id ?? item.api_document_id, item.preview_type ?? 'despatch_advice');
}

/** The side on which the home lists an invoice decides how it is shown, whatever its record says. */
function openInvoice(invoiceId: string | undefined, direction: ActionItem['direction'] = 'purchase') {
  if (!invoiceId) return;
  return open('dashboard.controlCenter.errors.invoiceLoad', async (signal) => {
    const invoice = await apiClient.call(getInvoice, { params: { invoiceId }, signal });
    // The panel has no need to fetch it again.
    const loaded = { _structuredDetailLoaded: true };
    if (isDraft(invoice)) return { record: { ...invoice, ...loaded }, type: 'draft_invoice' };
    return {
      record: { ...prepareForLists(invoice), ...loaded },
      type: direction === 'purchase' ? 'purchase_invoice' : 'sales_invoice'
    };
  });
}

function openDelivery(adviceId: string | undefined, type: DocumentPanelType) {
  if (!adviceId) return;
  return open('dashboard.controlCenter.errors.documentLoad', async (signal) => {
    const { data: record } = await apiClient.call(getDespatchAdvice, { params: { adviceId }, signal });
    return { record, type };
  });
}

type Found = { record: Parameters<typeof documentPanels.open>[0] | null; type: DocumentPanelType };

async function open(failure: PlainMessageKey, find: (signal: AbortSignal) => Promise<Found>) {
  const { signal, isCurrent } = opening.begin();
  try {
    const { record, type } = await find(signal);
    if (!isCurrent()) return;
    if (record) documentPanels.open(record, type, {});
    else reportError('dashboard.controlCenter.errors.documentNotFound');
  } catch (error) {
    if (isCurrent()) reportFailedDeed(failure, error);
  }
}
