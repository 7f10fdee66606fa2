import { isAxiosError } from 'axios';
import { listCalendarEvents, type CalendarEvent } from '#contract/calendar.ts';
import { coreApi } from '#core/core-api.ts';
import { apiClient } from '#core/http.ts';
import { createRequestScope, requestScopeKey } from '#core/request-scope.ts';
import { formOf } from './event-form.ts';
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
    const show = ({ events, missing }: ReturnType<typeof readMonth>) => {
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
      if (isCurrent()) show(readMonth(answer));
    } catch (error) {
      if (!isCurrent()) return;
      show(readMonth([]));
      const isEmptyMonth = isAxiosError(error) && error.response?.status === 404;
      if (isEmptyMonth) return;
      this.failed = true;
      reportCalendarFailure('calendar.fetchError', error);
    }
  }
}

type Month = { events?: CalendarEvent[]; missing_calendars?: string[] };

/** A service may answer the events alone, and leave out what a new event begins with. */
function readMonth(answer: unknown) {
  const month = (Array.isArray(answer) ? { events: answer } : answer) as Month | null;
  const events = Array.isArray(month?.events) ? month.events : [];
  return {
    events: events.map((event) => ({ ...event, ...formOf(event) })),
    missing: month?.missing_calendars ?? []
  };
}
