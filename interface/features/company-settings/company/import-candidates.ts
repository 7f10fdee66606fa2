import type { BankAccount, BankAccountForm } from '#contract/bank-accounts.ts';
import type { RegistryBankAccount } from '#contract/company.ts';
import { accountKey } from '#domain/bank-accounts.ts';

export type BankImportCandidate = BankAccountForm & {
  /** The account's number, or its IBAN where it has none, however it is written. */
  key: string;
  source_account_number: string;
  selected: boolean;
  already_imported: boolean;
};

export function buildBankImportCandidates(
  registryAccounts: RegistryBankAccount[],
  existingAccounts: Pick<BankAccount, 'account_number' | 'iban'>[]
): BankImportCandidate[] {
  const known = new Set(
    existingAccounts.flatMap(({ account_number, iban }) => [accountKey(account_number), accountKey(iban)])
  );
  const candidates = new Map<string, BankImportCandidate>();
  for (const registered of registryAccounts) {
    const account = registered.account.trim();
    const iban = registered.iban.trim();
    const key = accountKey(account) || accountKey(iban);
    if (!key || candidates.has(key)) continue;
    const isKnown = known.has(key);
    candidates.set(key, {
      key,
      source_account_number: account,
      selected: !isKnown,
      already_imported: isKnown,
      name: registered.bank.trim(),
      account_number: account,
      iban,
      swift: registered.swift.trim(),
      bank_name: registered.bank.trim(),
      currency: registered.currency.trim().toUpperCase() || 'EUR',
      is_default: false
    });
  }
  return [...candidates.values()];
}
