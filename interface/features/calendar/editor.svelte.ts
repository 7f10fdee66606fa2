import {
  createCalendarEvent,
  deleteCalendarEvent,
  endsBeforeStart,
  getCalendarEvent,
  updateCalendarEvent,
  type CalendarEvent,
  type CalendarEventForm
} from '#contract/calendar.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { listsFollow } from '#core/lists-follow.ts';
import { RecordEditor, type Place } from '#core/record-editor.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { formOf, newEventForm, withEntry } from './event-form.ts';
import { reportCalendarFailure } from './failures.ts';
import { outsideLinkOf } from './links.ts';
import { currentDay } from './period.ts';
import { reloadCalendars } from './store.svelte.ts';

/** The form in which an event is written, new or not. */
export class EventEditor extends RecordEditor<CalendarEventForm, CalendarEvent> {
  /** What stands in the inputs for another link and participant: it counts without Enter too. */
  typed = $state({ link: '', participant: '' });

  readonly isReadOnly = $derived(this.editing?.read_only ?? false);
  readonly outsideLink = $derived(this.editing?.read_only ? outsideLinkOf(this.editing) : '');
  /** Why the form can't be saved yet. */
  readonly fault = $derived(findFault(this.form));

  constructor(place?: Place) {
    super(
      newEventForm(currentDay()),
      {
        create: (body) => apiClient.call(createCalendarEvent, { body }),
        update: (eventId, body) => apiClient.call(updateCalendarEvent, { params: { eventId }, body })
      },
      {
        formOf,
        read: (eventId) => apiClient.call(getCalendarEvent, { params: { eventId } }),
        labels: {
          title: 'calendar.eventTitle',
          description: 'calendar.description',
          start_date: 'calendar.start',
          start_time: 'calendar.start',
          end_date: 'calendar.end',
          end_time: 'calendar.end',
          links: 'calendar.links',
          participants: 'calendar.participants',
          drive_node_ids: 'drive.files',
          color: 'colors.label'
        }
      },
      place
    );
  }

  openNew(day: string, hour?: number, allDay = false) {
    this.open({ ...newEventForm(day, hour), all_day: allDay });
  }

  openCalendarEvent(event: CalendarEvent) {
    this.openRecord(event);
  }

  protected override open(form: CalendarEventForm, event?: CalendarEvent) {
    this.typed = { link: '', participant: '' };
    super.open(form, event);
  }

  protected override written() {
    return [this.form, this.typed];
  }

  async saveCalendarEvent() {
    if (this.isReadOnly || this.isSaving || this.fault || !coreApi.getCompanyID()) return;
    const event = {
      ...formOf(this.form),
      title: this.form.title.trim(),
      links: withEntry(this.form.links, this.typed.link),
      participants: withEntry(this.form.participants, this.typed.participant)
    };
    try {
      const success = this.editing ? 'calendar.eventUpdated' : 'calendar.eventCreated';
      await this.store(event, success, reloadCalendars);
    } catch (error) {
      this.failure.keep(reportCalendarFailure('calendar.saveError', error));
    }
  }

  async deleteCalendarEvent(event: CalendarEvent) {
    if (event.read_only) return;
    let isDeleted = false;
    await confirmDialog({
      title: translate('confirm.deleteTitle'),
      message: translate('calendar.deleteNote', { values: { title: event.title } }),
      confirmText: translate('common.delete'),
      tone: 'danger',
      onConfirm: async () => {
        try {
          await apiClient.call(deleteCalendarEvent, { params: { eventId: event.id } });
          reportSuccess('calendar.eventDeleted');
          isDeleted = true;
          await listsFollow(reloadCalendars());
        } catch (error) {
          reportCalendarFailure('calendar.deleteError', error);
        }
      }
    });
    // Before the question is gone, the focus would lose its place in the calendar.
    if (isDeleted) this.isOpen = false;
  }
}

function findFault(form: CalendarEventForm): PlainMessageKey | undefined {
  if (!form.title.trim()) return 'calendar.titleMissing';
  const needed = [form.start_date, form.end_date, ...(form.all_day ? [] : [form.start_time, form.end_time])];
  if (!needed.every(Boolean)) return 'calendar.periodMissing';
  return endsBeforeStart(form) ? 'calendar.endBeforeStart' : undefined;
}
