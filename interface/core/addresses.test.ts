import { expect, test, vi } from 'vitest';
import { ownPath } from './addresses.ts';

vi.stubGlobal('location', new URL('https://velmora.example/login'));

test.each([
  ['/rs/company/notes?search=a#b', '/rs/company/notes?search=a#b'],
  ['https://velmora.example/notifications', '/notifications'],
  ['//stranger.example/x', undefined],
  ['/\\stranger.example', undefined],
  ['/..//stranger.example', '/stranger.example'],
  ['javascript:alert(1)', undefined]
])('a link to %s leads nowhere else', (destination, path) => {
  expect(ownPath(destination)).toBe(path);
});
