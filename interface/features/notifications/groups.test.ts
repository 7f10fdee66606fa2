import { expect, test } from 'vitest';
import { groupNotifications } from './groups.ts';
import { notification } from './notification.double.ts';

const group = (id: string, minute: number, group_count: number, group_unread_count: number) =>
  notification({ id, minute, group_key: 'g', group_count, group_unread_count });

test.each([
  ['adds up what a group stands for', [2, 3], [2, 2], { group_count: 5, group_unread_count: 4 }],
  ['never counts more unread than there are', [2, 3], [4, 3], { group_count: 5, group_unread_count: 5 }],
  ['is read when nothing is left unread', [1, 1], [0, 0], { group_count: 2, is_read: true }]
])('%s', (_promise, counts, unread, expected) => {
  const list = [group('a', 0, counts[0]!, unread[0]!), group('b', 1, counts[1]!, unread[1]!)];
  expect(groupNotifications(list)).toMatchObject([{ ...expected, id: 'b', notification_ids: ['a', 'b'] }]);
});

test('takes each notification once, skips what is none, and puts the newest first', () => {
  const older = notification({ id: 'older' });
  const newer = notification({ id: 'newer', minute: 5 });
  expect(groupNotifications([older, older, null, { id: ' ' }, newer])).toEqual([newer, older]);
  expect(groupNotifications({ error: 'x' })).toEqual([]);
});
