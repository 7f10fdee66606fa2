import type { TableCell } from '#components/table/cells.ts';
import type { DespatchAdvice } from '#contract/despatch-advices.ts';
import type { InvoiceLink } from '#contract/invoices.ts';
import { despatchDeeds, waitsForCompany, type DespatchDirection } from '#domain/despatch.ts';
import { formatDate, formatDateTime } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import { DespatchStatusBadge } from '#features/invoices/index.ts';
import { deedLooks, statusLabel } from '../status.ts';
import NextStep from './NextStep.svelte';

type Listed = DespatchAdvice & { direction: DespatchDirection };

/** A dispatch or receipt advice as the columns of a list show it. */
export function buildDespatchRow(advice: Listed, previewReference: (link: InvoiceLink) => unknown) {
  const { text, color, icon } = statusLabel(advice);
  return {
    id: advice.id,
    advice,
    external_id: advice.external_id || translate('despatch.noNumber'),
    partner_name: (advice.direction === 'OUT' ? advice.receiver_name : advice.sender_name) ?? '',
    issue_date: formatDate(advice.issue_date),
    actual_despatch_time: formatDeparture(advice.actual_despatch_time),
    status: {
      text,
      component: DespatchStatusBadge,
      props: {
        color,
        icon,
        class: advice.status === 'Cancelled' ? 'struck' : undefined,
        lifecycle: advice.lifecycle,
        links: advice.links ?? [],
        previewReference
      }
    } satisfies TableCell,
    next: nextStepOf(advice)
  };
}

export type DespatchRow = ReturnType<typeof buildDespatchRow>;

/** Some give only the day on which the goods leave. */
const formatDeparture = (time = '') => (time.includes('T') ? formatDateTime(time) : formatDate(time));

const factsOf = (advice: Listed) => ({
  ...advice,
  doc_kind: advice.doc_kind ?? ('DESPATCH' as const),
  status: advice.status ?? ''
});

/** Whether the document waits for this company. The exchange may know so, whatever the state says. */
export const isDespatchNeedsAction = (advice: Listed) =>
  advice.lifecycle?.status_group === 'needs_action' || waitsForCompany(factsOf(advice));

function nextStepOf(advice: Listed): TableCell | string {
  const { status, direction, doc_kind: kind } = advice;
  if (status === 'Draft') return translate('despatch.next.finish');
  const [deed] = despatchDeeds(factsOf(advice));
  if (deed && waitsForCompany(factsOf(advice))) {
    const step = deed === 'accept' ? 'despatch.next.decideReceipt' : deedLooks[deed].label;
    return { text: translate(step), component: NextStep };
  }
  // It waits for its receipt advice, which the company itself decides on.
  if (kind !== 'RECEIPT' && status === 'DeliveryConfirmed' && direction === 'OUT') {
    return { text: translate('despatch.next.decideReceipt'), component: NextStep };
  }
  return advice.lifecycle?.status_group === 'in_progress' ? translate('despatch.next.partner') : '';
}
