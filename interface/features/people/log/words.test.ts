import { expect, test } from 'vitest';
import { auditSubject, listDetails } from './words.ts';

test.each([
  ['/company/0198/settings', { name: 'Sava' }, 'auditLogs.subjects.company: Sava'],
  ['/company/0198/invoices/0199/void', null, 'auditLogs.subjects.invoice'],
  ['/company/0198/inventory/items/0199/adjust', { delta: 2 }, 'auditLogs.subjects.stock'],
  ['/drive/workspaces', { name: 'Projekti' }, 'auditLogs.subjects.drive: Projekti'],
  ['/something/new', {}, '/something/new']
])('a change at %s is named', (path, details, words) => {
  expect(auditSubject({ path, details })).toBe(words);
});

test('what was sent is listed value by value', () => {
  expect(listDetails({ name: 'A', empty: '', items: [{ price: 2 }, { price: 0 }], flag: false })).toEqual([
    { name: 'name', value: 'A' },
    { name: 'items.0.price', value: '2' },
    { name: 'items.1.price', value: '0' },
    { name: 'flag', value: 'false' }
  ]);
});
