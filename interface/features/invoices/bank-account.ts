import type { BankAccount } from '#contract/bank-accounts.ts';

/** An account as forms offer it: "Glavni račun - 160-418273-55 ★", "Devizni - DE89… (EUR)". */
export function accountLabel({ name, account_number: number, iban, currency, is_default }: BankAccount) {
  const written = number || iban;
  const ofCurrency = currency && currency !== 'RSD' ? ` (${currency})` : '';
  return `${name ? `${name} - ${written}` : written}${ofCurrency}${is_default ? ' ★' : ''}`;
}
