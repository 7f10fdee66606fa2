import { expect, test } from 'vitest';
import { useVisitors } from '../account/visitors.double.ts';

const { register } = useVisitors();

test.each([
  ['a company with its facts', 'RS', '102 457 317', { status: 'found', company: { city: 'Bor' } }, 2],
  ['a company without accounts', 'RS', '101943764', { status: 'found', company: { city: 'Kuršumlija' } }, 0],
  ['a company abroad', 'SI', '64109283', { status: 'found', company: { city: 'Kranj' } }, 1],
  ['a number that nobody has', 'RS', '100872464', { status: 'not_found' }, 0]
])('the registers know %s', async (_case, country, identifier, result, accounts) => {
  const { call } = await register();
  expect(await call('POST', '/company-registry/lookup', { country, identifier })).toMatchObject({ result });
  const answer = await call('POST', '/bank-account-sources/public-registry/lookup', { country, identifier });
  expect(answer).toMatchObject({ result: { accounts: { length: accounts } } });
});

test('a register that fails or is not there says so', async () => {
  const { call } = await register();
  const lookUp = (country: string, identifier: string) =>
    call('POST', '/company-registry/lookup', { country, identifier });
  expect(await lookUp('RS', '111830274')).toMatchObject({ status: 503, code: 'REGISTER_UNAVAILABLE' });
  expect(await lookUp('DE', '123456789')).toMatchObject({ status: 422, code: 'REGISTER_NOT_SUPPORTED' });
  expect(await call('GET', '/company-registry/DE/capability')).toMatchObject({
    capability: { lookup_supported: false }
  });
});
