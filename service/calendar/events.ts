/*
 * Stores a company's own calendar events and reads them back. A form passes through toRow on its
 * way into the table, and a row through toEvent on its way out; the two must stay each other's
 * inverse, as lists are kept as JSON texts and all_day comes back as a number. A month is listed
 * with shortened texts, while a single event is read in full.
 */
import { v7 as newId } from 'uuid';
import { endsBeforeStart, type CalendarEvent, type CalendarEventForm } from '#contract/calendar.ts';
import type { Database } from '../core/database.ts';
import { cutLong } from '../core/long-texts.ts';
import { notFound, Refusal } from '../core/refusal.ts';

type EventRow = Omit<
  CalendarEvent,
  'all_day' | 'drive_node_ids' | 'links' | 'participants' | 'read_only' | 'is_cut'
> & {
  all_day: number;
  drive_node_ids: string;
  links: string;
  participants: string;
  is_cut?: number;
};

const columns = 'id, title, start_date, start_time, end_date, end_time, all_day, color, version';
const texts = 'description, drive_node_ids, links, participants';
/**
 * The short form of a list is an empty JSON list, not an empty text, because toEvent parses it
 * either way.
 */
const cutTexts = cutLong({
  description: 'substr(description, 1, 100)',
  drive_node_ids: "'[]'",
  links: "'[]'",
  participants: "'[]'"
});

/** Days are texts, so "-31" ends every month. */
export function listEvents(db: Database, companyId: string, month: string) {
  // An event belongs to the month when it ends on or after the first and starts on or before the
  // last. One from 2031-01-30 to 2031-03-02 is found for 2031-02, since 2031-03-02 is above
  // 2031-02-01 and 2031-01-30 below 2031-02-31.
  const rows = db.all<EventRow>(
    `SELECT ${columns}, ${cutTexts} FROM calendar_events
     WHERE company_id = :companyId AND end_date >= :first AND start_date <= :last ORDER BY start_date, start_time`,
    { companyId, first: `${month}-01`, last: `${month}-31` }
  );
  return rows.map(toEvent);
}

/**
 * An event of another company is not found, just like an unknown id.
 */
export function findEvent(db: Database, companyId: string, id: string) {
  const row = db.one<EventRow>(
    `SELECT ${columns}, ${texts} FROM calendar_events WHERE id = :id AND company_id = :companyId`,
    { id, companyId }
  );
  if (!row) throw notFound('This event');
  return toEvent(row);
}

export function addEvent(db: Database, companyId: string, form: CalendarEventForm, now: string) {
  const id = newId();
  // The id and the company come after the form's fields, so the form can't override them.
  db.insert('calendar_events', { ...toRow(form), id, company_id: companyId, created_at: now });
  // Read back rather than put together from the form, so the answer holds what the table fills in,
  // such as the version.
  return findEvent(db, companyId, id);
}

/** The form as it is stored. Fields of the request that aren't the form's stay out. */
export function toRow(form: CalendarEventForm) {
  // Checked before anything is written, for each caller that stores a form.
  if (endsBeforeStart(form)) throw new Refusal(422, 'END_BEFORE_START', 'The event ends before it starts');
  return {
    title: form.title,
    description: form.description,
    start_date: form.start_date,
    start_time: form.start_time,
    end_date: form.end_date,
    end_time: form.end_time,
    all_day: form.all_day,
    color: form.color,
    drive_node_ids: JSON.stringify(form.drive_node_ids),
    links: JSON.stringify(form.links),
    participants: JSON.stringify(form.participants)
  };
}

/**
 * is_cut is taken out of the row and put back only as true, so an event in full doesn't carry the
 * field. Events from this table can be edited, hence read_only is false.
 */
function toEvent({ is_cut: isCut, ...row }: EventRow): CalendarEvent {
  return {
    ...row,
    all_day: Boolean(row.all_day),
    drive_node_ids: JSON.parse(row.drive_node_ids) as string[],
    links: JSON.parse(row.links) as string[],
    participants: JSON.parse(row.participants) as string[],
    read_only: false,
    ...(isCut && { is_cut: true })
  };
}
