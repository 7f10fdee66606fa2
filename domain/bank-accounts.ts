type Numbered = { account_number: string; iban: string };

/** A number by which accounts are compared: "901-12450318-62" is short for "901-0000012450318-62". */
export function accountKey(number: string) {
  const [, bank = '', account = '', check = ''] = /^(\d{3})-?(\d{1,13})-?(\d{2})$/.exec(number.trim()) ?? [];
  return bank ? bank + account.padStart(13, '0') + check : number.replace(/[\s-]/g, '').toUpperCase();
}

/** Accounts are the same by their number, however it is written, or by their IBAN. */
export const isSameAccount = (one: Numbered, other: Numbered) =>
  [accountKey(one.account_number), accountKey(one.iban)].some(
    (key) => key && [accountKey(other.account_number), accountKey(other.iban)].includes(key)
  );
