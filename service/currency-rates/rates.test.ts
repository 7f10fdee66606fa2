import { expect, test } from 'vitest';
import { rateOn } from './rates.ts';

test('a currency has its rate on working days, and none when it is gone', () => {
  expect(rateOn('EUR', '2026-03-08')).toMatchObject({
    date: '2026-03-06',
    rate: expect.stringMatching(/^117\.\d{4}$/)
  });
  expect(rateOn('HRK', '2026-03-06')).toMatchObject({ rate: null });
});
