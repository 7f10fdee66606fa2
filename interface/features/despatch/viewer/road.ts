/*
 * Turns a despatch advice into the list of stops that a road display draws, from sending to final
 * agreement. Status, history and transport start first decide for each stop whether it is done. A
 * last step then turns these flags into the states done, now and coming. A cancelled document
 * takes another way out: it keeps only the stops behind it and ends with the cancellation.
 */
import type { Stop } from '#components/Road.svelte';
import type { DespatchAdvice } from '#contract/despatch-advices.ts';
import type { StatusEvent } from '#contract/invoices.ts';
import { waitsForCompany } from '#domain/despatch.ts';
import { formatDate, formatDateTime } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';

/**
 * A stop before its state is known, since that depends on the stops before it as well.
 */
type Planned = Omit<Stop, 'state'> & { isDone: boolean };

/** The road of the goods: the first stop that isn't behind them is where they are, or what they wait for. */
export function roadOf(advice: DespatchAdvice): Stop[] {
  const isOut = advice.direction === 'OUT';
  // Gives the first history entry with that status, or undefined where there is none or no history
  // at all.
  const reached = (status: string) => advice.status_history?.find(({ new_status: next }) => next === status);
  const sent = reached(isOut ? 'Sent' : 'Received');
  const arrived = reached('Delivered');
  // The history is copied because reverse() works in place and would turn the advice's own list
  // around. Of several confirmations the latest in the list counts, unlike in `reached`, which
  // takes the first.
  const answered = [...(advice.status_history ?? [])]
    .reverse()
    .find(({ new_status: next }) => next === 'DeliveryConfirmed');
  const { status = '', transport_start_date: started, delivery_end: end = '' } = advice;
  // The later statuses imply arrival, so the stop is done even if the history has no 'Delivered'
  // entry.
  const hasArrived = ['Delivered', 'DeliveryConfirmed', 'Fulfilled'].includes(status);
  const isOwnTurn = waitsForCompany({
    doc_kind: 'DESPATCH',
    direction: isOut ? 'OUT' : 'IN',
    status,
    transport_start_date: started,
    receipt_id: advice.receipt_id
  });

  // The order matters: the first stop here that isn't done becomes the current one.
  const stops: Planned[] = [
    {
      title: translate(isOut ? 'despatch.road.sent' : 'despatch.road.announced'),
      icon: 'lucide:send',
      time: sent && formatDateTime(sent.event_at),
      note: sent?.user_name,
      isDone: sent !== undefined
    },
    {
      title: translate(started ? 'despatch.road.left' : 'despatch.road.leaves'),
      icon: 'lucide:truck',
      time: formatMoment(started || advice.actual_despatch_time),
      note: [advice.pickup_place, advice.vehicle_plate].filter(Boolean).join(' · '),
      // Who receives goods without having heard of their start has them all the same.
      isDone: Boolean(started) || hasArrived
    },
    {
      title: translate(hasArrived ? 'despatch.road.arrived' : 'despatch.road.arrives'),
      icon: 'lucide:package-check',
      time: arrived
        ? formatDateTime(advice.received_at ?? arrived.event_at)
        : end && translate('despatch.road.until', { values: { time: formatMoment(end) } }),
      note: [advice.delivery_place, advice.recievers_name].filter(Boolean).join(' · '),
      isDone: hasArrived
    },
    {
      title: translate(
        isOwnTurn && status.startsWith('Deliver') ? 'despatch.road.yourReceipt' : 'despatch.road.receipt'
      ),
      icon: 'lucide:clipboard-check',
      time: advice.receipt_id && answered ? formatDateTime(answered.event_at) : '',
      isDone: status === 'DeliveryConfirmed' || status === 'Fulfilled'
    },
    {
      title: translate('despatch.road.agreed'),
      icon: 'lucide:circle-check',
      time: formatMoment(reached('Fulfilled')?.event_at),
      isDone: status === 'Fulfilled'
    }
  ];
  // With this status `hasArrived` is false, so at most the first two stops can remain. A document
  // that was sent and had started shows sent, left, cancelled.
  if (status === 'Cancelled') return [...behind(stops), takenBack(reached('Cancelled'))];
  // Flags of true, true, false, false, false give place 2, hence done, done, now, coming, coming.
  // When all are done the result is -1, which matches no place, so no stop is current.
  const now = stops.findIndex(({ isDone }) => !isDone);
  return stops.map(({ isDone, ...stop }, place) => ({
    ...stop,
    state: isDone ? 'done' : place === now ? 'now' : 'coming'
  }));
}

const behind = (stops: Planned[]) =>
  stops.filter(({ isDone }) => isDone).map(({ isDone: _, ...stop }): Stop => ({ ...stop, state: 'done' }));

/**
 * Without a history entry the stop still appears, with an empty time and no note.
 */
const takenBack = (event?: StatusEvent): Stop => ({
  title: translate('despatch.statuses.Cancelled'),
  icon: 'lucide:ban',
  state: 'now',
  time: formatMoment(event?.event_at),
  note: event?.reason
});

/**
 * A 'T' marks a value with a time of day. A bare date is shown without one, and a missing value
 * gives an empty text.
 */
const formatMoment = (time?: string | null) =>
  !time ? '' : time.includes('T') ? formatDateTime(time) : formatDate(time);
