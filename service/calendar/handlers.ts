import {
  createCalendarEvent,
  deleteCalendarEvent,
  getCalendarEvent,
  listCalendarEvents,
  updateCalendarEvent
} from '#contract/calendar.ts';
import { handle, handleSlowly } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import { addQuickAction } from '../workspace/quick-actions.ts';
import { addEvent, findEvent, listEvents, toRow } from './events.ts';
import './google-handlers.ts';
import { readLinkedCalendars } from './linked-calendars.ts';
import './tables.ts';

handleSlowly(listCalendarEvents, async ({ db, company, query }) => {
  const outside = await readLinkedCalendars(db, company.id, query.month);
  return {
    events: [...listEvents(db, company.id, query.month), ...outside.events],
    missing_calendars: outside.missing
  };
});

handle(createCalendarEvent, ({ db, company, body, now }) => addEvent(db, company.id, body, now));

handle(getCalendarEvent, ({ db, company, params }) => findEvent(db, company.id, params.eventId));

handle(updateCalendarEvent, ({ db, company, params, body }) => {
  const event = findEvent(db, company.id, params.eventId);
  db.updateVersion('calendar_events', event.id, body.version ?? event.version, toRow(body));
  return findEvent(db, company.id, event.id);
});

handle(deleteCalendarEvent, ({ db, company, params }) => {
  const deleted = db.run('DELETE FROM calendar_events WHERE id = :id AND company_id = :companyId', {
    id: params.eventId,
    companyId: company.id
  });
  if (!deleted) throw notFound('This event');
});

addQuickAction({ id: 'calendar' });
