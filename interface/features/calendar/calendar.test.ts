import { beforeEach, expect, test, vi } from 'vitest';
import {
  createCalendarEvent,
  deleteCalendarEvent,
  listCalendarEvents,
  getCalendarEvent,
  updateCalendarEvent,
  type CalendarEvent
} from '#contract/calendar.ts';
import { confirmState } from '#core/confirm.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import { refused } from '#core/refused-request.double.ts';
import { useAnswers } from '#core/answers.double.ts';
import { toastStore } from '#core/toasts.svelte.ts';
import { EventEditor } from './editor.svelte.ts';
import { moveStart, newEventForm } from './event-form.ts';
import { eventsOn, placeByMinute } from './events-of-day.ts';
import { CalendarStore } from './store.svelte.ts';

const { answerTo, call, callsOf, loseNextAnswer, reset } = useAnswers();
const messages = () => toastStore.shown.map(({ message }) => message);

const event = (changes: Partial<CalendarEvent> = {}): CalendarEvent => ({
  ...newEventForm('2025-05-28'),
  id: 'a',
  title: 'Popis',
  read_only: false,
  version: 3,
  ...changes
});

beforeEach(() => {
  vi.spyOn(coreApi, 'getCompanyID').mockReturnValue('c1');
  vi.spyOn(console, 'error').mockReturnValue();
  reset();
  toastStore.shown = [];
});

test('an answer for a month that the user has left is dropped', async () => {
  const waiting = new Map<string, (answer: unknown) => void>();
  answerTo(listCalendarEvents, ({ query }) => new Promise((resolve) => waiting.set(query.month, resolve)));
  const calendar = new CalendarStore();
  calendar.date = '2025-05-28';
  const may = calendar.loadCalendarMonth();
  calendar.date = '2025-06-01';
  const june = calendar.loadCalendarMonth();
  waiting.get('2025-06')?.({ events: [event({ id: 'june' })], missing_calendars: [] });
  waiting.get('2025-05')?.({ events: [event({ id: 'may' })], missing_calendars: [] });
  await Promise.all([may, june]);
  expect(calendar.events.map(({ id }) => id)).toEqual(['june']);
  expect(calendar.loading).toBe(false);
});

test.each([
  ['a bare list', () => [event()], 1, []],
  ['a single event without its end', () => [{ title: 'Popis', start_date: '2025-05-28' }], 1, []],
  ['nothing', () => null, 0, []],
  ['a month that the service doesn’t know', () => Promise.reject(refused(404)), 0, []],
  ['a failure', () => Promise.reject(refused(500)), 0, ['calendar.fetchError']]
])('%s shows what it holds', async (_answer, answer, count, toasts) => {
  const calendar = new CalendarStore();
  calendar.events = [event({ id: 'of the previous month' })];
  answerTo(listCalendarEvents, answer);
  await calendar.loadCalendarMonth();
  expect(calendar.events).toHaveLength(count);
  expect(messages()).toEqual(toasts);
});

test('a save whose answer was lost is repeated as the same event, with what was typed since', async () => {
  const editor = new EventEditor();
  editor.openNew('2025-05-28');
  editor.form.title = 'Popis ';
  answerTo(createCalendarEvent, () => event());
  answerTo(updateCalendarEvent, () => event());
  loseNextAnswer();
  await editor.saveCalendarEvent();
  expect(editor.isOpen).toBe(true);
  expect(editor.form.title).toBe('Popis ');
  expect(messages()).toEqual(['errors.resultUnknown']);

  editor.form.title = 'Popis magacina';
  editor.typed.link = 'https://primer.rs';
  await editor.saveCalendarEvent();
  const [first, second] = callsOf(createCalendarEvent).map(({ body }) => body);
  expect(first).toMatchObject({ title: 'Popis', operation_id: expect.any(String) });
  expect(second).toMatchObject({ operation_id: first?.operation_id });
  expect(callsOf(updateCalendarEvent)).toMatchObject([
    { params: { eventId: 'a' }, body: { title: 'Popis magacina', links: ['https://primer.rs'] } }
  ]);
  expect(editor.isOpen).toBe(false);
});

test('who has heard of a colleague’s change may save over it', async () => {
  const editor = new EventEditor();
  editor.openCalendarEvent(event());
  editor.form.title = 'Popis magacina';
  answerTo(updateCalendarEvent, () => Promise.reject(refused(409, { code: 'VERSION_CONFLICT' })));
  answerTo(getCalendarEvent, () => ({ ...event(), description: 'U 9', version: 4 }));
  await editor.saveCalendarEvent();
  expect(toastStore.shown[0]?.details).toBe('errors.recordChangedMeanwhile');
  answerTo(updateCalendarEvent, () => event());
  await editor.saveCalendarEvent();
  const bodies = callsOf(updateCalendarEvent).map(({ body }) => body);
  expect(bodies).toMatchObject([{ version: 3 }, { version: 4, title: 'Popis magacina', description: 'U 9' }]);
});

