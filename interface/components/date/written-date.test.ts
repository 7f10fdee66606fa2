import { expect, test } from 'vitest';
import { readDay, readDayAndTime, writeDay } from './written-date.ts';

test.each([
  ['28.05.2025.', '2025-05-28'],
  ['28. 5. 2025', '2025-05-28'],
  [' 28/5/25 ', '2025-05-28'],
  ['280525', '2025-05-28'],
  ['28.5.', '2024-05-28'],
  ['2805', '2024-05-28'],
  ['2025-05-28', '2025-05-28'],
  ['29.2.2024', '2024-02-29'],
  ['29.2.2025', undefined],
  ['5.28.2025', undefined],
  ['28.5.225', undefined],
  ['sutra', undefined]
])('reads the day %j as %s', (text, day) => {
  expect(readDay(text, 2024)).toBe(day);
});

test.each([
  ['28.05.2025. 11:40', { day: '2025-05-28', time: '11:40' }],
  ['28. 05. 2025, 9:05', { day: '2025-05-28', time: '09:05' }],
  ['2025-05-28T11:40:30', { day: '2025-05-28', time: '11:40' }],
  ['28.05.2025.', { day: '2025-05-28', time: '' }],
  ['28.05.2025. 24:00', undefined],
  ['11:40', undefined]
])('reads day and time %j', (text, expected) => {
  expect(readDayAndTime(text)).toEqual(expected);
});

test('what it writes in a language, it reads again', () => {
  const written = ['sr-Latn-RS', 'en-GB', 'de-DE', 'sl-SI'].map((locale) => writeDay('2025-03-30', locale));
  expect(written).toEqual(['30.03.2025.', '30/03/2025', '30.03.2025', '30. 03. 2025']);
  expect(written.map((text) => readDay(text))).toEqual(Array(4).fill('2025-03-30'));
});
