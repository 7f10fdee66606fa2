import { expect, test } from 'vitest';
import { checkBuyer, getExchangeLists } from '#contract/reference.ts';
import { useService } from '../core/service.double.ts';

const { person } = useService();

test.each([
  ['a company that works here too', '100948572', '', { found: true, name: 'Vršac Metal d.o.o.', jbkjs: '' }],
  ['a public body', '108302674', '', { found: true, jbkjs: '10935', crf_eligible: true }],
  ['one of two offices of a town', '102188565', '70214', { found: true, jbkjs: '70214' }],
  ['a company that nobody here knows', '100000024', '', { found: true, name: '' }],
  ['one that the register has outside the exchange', '101943764', '', { found: false }],
  ['a person', '0101990710024', '', { found: false, lookup_failed: false, jbkjs: '' }],
  ['no tax number', '12345', '', { code: 'INVALID_REQUEST', field: 'pib' }]
])('looks up %s', async (_case, pib, jbkjs, expected) => {
  const { call, companyId: company_id } = await person('nikola.djukic', 'Sava');
  expect(await call(checkBuyer, { body: { company_id, pib, jbkjs } })).toMatchObject(expected);
});

test('gives the lists of the exchange', async () => {
  const { call } = await person('nikola.djukic', 'Sava');
  const lists = await call(getExchangeLists);
  expect(lists.unit_measures).toContainEqual(expect.objectContaining({ Code: 'H87', NameSrbLtn: 'komad' }));
  expect(lists.exemption_reasons).toContainEqual(expect.objectContaining({ Category: 'Z' }));
});
