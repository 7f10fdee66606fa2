import { expect, test } from 'vitest';
import { listBankAccounts } from '#contract/bank-accounts.ts';
import { useService } from '../core/service.double.ts';

const { person } = useService();

test('bank accounts come with the company, the default one first', async () => {
  const { call } = await person('milica.saric', 'Sava');
  expect(await call(listBankAccounts)).toMatchObject([
    { is_default: true, currency: 'RSD' },
    { is_default: false },
    { is_default: false, currency: 'EUR' }
  ]);
});
