import { isAxiosError } from 'axios';
import { listCalendarEvents, type CalendarEvent } from '#contract/calendar.ts';
import { coreApi } from '#core/core-api.ts';
import { apiClient } from '#core/http.ts';
import { createRequestScope, requestScopeKey } from '#core/request-scope.ts';
import { reportCalendarFailure } from './failures.ts';
import { currentDay } from './period.ts';

const shownCalendars = new Set<CalendarStore>();

/** Page and side panel can be open at once: what changes in one shows in both. */
export async function reloadCalendars() {
  await Promise.all([...shownCalendars].map((calendar) => calendar.loadCalendarMonth()));
}

/** The company's events, one month at a time. */
export class CalendarStore {
  /** The day on which the views stand. */
  date = $state(currentDay());
  events = $state.raw<CalendarEvent[]>([]);
  /** Outside calendars that can't be read now. */
  missingCalendars = $state.raw<string[]>([]);
  /** An empty month only means that its events couldn't be loaded. */
  failed = $state(false);
  #loadedMonth = $state('');

  readonly month = $derived(this.date.slice(0, 7));
  /** False while a month that is already shown loads again. */
  readonly loading = $derived(this.#loadedMonth !== this.month);

  readonly #requests = createRequestScope(requestScopeKey);

  /** Keeps the calendar up to date until the answered function is called. */
  follow = () => {
    shownCalendars.add(this);
    return () => {
      shownCalendars.delete(this);
      this.#requests.invalidate();
    };
  };

  async loadCalendarMonth() {
    const companyId = coreApi.getCompanyID();
    if (!companyId) return;
    const { month } = this;
    const { signal, isCurrent } = this.#requests.begin();
    const show = (events: CalendarEvent[], missing: string[] = []) => {
      this.events = events;
      this.missingCalendars = missing;
      this.#loadedMonth = month;
      this.failed = false;
    };
    try {
      const answer = await apiClient.call(listCalendarEvents, {
        params: { companyId },
        query: { month },
        signal
      });
      if (isCurrent()) show(readEvents(answer), answer.missing_calendars);
    } catch (error) {
      if (!isCurrent()) return;
      show([]);
      const isEmptyMonth = isAxiosError(error) && error.response?.status === 404;
      if (isEmptyMonth) return;
      this.failed = true;
      reportCalendarFailure('calendar.fetchError', error);
    }
  }
}

/** A service may answer the events alone. */
function readEvents(answer: unknown): CalendarEvent[] {
  const events = Array.isArray(answer) ? answer : (answer as { events?: unknown } | null)?.events;
  return Array.isArray(events) ? (events as CalendarEvent[]) : [];
}
