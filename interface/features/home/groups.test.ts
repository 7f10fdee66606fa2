import { expect, test } from 'vitest';
import type { ActionGroup } from '#contract/home.ts';
import { buildGroups } from './groups.ts';

const documents = (kind: string, count: number) =>
  Array.from({ length: count }, (_, index) => ({ id: `${kind}-${index}`, kind })) as ActionGroup['items'];

test.each<[string, (Partial<ActionGroup> | null)[], { fakture: number; otpremnice: number }]>([
  ['nothing', [null], { fakture: 0, otpremnice: 0 }],
  [
    'a key before its items',
    [{ key: 'prijemnice', items: documents('invoice', 2) }],
    { fakture: 0, otpremnice: 2 }
  ],
  [
    'the first item before the label',
    [{ label: 'Fakture', items: documents('receipt', 1) }],
    { fakture: 0, otpremnice: 1 }
  ],
  ['a label in any case', [{ label: 'PRIJEMNICE', count: 4 }], { fakture: 0, otpremnice: 4 }],
  [
    'a count of 0 with items',
    [{ key: 'invoices', count: 0, items: documents('invoice', 3) }],
    { fakture: 3, otpremnice: 0 }
  ],
  [
    'several groups of one kind',
    [
      { key: 'invoices', count: 5, items: documents('invoice', 2) },
      { label: 'Ostalo', count: 1 }
    ],
    { fakture: 6, otpremnice: 0 }
  ]
])('%s', (_case, groups, counts) => {
  const shown = buildGroups(groups);
  expect(Object.fromEntries(shown.map(({ kind, count }) => [kind, count]))).toEqual(counts);
});
