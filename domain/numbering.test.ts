import { expect, test } from 'vitest';
import { composeNumber, defaultNumbering, numberingSeries, type NumberingSettings } from './numbering.ts';

const day = '2026-03-09';

test.each<[string, Partial<NumberingSettings>, string]>([
  ['the default', {}, 'A-2026-0007'],
  ['a prefix of the company', { prefixes: { '386': 'AV' } }, 'AV2026-0007'],
  ['an emptied prefix', { prefixes: { '386': '' } }, 'A-2026-0007'],
  [
    'other parts and no zeros',
    { digits: 0, pattern: [{ id: 'number' }, { value: '/' }, { id: 'month' }, { value: '.' }] },
    '7/03.'
  ]
])('%s makes the number', (_case, change, number) => {
  expect(composeNumber({ ...defaultNumbering, ...change }, '386', 7, day)).toBe(number);
});

test('numbers that would look alike are counted together', () => {
  const series = (change: Partial<NumberingSettings>, type: '380' | '386', on = day) =>
    numberingSeries({ ...defaultNumbering, ...change }, type, on);
  expect(series({}, '380')).not.toBe(series({}, '386'));
  expect(series({}, '380')).not.toBe(series({}, '380', '2027-01-01'));
  expect(series({ restarts_yearly: false }, '380')).toBe(
    series({ restarts_yearly: false }, '380', '2027-01-01')
  );
  const withoutPrefix = { pattern: [{ id: 'number' } as const] };
  expect(series(withoutPrefix, '380')).toBe(series(withoutPrefix, '386', '2027-01-01'));
});
