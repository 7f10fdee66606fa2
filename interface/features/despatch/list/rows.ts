import type { TableCell } from '#components/table/cells.ts';
import type { DespatchAdvice } from '#contract/despatch-advices.ts';
import type { InvoiceLink } from '#contract/invoices.ts';
import {
  despatchDeeds,
  waitsForCompany,
  waitsForDecision,
  type DespatchDirection
} from '#domain/despatch.ts';
import { formatDate, formatDateTime } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import { DespatchStatusBadge, EInvoiceCommentBadge } from '#features/invoices/index.ts';
import { deedLooks, statusLabel } from '../status.ts';
import NextStep from './NextStep.svelte';

type Listed = DespatchAdvice & { direction: DespatchDirection };

/** A dispatch or receipt advice as the columns of a list show it. */
export function buildDespatchRow(advice: Listed, previewReference: (link: InvoiceLink) => unknown) {
  const { text, color, icon } = statusLabel(advice);
  const number = advice.external_id || translate('despatch.noNumber');
  const count = advice.comment_count ?? 0;
  return {
    id: advice.id,
    advice,
    external_id: count > 0 ? { text: number, component: EInvoiceCommentBadge, props: { count } } : number,
    partner_name: (advice.direction === 'OUT' ? advice.receiver_name : advice.sender_name) ?? '',
    issue_date: formatDate(advice.issue_date),
    actual_despatch_time: formatDeparture(advice.actual_despatch_time),
    status: {
      text,
      component: DespatchStatusBadge,
      props: {
        name: number,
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

/** The next step, where it is the company's own. */
function ownStepOf(advice: Listed) {
  const facts = factsOf(advice);
  if (facts.status === 'Draft') return 'despatch.next.finish';
  if (waitsForDecision(facts)) return 'despatch.next.decideReceipt';
  const [deed] = despatchDeeds(facts);
  if (!deed || !waitsForCompany(facts)) return undefined;
  return deed === 'accept' ? 'despatch.next.decideReceipt' : deedLooks[deed].label;
}

function nextStepOf(advice: Listed): TableCell | string {
  const step = ownStepOf(advice);
  if (step) return { text: translate(step), component: NextStep };
  return advice.lifecycle?.status_group === 'in_progress' ? translate('despatch.next.partner') : '';
}
