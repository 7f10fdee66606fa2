import { listCalendarEvents, type CalendarEvent } from '#contract/calendar.ts';
import { coreApi } from '#core/core-api.ts';
import { statusOf } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { createRequestScope, requestScopeKey } from '#core/request-scope.ts';
import { formOf } from './event-form.ts';
import { reportCalendarFailure } from './failures.ts';
import { buildMonthGrid } from './month-grid.ts';
import { currentDay } from './period.ts';

const shownCalendars = new Set<CalendarStore>();

/** Page and side panel can be open at once: what changes in one shows in both. */
export async function reloadCalendars() {
  await Promise.all([...shownCalendars].map((calendar) => calendar.loadCalendarMonth()));
}

/** The company's events, one month at a time, with those of the neighbouring days that fill its weeks. */
export class CalendarStore {
  /** The day on which the views stand. */
  date = $state(currentDay());
  events = $state.raw<CalendarEvent[]>([]);
  /** Outside calendars that can't be read now. */
  missingCalendars = $state.raw<string[]>([]);
  /** An empty month only means that its events couldn't be loaded. */
  failed = $state(false);
  #loadedMonth = $state('');
  #beside: CalendarEvent[] = [];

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
      if (this.#loadedMonth !== month) this.#beside = [];
      this.events = join(events, this.#beside);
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
      if (!isCurrent()) return;
      show(readMonth(answer));
      void this.#addNeighbours(companyId, { signal, isCurrent });
    } catch (error) {
      if (!isCurrent()) return;
      show(readMonth([]));
      const isEmptyMonth = statusOf(error) === 404;
      if (isEmptyMonth) return;
      this.failed = true;
      reportCalendarFailure('calendar.fetchError', error);
    }
  }

  /** The month doesn't wait for them, and stands without them where they can't be loaded. */
  async #addNeighbours(companyId: string, { signal, isCurrent }: ReturnType<RequestScope['begin']>) {
    const days = buildMonthGrid(this.date).flat();
    const months = new Set(days.map(({ date }) => date.slice(0, 7)).filter((month) => month !== this.month));
    const answers = await Promise.allSettled(
      [...months].map((month) =>
        apiClient.call(listCalendarEvents, { params: { companyId }, query: { month }, signal })
      )
    );
    if (!isCurrent()) return;
    const arrived = answers.flatMap((answer) =>
      answer.status === 'fulfilled' ? readMonth(answer.value).events : []
    );
    const gone = new Set(this.#beside);
    this.#beside = arrived;
    this.events = join(
      this.events.filter((event) => !gone.has(event)),
      arrived
    );
  }
}

type RequestScope = ReturnType<typeof createRequestScope>;

/** An event of several days may lie in both months. */
function join(events: CalendarEvent[], others: CalendarEvent[]) {
  const known = new Set(events.map(({ id }) => id));
  return [
    ...events,
    ...new Map(others.map((event) => [event.id, event])).values().filter(({ id }) => !known.has(id))
  ];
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
