import { isAxiosError } from 'axios';
import {
  createCalendarEvent,
  deleteCalendarEvent,
  endsBeforeStart,
  updateCalendarEvent,
  type CalendarEvent,
  type CalendarEventForm
} from '#contract/calendar.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { stableStringify } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { FormChanges } from '#core/leave-guard.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { formOf, newEventForm, withEntry } from './event-form.ts';
import { reportCalendarFailure } from './failures.ts';
import { outsideLinkOf } from './links.ts';
import { currentDay } from './period.ts';
import { reloadCalendars } from './store.svelte.ts';

/** The form in which an event is written, new or not. */
export class EventEditor {
  isOpen = $state(false);
  editing = $state.raw<CalendarEvent>();
  form = $state(newEventForm(currentDay()));
  /** What stands in the inputs for another link and participant: it counts without Enter too. */
  typed = $state({ link: '', participant: '' });
  saving = $state(false);

  readonly isReadOnly = $derived(this.editing?.read_only ?? false);
  readonly outsideLink = $derived(this.editing?.read_only ? outsideLinkOf(this.editing) : '');
  /** Why the form can't be saved yet. */
  readonly fault = $derived(findFault(this.form));

  /** Tells the service that a repeated save is the same event. */
  #operationId = '';
  readonly #changes = new FormChanges(() => [this.form, this.typed]);
  /** None once the user has heard that somebody else changed the event: his next save counts. */
  #seenVersion: number | undefined;

  openNew(day: string, hour?: number, allDay = false) {
    this.editing = undefined;
    this.#operationId = crypto.randomUUID();
    this.#open({ ...newEventForm(day, hour), all_day: allDay });
  }

  openCalendarEvent(event: CalendarEvent) {
    this.editing = event;
    this.#seenVersion = event.version;
    this.#open(formOf(event));
  }

  #open(form: CalendarEventForm) {
    this.form = form;
    this.typed = { link: '', participant: '' };
    this.#changes.start();
    this.isOpen = true;
  }

  isChanged = () => this.isOpen && this.#changes.exist();
  mayClose = () => !this.saving && this.#changes.mayBeLost();

  leave = async () => {
    if (await this.mayClose()) this.isOpen = false;
  };

  async saveCalendarEvent() {
    const companyId = coreApi.getCompanyID();
    if (this.isReadOnly || this.saving || this.fault || !companyId) return;
    this.saving = true;
    const form = {
      ...formOf(this.form),
      title: this.form.title.trim(),
      links: withEntry(this.form.links, this.typed.link),
      participants: withEntry(this.form.participants, this.typed.participant)
    };
    try {
      if (this.editing) await update(companyId, this.editing.id, form, this.#seenVersion);
      else await this.#create(companyId, form);
      reportSuccess(this.editing ? 'calendar.eventUpdated' : 'calendar.eventCreated');
      this.isOpen = false;
      this.editing = undefined;
      await reloadCalendars();
    } catch (error) {
      if (isAxiosError(error) && error.response?.status === 409) this.#seenVersion = undefined;
      reportCalendarFailure('calendar.saveError', error);
    } finally {
      this.saving = false;
    }
  }

  async deleteCalendarEvent(event: CalendarEvent) {
    if (event.read_only) return;
    await confirmDialog({
      title: translate('confirm.deleteTitle'),
      message: translate('confirm.deleteMessage'),
      confirmText: translate('common.delete'),
      tone: 'danger',
      onConfirm: async () => {
        try {
          const companyId = coreApi.getCompanyID() ?? '';
          await apiClient.call(deleteCalendarEvent, { params: { companyId, eventId: event.id } });
          reportSuccess('calendar.eventDeleted');
          this.isOpen = false;
          await reloadCalendars();
        } catch (error) {
          reportCalendarFailure('calendar.deleteError', error);
        }
      }
    });
  }

  async #create(companyId: string, form: CalendarEventForm) {
    const body = { ...form, operation_id: this.#operationId };
    const event = await apiClient.call(createCalendarEvent, { params: { companyId }, body });
    // An earlier try may have been saved although its answer was lost. What was typed since must arrive too.
    if (stableStringify(formOf(event)) !== stableStringify(form)) await update(companyId, event.id, form);
  }
}

async function update(companyId: string, eventId: string, form: CalendarEventForm, version?: number) {
  await apiClient.call(updateCalendarEvent, { params: { companyId, eventId }, body: { ...form, version } });
}

function findFault(form: CalendarEventForm): PlainMessageKey | undefined {
  if (!form.title.trim()) return 'calendar.titleMissing';
  const needed = [form.start_date, form.end_date, ...(form.all_day ? [] : [form.start_time, form.end_time])];
  if (!needed.every(Boolean)) return 'calendar.periodMissing';
  return endsBeforeStart(form) ? 'calendar.endBeforeStart' : undefined;
}
