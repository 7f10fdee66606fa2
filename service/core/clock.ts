import { Cron } from 'croner';
import { timeZone } from './days.ts';

/** The next moment after this one that a timetable such as "0 8 * * *" names, in the company's time. */
export function nextTime(timetable: string, after: string) {
  const next = new Cron(timetable, { timezone: timeZone }).nextRun(new Date(after));
  if (!next) throw new Error(`"${timetable}" never comes again`);
  return next.toISOString();
}

/** The latest moment of a timetable that has come by now. */
export function lastTime(timetable: string, now: string) {
  // The library leaves out the moment itself.
  const [last] = new Cron(timetable, { timezone: timeZone }).previousRuns(1, new Date(Date.parse(now) + 1));
  return last?.toISOString() ?? '';
}
