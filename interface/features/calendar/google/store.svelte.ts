import {
  linkGoogleCalendar,
  listGoogleAccounts,
  listGoogleCalendars,
  listLinkedCalendars,
  makeGoogleCalendarDefault,
  unlinkGoogleCalendar,
  type GoogleAccount,
  type GoogleCalendar,
  type LinkedCalendar
} from '#contract/calendar.ts';
import { failureText, isCancelled } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { googleFailures } from '../failures.ts';
import { reloadCalendars } from '../store.svelte.ts';

/** The user's Google accounts, their calendars, and the calendars that the company sees. */
export class GoogleCalendars {
  accounts = $state.raw<GoogleAccount[]>([]);
  accountId = $state('');
  /** Of the chosen account. */
  calendars = $state.raw<GoogleCalendar[]>([]);
  calendarId = $state('');
  linked = $state.raw<LinkedCalendar[]>([]);
  /** The linked calendar that is being changed. */
  changingId = $state('');
  loadingCalendars = $state(false);
  error = $state('');

  readonly offered = $derived(
    this.calendars.filter(
      ({ id }) => !this.linked.some(({ google_calendar_id }) => google_calendar_id === id)
    )
  );

  load = () =>
    this.#try(async () => {
      [this.accounts, this.linked] = await Promise.all([
        apiClient.call(listGoogleAccounts),
        apiClient.call(listLinkedCalendars)
      ]);
      const chosen = this.accounts.find(({ id }) => id === this.accountId) ?? this.accounts[0];
      if (chosen) await this.chooseAccount(chosen.id);
    });

  chooseAccount = async (accountId: string) => {
    this.accountId = accountId;
    this.calendars = [];
    this.loadingCalendars = true;
    await this.#try(async () => {
      const calendars = await apiClient.call(listGoogleCalendars, { params: { accountId } });
      if (accountId !== this.accountId) return;
      this.calendars = calendars;
      this.calendarId = this.offered[0]?.id ?? '';
    });
    if (accountId === this.accountId) this.loadingCalendars = false;
  };

  link = () =>
    this.#change('new', async () => {
      const body = { account_id: this.accountId, google_calendar_id: this.calendarId };
      await apiClient.call(linkGoogleCalendar, { body });
    });

  unlink = ({ id }: LinkedCalendar) =>
    this.#change(id, () => apiClient.call(unlinkGoogleCalendar, { params: { calendarId: id } }));

  makeDefault = ({ id }: LinkedCalendar) =>
    this.#change(id, () => apiClient.call(makeGoogleCalendarDefault, { params: { calendarId: id } }));

  async #change(id: string, work: () => Promise<unknown>) {
    this.changingId = id;
    await this.#try(async () => {
      await work();
      this.linked = await apiClient.call(listLinkedCalendars);
      this.calendarId = this.offered[0]?.id ?? '';
      await reloadCalendars();
    });
    this.changingId = '';
  }

  /** Failures stay in the card: the calendar works without it. */
  async #try(work: () => Promise<unknown>) {
    this.error = '';
    try {
      await work();
    } catch (error) {
      if (!isCancelled(error)) this.error = failureText(error, googleFailures);
    }
  }
}
