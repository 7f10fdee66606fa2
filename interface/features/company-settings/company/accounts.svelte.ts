import {
  addBankAccount,
  changeBankAccount,
  deleteBankAccount,
  listBankAccounts,
  type BankAccount,
  type BankAccountForm
} from '#contract/bank-accounts.ts';
import { Action } from '#core/action.svelte.ts';
import { notifySettingsChanged } from '#core/app-events.svelte.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import type { FailureTexts } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { createRequestScope } from '#core/request-scope.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';

export const accountFailures = {
  ACCOUNT_NUMBER_REQUIRED: 'company.accountErrors.numberRequired',
  IBAN_INVALID: 'createCompany.errors.iban',
  CURRENCY_INVALID: 'company.accountErrors.currency',
  ACCOUNT_EXISTS: 'company.accountErrors.exists'
} satisfies FailureTexts;

/** The accounts into which the company's customers pay. */
export class BankAccounts {
  /** Missing until the first answer. */
  items = $state.raw<BankAccount[]>();
  readonly #requests = createRequestScope();

  load = async (signal?: AbortSignal) => {
    const { isCurrent } = this.#requests.begin();
    const items = await apiClient.call(listBankAccounts, { signal });
    if (isCurrent()) this.items = items;
  };

  readonly remove = new Action<BankAccount>({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    question: (account) => ({
      title: translate('company.deleteAccount', { values: { name: account.name || account.bank_name } }),
      message: `${account.account_number || account.iban}. ${translate('company.deleteAccountNote')}`,
      danger: true
    }),
    success: 'company.accountDeleted',
    run: ({ id: accountId }) => apiClient.call(deleteBankAccount, { params: { accountId } }),
    refreshes: () => this.changed()
  });

  changed = async () => {
    notifySettingsChanged('bank-accounts');
    await this.load();
  };
}

export const newAccount = (currency: string) => ({
  id: '',
  name: '',
  account_number: '',
  iban: '',
  swift: '',
  bank_name: '',
  currency,
  is_default: false
});

/** An account in its form; one that is new has no id yet. */
type AccountForm = BankAccountForm & { id: string; version?: number };

export const accountForm = (accounts: BankAccounts) =>
  new DialogForm<AccountForm>(newAccount(''), {
    send: ({ id: accountId, version, ...account }, operation_id) => {
      const body = { ...account, operation_id };
      return accountId
        ? apiClient.call(changeBankAccount, { params: { accountId }, body: { ...body, version } })
        : apiClient.call(addBankAccount, { body });
    },
    failures: accountFailures,
    done: () => {
      reportSuccess('company.accountSaved');
      return accounts.changed();
    },
    record: {
      read: async ({ id }) => (await apiClient.call(listBankAccounts)).find((account) => account.id === id),
      labels: {
        name: 'company.accountName',
        account_number: 'company.accountNumber',
        iban: { text: 'IBAN' },
        swift: { text: 'SWIFT' },
        bank_name: 'company.bank',
        currency: 'sellables.currency',
        is_default: 'company.defaultAccount'
      }
    }
  });
