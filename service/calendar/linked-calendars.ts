import type { CalendarEvent } from '#contract/calendar.ts';
import type { Database } from '../core/database.ts';
import { listGoogleEvents } from './google.ts';

type Source = { name: string; google_calendar_id: string; account_id: string };

/** The month's events of all linked calendars. One that can't be read is named, and the others are shown. */
export async function readLinkedCalendars(db: Database, companyId: string, month: string) {
  const sources = db.all<Source>(
    'SELECT name, google_calendar_id, account_id FROM linked_calendars WHERE company_id = :companyId',
    { companyId }
  );
  const missing: string[] = [];
  const events = await Promise.all(
    sources.map(({ name, google_calendar_id, account_id }) =>
      listGoogleEvents(db, account_id, google_calendar_id, month).catch((): CalendarEvent[] => {
        missing.push(name);
        return [];
      })
    )
  );
  return { events: events.flat(), missing };
}
