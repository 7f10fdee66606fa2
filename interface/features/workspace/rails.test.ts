import { expect, test } from 'vitest';
import { railAt } from './rails.ts';

const load = () => Promise.reject(new Error('not drawn here'));
const rails = ['/company/drive', '/company/drive/admin', '/company/email'].map((address) => ({
  address,
  load,
  fromWidth: address === '/company/email' ? 1441 : undefined
}));

test.each([
  ['/rs/company/email', '/company/email', 1600],
  ['/rs/company/email', undefined, 1440],
  ['/rs/company/drive', '/company/drive'],
  ['/eu/company/drive/folder/7', '/company/drive'],
  ['/rs/company/drive/admin/access', '/company/drive/admin'],
  ['/rs/company/drives', undefined],
  ['/rs/company/7', undefined]
])('the pages at %s have the rail of %s', (path, address, width = 1024) => {
  expect(railAt(path, width, rails)?.address).toBe(address);
});
