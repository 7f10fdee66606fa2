import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { apiClient } from '#core/http.ts';
import { tokenStore } from '#core/tokens.svelte.ts';
import { memoryStorage } from '#platform/storage.double.ts';
import {
  consumeDocumentPing,
  listDocumentPings,
  normalizeDocumentPing,
  pingFromNotification,
  rememberDocumentPing
} from './document-pings.ts';
import { notification } from './notification.double.ts';

const signIn = (user_id: string) => (tokenStore.access = `.${btoa(JSON.stringify({ user_id }))}.`);
const ping = notification({
  notification_type: 'document_ping',
  node_id: 'd1',
  actor_name: ' Nikola ',
  data: { actorId: 'u2', message: 'Proverite iznos' }
});

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('localStorage', memoryStorage());
  signIn('u1');
  rememberDocumentPing(pingFromNotification(ping));
});
afterEach(() => void vi.useRealTimers());

test('hands a ping over once, to the document that it names', () => {
  expect(consumeDocumentPing('d2')).toBe(null);
  expect(consumeDocumentPing('d1', 'another company')).toBe(null);
  expect(consumeDocumentPing('d1', 'c1')).toMatchObject({
    actorId: 'u2',
    actorName: 'Nikola',
    message: 'Proverite iznos'
  });
  expect(consumeDocumentPing('d1', 'c1')).toBe(null);
});

test('a ping waits neither for another user nor for long', () => {
  signIn('u2');
  expect(consumeDocumentPing('d1')).toBe(null);
  signIn('u1');
  vi.advanceTimersByTime(10 * 60_000);
  expect(consumeDocumentPing('d1')).toBe(null);
  expect(Object.keys(localStorage)).toEqual([]);
});

test('reads the drive’s summary of pings too', () => {
  expect(normalizeDocumentPing({ node_id: 5, latest_actor_name: 'Ana', latestPingAt: 'x' })).toMatchObject({
    nodeId: '5',
    actorName: 'Ana',
    pingedAt: 'x'
  });
  expect(normalizeDocumentPing({ message: 'no document' })).toBe(null);
});

test('lists the unread pings of one company', async () => {
  const call = vi.spyOn(apiClient, 'call').mockResolvedValue({
    notifications: [
      ping,
      notification({ ...ping, id: 'read', group_key: 'read', group_unread_count: 0 }),
      notification({ ...ping, id: 'other', group_key: 'other', company_id: 'c2' })
    ],
    next_cursor: null,
    total_groups: 0
  } as never);
  expect(await listDocumentPings(' ')).toEqual({ notifications: [], nextCursor: null, total: 0 });
  expect(call).not.toHaveBeenCalled();

  expect(await listDocumentPings('c1', { limit: 500 })).toMatchObject({
    notifications: [{ id: ping.id }],
    total: 1
  });
  expect(call.mock.lastCall?.[1]).toMatchObject({ query: { limit: 100 }, headers: { company_id: 'c1' } });
});
