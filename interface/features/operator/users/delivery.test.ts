import { expect, test } from 'vitest';
import { deliveryStatusOf } from './delivery.ts';

test.each([
  [{ channel: 'email', status: ' SENT ', last_error: 'x' }, 'email_accepted'],
  [{ channel: 'email', last_error: 'x' }, 'failed'],
  [{ channel: 'push', push_accepted: true, status: 'failed' }, 'push_accepted'],
  [{ push_accepted: true, is_read: true }, 'push_accepted_and_read'],
  [{ is_read: true, last_error: 'x' }, 'read_in_app'],
  [{ status: 'scheduled' }, 'pending'],
  [{}, 'in_app_only']
])('a notice with %j is %s', (reminder, status) => {
  expect(deliveryStatusOf(reminder)).toBe(status);
});
