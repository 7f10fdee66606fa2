import { getLocalTimeZone, today } from '@internationalized/date';
import type { CalendarEventForm } from '#contract/calendar.ts';
import type { Database } from '../core/database.ts';
import { addEvent } from './events.ts';

type Sample = Pick<CalendarEventForm, 'title'> &
  Partial<CalendarEventForm> & {
    /** The first day, counted from today. */
    inDays: number;
    /** How many days it takes. */
    days?: number;
  };

const events: Sample[] = [
  { inDays: 0, title: 'Jutarnji sastanak prodaje', start_time: '08:30', end_time: '09:00', color: 'teal' },
  {
    inDays: 0,
    title: 'Isporuka: Panonija Hlad',
    description: 'Dva rashladna uređaja. Preuzimanje potpisuje magacioner.',
    start_time: '11:00',
    end_time: '12:30',
    participants: ['nikola.djukic@savaoprema.rs']
  },
  { inDays: 0, title: 'Rok za PDV prijavu', all_day: true, color: 'red' },
  { inDays: 0, title: 'Poziv banci za kreditnu liniju', start_time: '14:00', end_time: '14:30' },
  { inDays: 2, title: 'Godišnji odmor: Nikola', days: 5, all_day: true, color: 'green' },
  {
    inDays: 3,
    title: 'Pregled ugovora sa Vršac Metalom',
    start_time: '10:00',
    end_time: '11:30',
    color: 'orange',
    links: ['https://vrsacmetal.example/ponuda']
  },
  { inDays: -4, title: 'Popis magacina', days: 2, all_day: true, color: 'gray' },
  { inDays: 9, title: 'Servis viljuškara', start_time: '07:30', end_time: '09:00', color: 'orange' }
];

/** What a company has planned around today. */
export function addSampleEvents(db: Database, companyId: string, now: string) {
  for (const { inDays, days = 1, ...event } of events) {
    const start = today(getLocalTimeZone()).add({ days: inDays });
    const form = {
      description: '',
      start_date: start.toString(),
      start_time: '09:00',
      end_date: start.add({ days: days - 1 }).toString(),
      end_time: '10:00',
      all_day: false,
      color: 'blue',
      drive_node_ids: [],
      links: [],
      participants: []
    };
    addEvent(db, companyId, { ...form, ...event }, now);
  }
}
