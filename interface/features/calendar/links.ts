import type { CalendarEvent } from '#contract/calendar.ts';

const provider = { domain: 'google.com', meetings: 'meet.google.com' };

/** The address of a typed link where it may become an anchor: any other scheme could run script. */
export function webAddress(text: string) {
  const url = URL.parse(text);
  return url && ['http:', 'https:'].includes(url.protocol) ? url.href : '';
}

/** A link into the connected outside calendar or to its meetings; "" for one that leads anywhere else. */
export function calendarExternalLink(link: string | undefined, kind: 'calendar' | 'meet') {
  const url = link ? URL.parse(link) : null;
  if (url?.protocol !== 'https:') return '';
  const host = url.hostname;
  const isCalendar =
    (host === provider.domain || host.endsWith(`.${provider.domain}`)) &&
    (host.startsWith('calendar.') || url.pathname.startsWith('/calendar/'));
  return (kind === 'calendar' ? isCalendar : host === provider.meetings) ? url.href : '';
}

/** Where an event of the outside calendar can be changed, else its meeting. */
export function outsideLinkOf({ links }: Pick<CalendarEvent, 'links'>) {
  const admitted = (kind: 'calendar' | 'meet') =>
    links.map((link) => calendarExternalLink(link, kind)).find(Boolean);
  return admitted('calendar') ?? admitted('meet') ?? '';
}
