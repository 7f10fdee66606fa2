import { expect, test } from 'vitest';
import { railAt } from './rails.ts';

const load = () => Promise.reject(new Error('not drawn here'));
const rails = ['/company/drive', '/company/drive/admin', '/company/email'].map((address) => ({
  address,
  load
}));

test.each([
  ['/rs/company/drive', '/company/drive'],
  ['/eu/company/drive/folder/7', '/company/drive'],
  ['/rs/company/drive/admin/access', '/company/drive/admin'],
  ['/rs/company/drives', undefined],
  ['/rs/company/7', undefined]
])('the pages at %s have the rail of %s', (path, address) => {
  expect(railAt(path, rails)?.address).toBe(address);
});
