import { listDespatchAdvices, listReceiptAdvices, type DespatchAdvice } from '#contract/despatch-advices.ts';
import { apiClient } from '#core/http.ts';

const linkableStatuses = [
  'Created',
  'Sent',
  'Received',
  'Delivered',
  'Fulfilled',
  'DeliveryConfirmed',
  'Accepted'
];

type LinkableAdvice = DespatchAdvice & Required<Pick<DespatchAdvice, 'doc_kind' | 'direction'>>;

/** The dispatch and receipt advice that the invoice may name. */
export class LinkableDespatchAdvices {
  items = $state.raw<LinkableAdvice[]>([]);
  isLoading = $state(false);

  async loadLinkableDespatchAdvices() {
    if (this.isLoading || this.items.length > 0) return;
    this.isLoading = true;
    try {
      const [despatch, receipt] = await Promise.allSettled([
        apiClient.call(listDespatchAdvices, { headers: { dir: 'OUT' } }),
        apiClient.call(listReceiptAdvices, { headers: { dir: 'IN' } })
      ]);
      this.items = [
        ...listOf(despatch).map((advice) => ({
          ...advice,
          doc_kind: advice.doc_kind ?? 'DESPATCH',
          direction: advice.direction ?? 'OUT'
        })),
        ...listOf(receipt).map((advice) => ({
          ...advice,
          doc_kind: advice.doc_kind ?? 'RECEIPT',
          direction: advice.direction ?? 'IN'
        }))
      ].filter(({ status = '' }) => linkableStatuses.includes(status));
    } catch (error) {
      console.error('Failed to fetch despatch advices:', error);
    } finally {
      this.isLoading = false;
    }
  }
}

/** The lists begin with the oldest, but what was sent this morning is linked. */
const listOf = (answer: PromiseSettledResult<{ data: DespatchAdvice[] }>) =>
  answer.status === 'fulfilled' ? answer.value.data.toReversed() : [];

const firstOf = (...texts: (string | undefined)[]) => texts.map((text) => text?.trim()).find(Boolean) ?? '';

/** Whom the goods went to, or came from. */
export const otherParty = (advice: DespatchAdvice) => ({
  pib: firstOf(
    advice.receiver_pib,
    advice.buyer_pib,
    advice.primalac?.pib,
    advice.receiver?.pib,
    advice.sender_pib,
    advice.posiljalac?.pib,
    advice.sender?.pib
  ),
  name: firstOf(
    advice.receiver_name,
    advice.primalac?.naziv_firme,
    advice.receiver?.name,
    advice.sender_name,
    advice.posiljalac?.naziv_firme,
    advice.sender?.name
  )
});
