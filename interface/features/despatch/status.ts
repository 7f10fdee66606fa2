import type { BadgeColor } from '#components/ColorBadge.svelte';
import type { IconName } from '#components/icons.ts';
import type { DespatchAdvice } from '#contract/despatch-advices.ts';
import type { DespatchDeed, DespatchStatus } from '#domain/despatch.ts';
import { translate } from '#core/language.svelte.ts';

type Look = { color: BadgeColor; icon: IconName };

const looks: Record<DespatchStatus, Look> = {
  Draft: { color: 'gray', icon: 'lucide:circle-dashed' },
  Paper: { color: 'gray', icon: 'lucide:file-text' },
  Created: { color: 'blue', icon: 'lucide:hourglass' },
  Sent: { color: 'blue', icon: 'lucide:send' },
  Received: { color: 'blue', icon: 'lucide:inbox' },
  Delivered: { color: 'blue', icon: 'lucide:package-check' },
  DeliveryConfirmed: { color: 'blue', icon: 'lucide:clipboard-check' },
  Fulfilled: { color: 'green', icon: 'lucide:circle-check' },
  Accepted: { color: 'green', icon: 'lucide:circle-check' },
  Rejected: { color: 'red', icon: 'lucide:circle-x' },
  Cancelled: { color: 'gray', icon: 'lucide:ban' }
};

type Standing = Pick<DespatchAdvice, 'doc_kind' | 'direction' | 'status' | 'transport_start_date'>;

/** What the lists and viewers say of a document's state. Other makes may send words that we don't know. */
export function statusLabel(advice: Standing): Look & { text: string } {
  const { doc_kind: kind, direction, status, transport_start_date: started } = advice;
  if (!status || !Object.hasOwn(looks, status)) {
    return { text: 'N/A', color: 'gray', icon: 'lucide:circle-help' };
  }
  if (kind !== 'RECEIPT' && direction === 'OUT' && status === 'Sent' && started) {
    return { text: translate('despatch.onTheRoad'), color: 'indigo', icon: 'lucide:truck' };
  }
  return { text: statusText(status, kind), ...looks[status] };
}

/** Goods that were announced haven't arrived yet, though the exchange calls their advice received. */
export const statusText = (status: DespatchStatus, kind: DespatchAdvice['doc_kind']) =>
  translate(
    status === 'Received' && kind !== 'RECEIPT' ? 'despatch.announced' : `despatch.statuses.${status}`
  );

export const deedLooks = {
  start: { label: 'preview.startTransport', icon: 'lucide:truck' },
  receive: { label: 'despatch.physicalReceive', icon: 'lucide:package-check' },
  confirm: { label: 'despatch.createReceipt', icon: 'lucide:clipboard-check' },
  accept: { label: 'receipt.accept', icon: 'lucide:circle-check' },
  reject: { label: 'receipt.reject', icon: 'lucide:circle-x' },
  storno: { label: 'despatch.storno', icon: 'lucide:ban' }
} as const satisfies Record<DespatchDeed, { label: string; icon: IconName }>;
