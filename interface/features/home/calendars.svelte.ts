import { listCalendarEvents, listLinkedCalendars, type LinkedCalendar } from '#contract/calendar.ts';
import { localDay } from '#core/format.ts';
import { apiClient } from '#core/http.ts';

/** The outside calendars that a company has connected, and whether they can be read now. */
export class ConnectedCalendars {
  all = $state.raw<LinkedCalendar[]>([]);
  /** Names of those that don't answer; unknown until all have been asked. */
  missing = $state.raw<string[]>();
  readonly active = $derived(this.all.filter(({ name }) => !this.missing?.includes(name)));

  async load(companyId: string | null, signal: AbortSignal) {
    if (!companyId) return;
    this.missing = undefined;
    this.all = await apiClient.call(listLinkedCalendars, { params: { companyId }, signal });
    if (this.all.length === 0) return;
    const query = { month: localDay().slice(0, 7) };
    const answer = await apiClient.call(listCalendarEvents, { params: { companyId }, query, signal });
    this.missing = answer.missing_calendars;
  }
}
