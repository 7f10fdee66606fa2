import { expect, test } from 'vitest';
import { nextDelivery } from './delivery-schedule.ts';

const schedule = { weekdays: [1], day_of_month: 31, hour: 8 };

test.each([
  ['instant', '2027-01-01T09:00:00Z', undefined],
  ['daily', '2027-01-01T06:59:00Z', '2027-01-01T07:00:00.000Z'],
  ['daily', '2027-01-01T07:00:00Z', '2027-01-02T07:00:00.000Z'],
  ['weekly', '2027-01-01T09:00:00Z', '2027-01-04T07:00:00.000Z'],
  ['monthly', '2027-02-01T09:00:00Z', '2027-02-28T07:00:00.000Z'],
  ['monthly', '2027-06-30T09:00:00Z', '2027-07-31T06:00:00.000Z']
] as const)('a %s delivery after %s goes out at %s', (type, after, next) => {
  expect(nextDelivery({ ...schedule, type }, after, 'Europe/Belgrade')).toBe(next);
});
