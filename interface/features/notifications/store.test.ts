import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  listNotifications,
  readAllNotifications,
  readNotification,
  readNotificationGroup,
  type Notification
} from '#contract/notifications.ts';
import { refused } from '#core/refused-request.double.ts';
import { useAnswers } from '#core/answers.double.ts';
import { tokenStore } from '#core/tokens.svelte.ts';
import { showDesktopNotice } from './desktop-notices.ts';
import { notification } from './notification.double.ts';
import { notificationStore as store } from './store.svelte.ts';

vi.mock('./desktop-notices.ts');

const { answerTo, call, callsOf } = useAnswers();

function serve(notifications: Notification[], next_cursor: string | null = null) {
  const total_unread = notifications.filter((entry) => !entry.is_read).length;
  answerTo(listNotifications, () => ({ notifications, next_cursor, total_unread }));
}

let users = 0;
beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  vi.spyOn(console, 'error').mockReturnValue();
  vi.stubGlobal('window', new EventTarget());
  vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }));
  // Somebody new begins with an empty list.
  tokenStore.access = `.${btoa(JSON.stringify({ user_id: `u${(users += 1)}` }))}.`;
  for (const endpoint of [readNotification, readNotificationGroup, readAllNotifications])
    answerTo(endpoint, () => ({}));
});
afterEach(() => {
  store.stopNotificationPolling();
  vi.useRealTimers();
});

const pair = notification({ id: 'a', group_key: 'pair', group_count: 2, group_unread_count: 2, minute: 1 });
const single = notification({ id: 'b' });

test('a group that was read lowers the counter by one; then the service’s count holds', async () => {
  serve([pair, single]);
  await store.loadNotifications();
  answerTo(readNotificationGroup, () => ({ total_unread: 4 }));
  const marking = store.markNotificationGroupRead('pair', ['a'], 'c1');
  expect(store.unreadCount).toBe(1);
  expect(store.notifications[0]).toMatchObject({ is_read: true, group_unread_count: 0 });
  await marking;
  expect(store.unreadCount).toBe(4);
  expect(callsOf(readNotificationGroup)[0]).toMatchObject({ query: { company_id: 'c1' } });
});

test('an older answer does not bring back what was just read', async () => {
  serve([pair, single]);
  await store.loadNotifications();

  const { promise: late, resolve } = Promise.withResolvers<object>();
  answerTo(listNotifications, () => late);
  const polling = store.loadNotifications(100, { silent: true });
  await store.markNotificationRead('b');
  serve([pair, { ...single, is_read: true, group_unread_count: 0 }]);
  resolve({ notifications: [pair, single], next_cursor: null, total_unread: 2 });
  await polling;
  expect([store.unreadCount, store.notifications[1]?.is_read]).toEqual([1, true]);
});

test('where the service knows no groups, each notification is marked once', async () => {
  answerTo(readNotificationGroup, () => Promise.reject(refused(404)));
  await store.markNotificationGroupRead('pair', ['7', '7', '8']);
  expect(callsOf(readNotification).map(({ params }) => params)).toEqual([
    { notificationId: '7' },
    { notificationId: '8' }
  ]);
  expect(callsOf(listNotifications)).toEqual([]);
});

test('after a refused mark the list is loaded again, without a word to the user', async () => {
  serve([single]);
  await store.loadNotifications();
  answerTo(readNotification, () => Promise.reject(refused(500)));
  await store.markNotificationRead('b');
  expect([store.unreadCount, store.notifications]).toEqual([1, [single]]);
});

test('marking all spares what came after the user’s last look', async () => {
  serve([pair, single]);
  await store.loadNotifications();
  await store.markAllRead();
  expect([store.unreadCount, store.notifications.every((entry) => entry.is_read)]).toEqual([0, true]);
  expect(callsOf(readAllNotifications)[0]).toMatchObject({ body: { until: pair.occurred_at } });
});

test('polls by the clock, and on return at most every five seconds', async () => {
  serve([]);
  store.startNotificationPolling(60_000);
  store.startNotificationPolling(60_000);
  expect(callsOf(listNotifications)).toHaveLength(2);
  call.mockClear();

  window.dispatchEvent(new Event('focus'));
  vi.advanceTimersByTime(3000);
  document.dispatchEvent(new Event('visibilitychange'));
  vi.advanceTimersByTime(3000);
  window.dispatchEvent(new Event('focus'));
  expect(callsOf(listNotifications)).toHaveLength(2);
  vi.advanceTimersByTime(54_000);
  expect(callsOf(listNotifications)).toHaveLength(3);

  store.stopNotificationPolling();
  vi.advanceTimersByTime(120_000);
  window.dispatchEvent(new Event('focus'));
  expect(callsOf(listNotifications)).toHaveLength(3);
});

test('tells on the desktop only what is new since the first load', async () => {
  serve([single]);
  await store.loadNotifications();
  expect(showDesktopNotice).not.toHaveBeenCalled();
  const { arrivals } = store;

  const quiet = notification({ minute: 3, desktop_notice: false });
  serve([quiet, pair, single]);
  await store.loadNotifications(100, { silent: true });
  await store.loadNotifications(100, { silent: true });
  expect(vi.mocked(showDesktopNotice).mock.calls.map(([entry]) => entry)).toEqual([pair]);
  expect(store.arrivals).toBe(arrivals + 1);
});

test('a reload keeps the older pages below the new one', async () => {
  const [first, second, third] = [3, 2, 1].map((minute) => notification({ minute, is_read: true }));
  serve([first!], 'x');
  await store.loadNotifications();
  serve([second!], 'y');
  await store.loadMore();
  const latest = notification({ minute: 4 });
  serve([latest, first!], 'x');
  await store.loadNotifications(100, { silent: true, preserveExisting: true });
  expect(store.notifications).toEqual([latest, first, second]);

  serve([third!]);
  await store.loadMore();
  expect(callsOf(listNotifications).at(-1)).toMatchObject({ query: { cursor: 'y' } });
  expect([store.notifications.length, store.hasMore]).toEqual([4, false]);
});

test('older pages of which something was read in another window are not kept', async () => {
  const [first, second] = [2, 1].map((minute) => notification({ minute }));
  serve([first!], 'x');
  await store.loadNotifications();
  serve([second!]);
  await store.loadMore();
  const read = { ...first!, is_read: true };
  serve([read], 'x');
  await store.loadNotifications(100, { silent: true, preserveExisting: true });
  expect([store.notifications, store.hasMore]).toEqual([[read], true]);
});
