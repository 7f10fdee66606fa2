import type { Stop } from '#components/Road.svelte';
import type { ApCaseDetail, PayableState, TimelineKind } from '#contract/payables.ts';
import { formatDate } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import { stateText, waitsForText } from './words.ts';

/** How many stops lie behind a case in this state. */
const reached: Record<PayableState, number> = {
  matching: 1,
  exception: 1,
  ready: 2,
  awaiting_approval: 2,
  posting: 3,
  posting_failed: 3,
  posted: 4,
  reversal: 4,
  closed: 5
};

/** Credit notes lower what is owed, and nobody pays what was rejected or cancelled. */
export const isOwed = ({ amount, timeline }: Pick<ApCaseDetail, 'amount' | 'timeline'>) =>
  Number(amount) > 0 && !timeline.some(({ kind }) => kind === 'closed');

/** From the arrival to the payment, which happens at the bank, where there is one. */
export function roadOf(payable: ApCaseDetail): Stop[] {
  const dayOf = (...kinds: TimelineKind[]) =>
    formatDate(payable.timeline.findLast(({ kind }) => kinds.includes(kind))?.at);
  const stops: Omit<Stop, 'state'>[] = [
    { title: translate('accountsPayable.road.arrived'), time: dayOf('received') },
    { title: translate('accountsPayable.road.match'), icon: 'lucide:scale', time: dayOf('matched') },
    {
      title: translate('accountsPayable.road.approval'),
      icon: 'lucide:badge-check',
      time: dayOf('approved'),
      note: payable.posting?.approved_by || payable.approvers.join(', ')
    },
    { title: translate('accountsPayable.road.posting'), icon: 'lucide:book-check', time: dayOf('posted') }
  ];
  if (payable.state === 'reversal') {
    stops.push({ title: stateText(payable), icon: 'lucide:undo-2', note: waitsForText(payable) });
  } else if (isOwed(payable)) {
    stops.push({
      title: translate('accountsPayable.road.payment'),
      icon: 'lucide:landmark',
      time: payable.due_date
        ? translate('accountsPayable.road.until', { values: { date: formatDate(payable.due_date) } })
        : ''
    });
  }
  const behind = reached[payable.state];
  if (payable.state === 'closed') {
    const [first] = stops;
    return [
      { ...first!, state: 'done' },
      { title: stateText(payable), state: 'done', time: dayOf('closed') }
    ];
  }
  return stops.map((stop, place) => {
    if (place < behind) return { ...stop, state: 'done' };
    const isAfterPosting = place === reached.posted;
    const time = isAfterPosting ? stop.time : undefined;
    if (place > behind) return { ...stop, time, state: 'coming' };
    const note = [stateText(payable), waitsForText(payable)].filter(Boolean).join(', ');
    return { ...stop, time, state: 'now', note: isAfterPosting ? stop.note : note };
  });
}
