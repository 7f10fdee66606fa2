/** Splits a date with time kept as one text; also takes a blank between them and drops the seconds. */
export function splitDateTime(value: string) {
  const [date = '', time = ''] = value.replace(' ', 'T').split('T');
  return { date, time: time.slice(0, 5) };
}

/** The one text of a date and a time; a time alone says nothing yet. */
export function joinDateTime(date: string, time: string) {
  return date && `${date}T${time || '00:00'}`;
}
