import { expect, test } from 'vitest';
import { liesWithin } from './period.ts';

const may = { from: '2025-05-01', to: '2025-05-31' };

test.each([
  ['2025-05-01', may, true],
  ['31.05.2025. 23:59', may, true],
  ['2025-06-01', may, false],
  ['30.04.2025.', may, false],
  ['30.04.2025.', { from: '', to: '2025-05-31' }, true],
  ['', { from: '', to: '2025-05-31' }, false]
])('%s within %o: %s', (value, period, answer) => {
  expect(liesWithin(period, value)).toBe(answer);
});
