import { expect, test } from 'vitest';
import { classifyEmailStatus } from './delivery-state.ts';

test.each([
  [{ email_status: ' Delivered ' }, 'success'],
  [{ email_status: 'CANCELED' }, 'failed'],
  [{ email_status: 'queued', status: 'sent' }, 'unknown'],
  [{ email_status: '', status: 'ok' }, 'success'],
  [undefined, 'unknown']
])('%o means "%s"', (record, state) => {
  expect(classifyEmailStatus(record)).toBe(state);
});
