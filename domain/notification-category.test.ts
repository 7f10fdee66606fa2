import { expect, test } from 'vitest';
import { notificationCategory } from './notification-category.ts';

test.each([
  ['accounts_payable_approval', 'accounts_payable'],
  ['invoice_email_sent', 'invoices'],
  ['SEF_status', 'invoices'],
  ['ocr_finished', 'documents'],
  ['quota_reached', 'deadlines'],
  ['inbox_connected', 'email'],
  ['comment_added', 'activity'],
  ['maintenance', 'system']
])('%s belongs to %s', (notification_type, category) => {
  expect(notificationCategory({ notification_type })).toBe(category);
});

test('its own category counts before its type, but only a known one', () => {
  const notification_type = 'document_shared';
  expect(notificationCategory({ category: ' Deadlines ', notification_type })).toBe('deadlines');
  expect(notificationCategory({ category: 'other', notification_type })).toBe('documents');
});
