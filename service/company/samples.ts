import type { PermissionKey } from '#contract/permissions.ts';
import type { Database } from '../core/database.ts';
import { describeAccount } from '../registers/banks.ts';
import {
  sampleAccountant,
  sampleClients,
  sampleForeigner,
  type RegisterEntry
} from '../registers/entries.ts';
import { addCompany } from './creation.ts';

/** For payments from abroad to the first company. */
const foreignCurrencyAccount = {
  account: '',
  iban: 'RS35901001245031862912',
  swift: 'SAVBRSBG',
  bank: 'Savska banka, devizni',
  currency: 'EUR',
  source_provider: ''
};

/** Companies that trade with each other, an accountant firm that serves them all, and one company abroad. */
export function addSampleCompanies(db: Database, now: string) {
  const add = (entry: RegisterEntry, type: 'company' | 'accountant' = 'company') =>
    addCompany(db, { ...factsOf(entry), type }, now, {
      bankAccounts: accountsOf(entry)
    });

  const [sava = '', vrsac = '', ...others] = sampleClients.map((entry) => add(entry));
  const bilans = add(sampleAccountant, 'accountant');
  const triglav = add(sampleForeigner);
  for (const client of [sava, vrsac, ...others]) {
    db.insert('accountant_clients', {
      accountant_id: bilans,
      client_id: client,
      permissions: JSON.stringify(['archive-document', 'ap-cases-read'] satisfies PermissionKey[]),
      since: now
    });
  }
  return { sava, vrsac, bilans, triglav };
}

function accountsOf(entry: RegisterEntry) {
  const registered = entry.accounts.map(toBankAccount);
  return entry === sampleClients[0] ? [...registered, foreignCurrencyAccount] : registered;
}

const factsOf = (entry: RegisterEntry) => ({
  name: entry.legal_name,
  pib: entry.tax_identifier,
  mb: entry.registration_number ?? '',
  address: entry.address ?? '',
  city: entry.city ?? '',
  zip: entry.postal_code ?? '',
  country: entry.country
});

function toBankAccount(number: string) {
  const { account_number: account, bank_name: bank = '', swift = '', ...rest } = describeAccount(number);
  return { account, bank, swift, ...rest, source_provider: '' };
}
