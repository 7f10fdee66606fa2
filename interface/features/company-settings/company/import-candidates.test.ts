import { expect, test } from 'vitest';
import { buildBankImportCandidates } from './import-candidates.ts';

const registered = (account: string, iban = '') => ({
  account,
  iban,
  swift: '',
  bank: ' Savska banka ',
  currency: 'rsd',
  source_provider: 'nbs'
});

test('each account of the register is offered once, and ticked unless the company has it', () => {
  const found = buildBankImportCandidates(
    [
      registered('901-0000012450318-62'),
      registered('901-12450318-62'),
      registered(' 914-3302718-07 '),
      registered('', 'DE89 3704 0044 0532 0130 00'),
      registered('')
    ],
    [{ account_number: '914-0000003302718-07', iban: '' }]
  );
  expect(found.map(({ account_number, iban, selected }) => [account_number || iban, selected])).toEqual([
    ['901-0000012450318-62', true],
    ['914-3302718-07', false],
    ['DE89 3704 0044 0532 0130 00', true]
  ]);
  expect(found[0]).toMatchObject({ name: 'Savska banka', currency: 'RSD' });
});
