import { parseDate } from '@internationalized/date';
import type { DocumentDeadline } from '#contract/deadlines.ts';
import ColorBadge from '#components/ColorBadge.svelte';
import { formatDate, localDay } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';

type Dated = Pick<DocumentDeadline, 'date' | 'state'>;

const soon = 7;
const near = 30;
const daysTo = (date: string, today: string) => parseDate(date).compare(parseDate(today));

/** What must be done: the entry of the registry book says it, or the kind of date that was read in a file. */
export const titleOf = ({ kind, title }: DocumentDeadline) =>
  kind === 'registry' ? title : translate(`features.deadlines.kinds.${kind}`);

export function groupOf({ date, state }: Dated, today = localDay()) {
  if (state !== 'open') return translate('features.deadlines.groups.settled');
  const days = daysTo(date, today);
  const group = days < 0 ? 'late' : days <= soon ? 'soon' : days <= near ? 'near' : 'later';
  return translate(`features.deadlines.groups.${group}`);
}

/** Near ones count the days, the others give the date. */
export function dateCell({ date, state }: Dated, today = localDay()) {
  const days = daysTo(date, today);
  if (state !== 'open' || days > near) return formatDate(date);
  const text =
    days < 0
      ? translate('features.deadlines.late', { values: { days: -days } })
      : translate('features.deadlines.daysLeft', { values: { days } });
  const color = days <= soon ? 'red' : 'yellow';
  return {
    component: ColorBadge,
    text,
    props: { color, icon: 'lucide:clock-alert', title: formatDate(date) }
  };
}

export const reminderText = (days: number) =>
  translate('features.deadlines.daysBefore', { values: { days } });
