/** Banks by the first three digits of their accounts. */
const banks: Record<string, { bank_name: string; swift: string }> = {
  901: { bank_name: 'Savska banka', swift: 'SAVBRSBG' },
  914: { bank_name: 'Šumadijska štedna banka', swift: 'SUMSRSBG' },
  927: { bank_name: 'Banka Tri Reke', swift: 'TRRERSBG' }
};

/** A Serbian account as the public register lists it: "901-0000012450318-62". */
export function describeAccount(account: string) {
  return {
    account_number: account,
    // The account carries its own check digits, so those of its IBAN are always the same.
    iban: `RS35${account.replaceAll('-', '')}`,
    currency: 'RSD',
    ...banks[account.slice(0, 3)]
  };
}
