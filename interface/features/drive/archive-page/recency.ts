export type RecencyGroup = 'today' | 'yesterday' | 'thisWeek' | 'thisMonth' | 'older';

/** How long ago something was, in days of this clock; `time` is in seconds since 1970. */
export function recencyGroup(time: number | null | undefined, now = new Date()): RecencyGroup {
  if (!time) return 'older';
  const daysBefore = (days: number) =>
    new Date(now.getFullYear(), now.getMonth(), now.getDate() - days).getTime();
  const moment = time * 1000;
  if (moment >= daysBefore(0)) return 'today';
  if (moment >= daysBefore(1)) return 'yesterday';
  if (moment >= daysBefore(7)) return 'thisWeek';
  return moment >= daysBefore(30) ? 'thisMonth' : 'older';
}
