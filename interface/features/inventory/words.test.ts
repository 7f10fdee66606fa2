import { AxiosError, AxiosHeaders, type AxiosResponse } from 'axios';
import { expect, test } from 'vitest';
import { findAdjustmentFault, stockChange } from './forms.ts';
import { stockFailure } from './words.ts';

test.each([
  [{ direction: 'out', quantity: '5', note: 'Kvar' }, undefined, -5],
  [{ direction: 'in', quantity: '2,5', note: 'Popis' }, undefined, 2.5],
  [{ direction: 'in', quantity: '0', note: 'Popis' }, 'quantity', 0],
  [{ direction: 'in', quantity: '-3', note: 'Popis' }, 'quantity', -3],
  [{ direction: 'out', quantity: '5', note: ' ' }, 'note', -5]
] as const)('an adjustment %j has fault %s and changes the stock by %s', (form, field, delta) => {
  expect(findAdjustmentFault(form)?.field).toBe(field);
  expect(stockChange(form)).toBe(delta);
});

test('each article that is short is named', () => {
  const config = { headers: new AxiosHeaders() };
  const data = {
    code: 'STOCK_SHORT',
    items: [
      { name: 'Ležaj', sku: 'L1', available: 2, unit: 'KGM' },
      { name: '', sku: 'L2', available: 0, unit: 'KGM' }
    ]
  };
  const response = { status: 409, data, config } as AxiosResponse;
  expect(stockFailure(new AxiosError('', undefined, config, {}, response)).split('; ')).toHaveLength(2);
});
