import { expect, test } from 'vitest';
import { recordDateLabel } from './record-date.ts';

const updated_at = '2026-03-05T12:00:00Z';
const modified = Date.parse('2026-05-28T12:00:00Z') / 1000;

test.each([
  ['the time of the content first', { modified, updated_at }, undefined, '28. maj 2026.'],
  ['that of the record where there is none', { modified: 0, updated_at }, undefined, '05. mar 2026.'],
  ['an unknown format as the usual one', { updated_at }, 'yyyy', '05. mar 2026.'],
  ['nothing for a date that is none', { created_at: 'soon' }, undefined, '-']
])('writes %s', (_what, record, format, text) => {
  expect(recordDateLabel(record, format)).toBe(text);
});
