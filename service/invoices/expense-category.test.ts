import { expect, test } from 'vitest';
import { expenseCategoryOf } from './expense-category.ts';

test.each([
  [
    'the dearest line',
    [line('Montaža i puštanje u rad', 120), line('Hidraulična presa HP 60', 985)],
    'equipment'
  ],
  ['a service before the thing it is done to', [line('ГОДИШЊИ СЕРВИС ПРЕСЕ', 64)], 'maintenance'],
  ['a cheaper line where the dearest says nothing', [line('XR-7', 900), line('Dizel gorivo', 20)], 'fuel'],
  ['nothing', [line('XR-7', 900)], '']
])('%s decides', (_what, items, category) => {
  expect(expenseCategoryOf(items)).toBe(category);
});

function line(name: string, total: number) {
  return { name, total };
}
