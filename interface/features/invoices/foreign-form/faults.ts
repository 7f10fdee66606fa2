import type { BankAccount } from '#contract/bank-accounts.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { readTypedNumber } from '#core/typed-number.ts';
import { isForeignAccount, isForeignCountry, isForeignCurrency } from './abroad.ts';
import type { ForeignForm } from './form-record.ts';

type Field = keyof ForeignForm | 'average_discount' | 'items';
export type ForeignFault = {
  field: Field;
  /** Tells the user what stopped him. */
  text: PlainMessageKey;
  /** Stands below the field; the same words where there are no shorter ones. */
  beside: PlainMessageKey;
};
type Others = {
  accounts: readonly BankAccount[];
  averageDiscount: string | number;
  lineCount: number;
  region: 'rs' | 'eu';
};

/** What keeps the form from becoming an invoice, in the order in which the user is told. */
export function findForeignFaults(form: ForeignForm, others: Others): ForeignFault[] {
  const { accounts, averageDiscount, lineCount, region } = others;
  const usable = accounts.filter(isForeignAccount);
  const isAccountUsable = usable.some(({ id }) => id === form.bank_account_id);
  const isEmpty = (field: keyof ForeignForm) => !String(form[field]).trim();
  const missing = 'invoices.fieldRequired';

  const checks: [isFault: boolean, field: Field, text: PlainMessageKey, beside?: PlainMessageKey][] = [
    [isEmpty('client_firm_name'), 'client_firm_name', 'invoices.mustEnterClientName', missing],
    [isEmpty('client_address'), 'client_address', 'invoices.mustEnterClientAddress', missing],
    [isEmpty('client_city'), 'client_city', 'invoices.mustEnterClientCity', missing],
    [isEmpty('client_zip'), 'client_zip', 'invoices.mustEnterClientZip', missing],
    [
      form.client_type !== 'individual' && isEmpty('client_pib'),
      'client_pib',
      'invoices.mustEnterClientPib',
      missing
    ],
    [isEmpty('client_country'), 'client_country', 'invoices.mustEnterClientCountry', missing],
    [
      !isForeignCountry(form.client_country, region),
      'client_country',
      'invoices.foreignSerbianBuyerError',
      'invoices.foreignSerbianBuyerFieldError'
    ],
    [isEmpty('invoice_date'), 'invoice_date', 'invoices.mustEnterIssueDate'],
    [isEmpty('promet_date'), 'promet_date', 'invoices.mustEnterTradeDate'],
    [usable.length === 0, 'bank_account_id', 'invoices.foreignNoBankAccount'],
    [!isAccountUsable, 'bank_account_id', 'invoices.foreignBankAccountRequired'],
    [isEmpty('currency'), 'currency', 'invoices.mustSelectCurrency'],
    [!isForeignCurrency(form.currency), 'currency', 'invoices.foreignCurrencyRequired'],
    [lineCount === 0, 'items', 'invoices.mustAddAtLeastOneItem', 'invoices.addAtLeastOneItem'],
    [!isPercentage(averageDiscount), 'average_discount', 'invoices.mustEnterValidDiscount']
  ];
  return checks
    .filter(([isFault]) => isFault)
    .map(([, field, text, beside = text]) => ({ field, text, beside }));
}

function isPercentage(typed: string | number) {
  const percent = typeof typed === 'number' ? typed : typed.trim() === '' ? 0 : readTypedNumber(typed);
  return percent !== undefined && percent >= 0 && percent <= 100;
}
