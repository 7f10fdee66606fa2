/*
 * Checks how logged changes are put into words: the subject line of an entry and the list of what
 * was sent. The expected texts are message keys, as no translations are loaded here. One test goes
 * through the contract itself, so an endpoint added there is covered without a new row.
 */
import { expect, test } from 'vitest';
import type { Endpoint } from '#contract/endpoint.ts';
import { auditSubject, listDetails } from './words.ts';

// The last row is the fallback: a path of no known kind is shown as it is.
test.each([
  ['/company/0198/settings', { name: 'Sava' }, 'auditLogs.subjects.company: Sava'],
  ['/company/0198/invoices/0199/void', null, 'auditLogs.subjects.invoice'],
  ['/company/0198/inventory/items/0199/adjust', { delta: 2 }, 'auditLogs.subjects.stock'],
  [
    '/document/despatch-advice/send',
    { form: { broj_otpremnice: 'OT-7' } },
    'auditLogs.subjects.despatch: OT-7'
  ],
  ['/drive/workspaces', { name: 'Projekti' }, 'auditLogs.subjects.drive: Projekti'],
  ['/something/new', {}, '/something/new']
])('a change at %s is named', (path, details, words) => {
  expect(auditSubject({ path, subject: '', details })).toBe(words);
});

// Without details the name can come only from the subject.
test('what was deleted is named as it was', () => {
  const deed = { path: '/company/0198/zapisnici/0199', subject: 'IZ-1', details: null };
  expect(auditSubject(deed)).toBe('auditLogs.subjects.archive: IZ-1');
});

test('whatever is logged for a company has a name', () => {
  const contract: Record<string, Record<string, unknown>> = import.meta.glob('/contract/*.ts', {
    eager: true
  });
  const paths = Object.values(contract)
    .flatMap((family) => Object.values(family) as Partial<Endpoint>[])
    .filter(
      ({ method, access, audit }) =>
        method && method !== 'GET' && access?.kind === 'company' && audit !== false
    )
    .map(({ path }) => path!.replace(/:\w+/g, '0198'));
  // Were the filter to match nothing, the next check would pass on an empty list.
  expect(paths.length).toBeGreaterThan(100);
  // An entry that comes back as its own path has neither a kind nor a name.
  expect(paths.filter((path) => auditSubject({ path, subject: '', details: {} }) === path)).toEqual([]);
});

// Only empty values are left out: 0 and false are answers and stay.
test('what was sent is listed value by value', () => {
  expect(listDetails({ name: 'A', empty: '', items: [{ price: 2 }, { price: 0 }], flag: false })).toEqual([
    { name: 'name', value: 'A' },
    { name: 'items.0.price', value: '2' },
    { name: 'items.1.price', value: '0' },
    { name: 'flag', value: 'false' }
  ]);
});
