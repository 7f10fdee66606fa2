import { expect, test, vi } from 'vitest';
import { parsePageVisits, rankPageVisits, recordPageVisit } from './visits.ts';

vi.mock('./registry.ts', () => {
  const pages = [
    { id: 'home', href: '/company' },
    { id: 'drive', href: '/company/drive' }
  ];
  return {
    pageById: (id: string) => pages.find((page) => page.id === id),
    pageByHref: (href: string) => pages.find((page) => page.href === href)
  };
});

test('records of one page under its id and its address become one', () => {
  const ranked = rankPageVisits({
    drive: { visits: 2, lastVisit: 10 },
    '/company/drive': { visits: 3, lastVisit: 5 },
    home: { lastVisit: 20 },
    gone: { visits: 9, lastVisit: 99 }
  });
  expect(Object.keys(ranked)).toEqual(['home', 'drive']);
  expect(ranked.drive).toMatchObject({ visits: 5, lastVisit: 10 });
});

test('a visit counts, and a page shown only as context stays out of the recent ones', () => {
  const empty = { pageVisits: {}, recentPageIds: [] };
  const first = recordPageVisit(empty, { id: 'home', href: '/company' }, { now: 1 });
  const second = recordPageVisit(
    first,
    { id: 'drive', href: '/company/drive', isContextOnly: true },
    { now: 2 }
  );
  expect(second).toMatchObject({ currentPageId: 'drive', recentPageIds: ['home'] });
  expect(second.pageVisits.drive?.visits).toBe(1);
});

test.each([
  [
    'the older names',
    JSON.stringify({ visits: { home: { visits: 1 } }, recent: ['home', 'gone'] }),
    ['home']
  ],
  ['a bare map of visits', { drive: { visits: 1 } }, ['drive']],
  ['no JSON', '{', []]
])('reads a history with %s', (_form, stored, recent) => {
  expect(parsePageVisits(stored, 'rs').recentPageIds).toEqual(recent);
});
