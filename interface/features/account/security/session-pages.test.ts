import { expect, test } from 'vitest';
import { deviceName } from './device-name.ts';
import { readHistoryPage, readSessionsPage } from './session-pages.ts';

test.each([
  [
    'an answer that counts less than it holds',
    { sessions: [{ family_id: 'a' }, { family_id: 'b' }], total: 1 },
    2,
    2,
    1
  ],
  ['an empty answer', {}, 25, 0, 0],
  ['a session without an id', { sessions: [{ active: true }] }, 25, 0, 0],
  ['a page of many', { sessions: [{ family_id: 'a' }], per_page: 10, total: 31 }, 10, 31, 4]
])('reads %s', (_case, answer, per_page, total, total_pages) => {
  expect(readSessionsPage(answer)).toMatchObject({ page: 1, per_page, total, total_pages });
});

test('reads only what is said outright', () => {
  const [session] = readSessionsPage({ sessions: [{ family_id: 7, current: 'true', active: 1 }] }).entries;
  expect(session).toMatchObject({ family_id: '7', current: false, active: false, user_agent: '' });
  expect(readHistoryPage({ items: [{ failure_reason: null }] }).entries).toMatchObject([
    { failure_reason: '' }
  ]);
});

test.each([
  ['Mozilla/5.0 (Windows NT 10.0) AppleWebKit/537.36 Chrome/140.0 Safari/537.36 Edg/140.0', 'Edge, Windows'],
  [
    'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 Chrome/140.0 Electron/45.0 Safari/537.36',
    'Velmora, Linux'
  ],
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X) Version/18.0 Safari/604.1', 'Safari, iPhone'],
  ['curl/8.5', 'curl/8.5']
])('names the device behind %s', (userAgent, name) => {
  expect(deviceName(userAgent)).toBe(name);
});
