import { expect, test } from 'vitest';
import { invitationReader } from './mail-reader.ts';
import { readInvitation, toCalendarForm } from './invitation.ts';

const now = '2027-03-01T00:00:00.000Z';
const event = (...lines: string[]) =>
  ['BEGIN:VCALENDAR', 'VERSION:2.0', 'BEGIN:VEVENT', 'UID:a', ...lines, 'END:VEVENT', 'END:VCALENDAR'].join(
    '\r\n'
  );

test('an event of whole days has the same ones everywhere, also in the calendar', () => {
  const text = event('SUMMARY:Sajam', 'DTSTART;VALUE=DATE:20270310', 'DTEND;VALUE=DATE:20270313');
  const invitation = readInvitation({ text, now })!;
  expect(invitation.days).toEqual({ first: '2027-03-10', last: '2027-03-12' });
  expect(toCalendarForm(invitation)).toMatchObject({ start_date: '2027-03-10', end_date: '2027-03-12' });
});

test('a repeated event is shown at its next time; one that never comes again keeps nobody waiting', async () => {
  const weekly = event('DTSTART:20270105T100000Z', 'RRULE:FREQ=WEEKLY');
  expect(readInvitation({ text: weekly, now })!.starts_at).toBe('2027-03-02T10:00:00.000Z');

  const never = event('DTSTART:20270105T100000Z', 'RRULE:FREQ=DAILY;BYMONTH=2;BYMONTHDAY=30');
  await expect(invitationReader.readInvitation({ text: never, now })).rejects.toThrow();
  expect(await invitationReader.readInvitation({ text: never })).toMatchObject({
    starts_at: '2027-01-05T10:00:00.000Z',
    repeats: true
  });
});

test.each([
  ['is repeated', 'DTEND;TZID=America/New_York:20270107T100000', 'RRULE:FREQ=WEEKLY'],
  ['says how long it lasts', 'DURATION:PT1H']
])('an event of another zone that %s keeps its hours', (_kind, ...lines) => {
  const text = event('DTSTART;TZID=America/New_York:20270107T090000', ...lines);
  const { starts_at: start, ends_at: end } = readInvitation({ text, now: '2027-01-01' })!;
  expect([start, end]).toEqual(['2027-01-07T14:00:00.000Z', '2027-01-07T15:00:00.000Z']);
});

test('a day that no calendar has is no invitation', () => {
  expect(readInvitation({ text: event('DTSTART:99999999T100000Z'), now })).toBeUndefined();
});
