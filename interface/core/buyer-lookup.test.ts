import { expect, test, vi } from 'vitest';

const call = vi.hoisted(() => vi.fn<() => Promise<unknown>>());
vi.mock('./http.ts', () => ({ apiClient: { call } }));

import { isOnSef, mergeBuyerLookup } from './buyer-lookup.ts';

const buyer = { client_firm_name: 'Škola', client_mb: '', client_jbkjs: '1', posalji_na_crf: true };
const found = {
  found: true,
  lookup_failed: false,
  error: null,
  name: 'Osnovna škola',
  mb: '06228178',
  jbkjs: '02417',
  crf_eligible: true
};

test.each([
  [
    'fills what is empty',
    buyer,
    found,
    { client_firm_name: 'Škola', client_mb: '06228178', client_jbkjs: '02417' }
  ],
  ['an ordinary company needs no register', buyer, { ...found, jbkjs: '' }, { posalji_na_crf: false }],
  ['an unknown buyer has no number', buyer, { ...found, found: false }, { client_jbkjs: '', client_mb: '' }],
  ['a failed look-up changes nothing', buyer, { ...found, lookup_failed: true }, buyer],
  ['a person has no number', { ...buyer, client_type: 'individual' }, null, { posalji_na_crf: false }]
])('%s', (_case, record, lookup, expected) => {
  expect(mergeBuyerLookup(record, lookup)).toMatchObject(expected);
});

test('asks the exchange only for what can be a tax number, and never fails', async () => {
  expect(await isOnSef('')).toMatchObject({ lookup_failed: true, error: 'errors.enterPib' });
  expect(await isOnSef('1234567890')).toMatchObject({ lookup_failed: true, error: 'errors.pibLength' });
  expect(call).not.toHaveBeenCalled();

  vi.spyOn(console, 'error').mockReturnValueOnce();
  call.mockRejectedValueOnce(new Error('no connection'));
  expect(await isOnSef('104510933')).toMatchObject({ lookup_failed: true, error: 'errors.sefCheck' });
});
