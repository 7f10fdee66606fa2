/** Banks by the first digits of their accounts. */
const banks: Record<string, { bank_name: string; swift: string }> = {
  901: { bank_name: 'Savska banka', swift: 'SAVBRSBG' },
  914: { bank_name: 'Šumadijska štedna banka', swift: 'SUMSRSBG' },
  927: { bank_name: 'Banka Tri Reke', swift: 'TRRERSBG' },
  90100: { bank_name: 'Banka Pod goro', swift: 'PODGSI2X' }
};

/** An account as its public register lists it: "901-0000012450318-62" in Serbia, the IBAN in Slovenia. */
export function describeAccount(account: string) {
  if (account.startsWith('SI')) {
    return { account_number: '', iban: account, currency: 'EUR', ...banks[account.slice(4, 9)] };
  }
  return {
    account_number: account,
    // The account carries its own check digits, so those of its IBAN are always the same.
    iban: `RS35${account.replaceAll('-', '')}`,
    currency: 'RSD',
    ...banks[account.slice(0, 3)]
  };
}
