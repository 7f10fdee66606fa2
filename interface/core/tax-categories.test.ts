import { expect, test } from 'vitest';
import { resolveInvoiceCurrency } from './currencies.ts';
import { applyExemptionReasons } from './tax-categories.ts';

test('offers the exemption reasons that hold today, in either spelling', () => {
  const categories = [{ value: 'Z', osnove: { '': 'Izaberite osnov' } }];
  const reasons = [
    { Key: '24-1-2', Category: 'z', Text: 'Izvoz', ActiveFrom: '2025-05-28T00:00:00', ActiveTo: null },
    { key: '24-1-3', category: 'Z', description: 'Izvoz kupca', activeTo: '2025-05-28T00:00:00' },
    { Key: 'tomorrow', Category: 'Z', Text: '', ActiveFrom: '2025-05-29' },
    { Key: 'yesterday', Category: 'Z', Text: '', ActiveTo: '2025-05-27' },
    { Key: 'unknown', Category: 'X', Text: '' }
  ];
  expect(applyExemptionReasons(categories, reasons, '2025-05-28')).toEqual([
    { value: 'Z', osnove: { '24-1-2': 'Izvoz', '24-1-3': 'Izvoz kupca' } }
  ]);
  expect(categories[0]?.osnove).toEqual({ '': 'Izaberite osnov' });
});

test.each([
  ['usd ', {}, 'USD'],
  ['RSD', { allowRsd: false }, 'EUR'],
  ['XYZ', { region: 'eu' }, 'EUR'],
  ['XYZ', {}, 'RSD'],
  [undefined, { allowRsd: false }, 'EUR']
] as const)('an invoice in %j with %j is in %s', (code, rules, currency) => {
  expect(resolveInvoiceCurrency(code, rules)).toBe(currency);
});
