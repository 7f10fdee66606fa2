import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { formatNotificationTime } from './time.ts';

const now = Date.parse('2026-03-02T12:00:00Z');
beforeEach(() => void vi.useFakeTimers({ now }));
afterEach(() => void vi.useRealTimers());

test.each([
  [30, '30 seconds ago'],
  [90, '1 minute ago'],
  [150, '2 minutes ago'],
  [86_400, 'yesterday'],
  [400 * 86_400, 'last year']
])('%i seconds are "%s"', (seconds, expected) => {
  const occurred_at = new Date(now - seconds * 1000).toISOString();
  expect(formatNotificationTime({ occurred_at }, 'en')).toBe(expected);
});

test('without a moment it says what the service says, in the letters of the page', () => {
  expect(formatNotificationTime({ time_ago: 'пре два дана' }, 'sr-Latn-RS')).toBe('pre dva dana');
  expect(formatNotificationTime({ time_ago: 'пре два дана' }, 'sr-RS')).toBe('пре два дана');
});