test('an event whose long texts its month has left out is read whole, unless the user writes by then', async () => {
  const editor = new EventEditor();
  const whole = event({ description: 'Magacin '.repeat(1000) });
  answerTo(getCalendarEvent, () => whole);
  editor.openCalendarEvent(event({ description: 'Magacin', is_cut: true }));
  expect(editor.isOpen).toBe(false);
  await expect.poll(() => editor.isOpen).toBe(true);
  expect(editor.form.description).toBe(whole.description);

  editor.close();
  editor.openCalendarEvent(event({ is_cut: true }));
  editor.openNew('2025-05-28');
  await new Promise((resolve) => setTimeout(resolve));
  expect(editor.editing).toBeUndefined();
});

test.each([
  ['a title of spaces', { title: '  ' }, 'calendar.titleMissing'],
  ['an end before the start', { end_time: '08:00' }, 'calendar.endBeforeStart'],
  ['no end', { end_date: '' }, 'calendar.periodMissing'],
  ['no times on a whole day', { start_time: '', end_time: '', all_day: true }, undefined]
])('%s: %s', async (_case, changes, fault) => {
  const editor = new EventEditor();
  editor.openCalendarEvent(event());
  Object.assign(editor.form, changes);
  expect(editor.fault).toBe(fault);
  await editor.saveCalendarEvent();
  expect(callsOf(updateCalendarEvent)).toHaveLength(fault ? 0 : 1);
});

test('an event of an outside calendar is neither saved nor deleted here', async () => {
  const editor = new EventEditor();
  const outside = event({ read_only: true, links: ['https://calendar.google.com/event?eid=1'] });
  editor.openCalendarEvent(outside);
  expect(editor.outsideLink).toBe('https://calendar.google.com/event?eid=1');
  await editor.saveCalendarEvent();
  await editor.deleteCalendarEvent(outside);
  expect(confirmState.open).toBe(false);
  expect(call).not.toHaveBeenCalled();
});

test('a failed deletion keeps the event and says so once the question is closed', async () => {
  const editor = new EventEditor();
  editor.openCalendarEvent(event());
  answerTo(deleteCalendarEvent, () => Promise.reject(refused(503)));
  const deletion = editor.deleteCalendarEvent(event());
  await confirmState.confirm();
  await deletion;
  expect(messages()).toEqual(['calendar.deleteError']);
  expect(editor.isOpen).toBe(true);
});

test('a day shows whole days first, and an event of several days on each of them', () => {
  const events = [
    event({ id: 'late', start_time: '15:00', end_date: '2025-05-29', end_time: '00:00' }),
    event({ id: 'early', start_time: '08:00' }),
    event({ id: 'trip', start_date: '2025-05-27', start_time: '18:00', end_date: '2025-05-29' }),
    event({ id: 'next', start_date: '2025-05-29', end_date: '2025-05-29' })
  ];
  const idsOn = (day: string) => eventsOn(events, day).map(({ id }) => id);
  expect(idsOn('2025-05-28')).toEqual(['trip', 'early', 'late']);
  expect(idsOn('2025-05-29')).toEqual(['trip', 'next']);
});

test.each([
  ['a later hour', { start_time: '23:30' }, { end_date: '2026-03-02', end_time: '01:00' }],
  ['an earlier day', { start_date: '2026-02-27' }, { end_date: '2026-02-27', end_time: '10:30' }],
  ['no hour', { start_time: '' }, {}]
])('an event that is moved to %s keeps its length', (_where, start, end) => {
  const day = { start_date: '2026-03-01', end_date: '2026-03-01' };
  expect(moveStart({ ...day, start_time: '09:00', end_time: '10:30' }, start)).toEqual({ ...start, ...end });
  // Who mends the start of an event that ends too early means that end.
  expect(moveStart({ ...day, start_time: '12:00', end_time: '10:30' }, start)).toEqual(start);
});

test('events of one time share the width, and what follows them has it all again', () => {
  const at = (start_time: string, end_time: string) => event({ id: start_time, start_time, end_time });
  const placed = placeByMinute(
    [at('09:00', '10:30'), at('10:00', '10:10'), at('10:25', '11:00'), at('11:15', '12:00')],
    '2025-05-28'
  );
  expect(placed.map(({ from, to, lane, lanes }) => [from, to, lane, lanes])).toEqual([
    [540, 630, 0, 2],
    [600, 625, 1, 2],
    [625, 660, 1, 2],
    [675, 720, 0, 1]
  ]);
});

test('the days beside a month have their events too', async () => {
  const inMonth = { '2025-04': ['april', 'both'], '2025-05': ['may', 'both'], '2025-06': ['june'] };
  answerTo(listCalendarEvents, ({ query }) =>
    inMonth[query.month as keyof typeof inMonth].map((id) => event({ id }))
  );
  const calendar = new CalendarStore();
  calendar.date = '2025-05-28';
  await calendar.loadCalendarMonth();
  await expect.poll(() => calendar.events.map(({ id }) => id)).toEqual(['may', 'both', 'april', 'june']);
});
