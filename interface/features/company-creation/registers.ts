import type { RegistryBankAccount } from '#contract/company.ts';
import {
  getBankSourceCapability,
  getRegistryCapability,
  lookUpBankAccounts,
  lookUpCompany,
  type BankSourceCapability,
  type RegistryCapability
} from '#contract/registers.ts';
import { normalizeTaxIdentifier } from '#domain/company-identifiers.ts';
import { apiClient } from '#core/http.ts';

/** A company as the register of its country knows it. */
export type RegistryCompanyFacts = {
  firm_name: string;
  pib: string;
  mb: string;
  address: string;
  city: string;
  zip: string;
  source_provider: string;
};

const capabilityTimeLimit = 15_000;
const lookupTimeLimit = 25_000;

/** Asks for each country once while the page lives; a failure is forgotten, so that the next use asks anew. */
function rememberByCountry<Capability>(
  byDefault: (country: string) => Capability,
  fetch: (country: string) => Promise<Capability>
) {
  const known = new Map<string, Promise<Capability>>();
  return (code: string): Promise<Capability> => {
    const country = code.trim().toUpperCase();
    if (!/^[A-Z]{2}$/.test(country)) return Promise.resolve(byDefault(country));
    const remembered = known.get(country);
    if (remembered) return remembered;
    const request = fetch(country);
    known.set(country, request);
    request.catch(() => known.get(country) === request && known.delete(country));
    return request;
  };
}

const unknownRegistry = (country: string): RegistryCapability => ({
  country,
  identifier_type: 'tax_id',
  lookup_supported: false
});
const unknownBankSource = (country: string): BankSourceCapability => ({
  country,
  public_registry: { lookup_supported: false },
  open_banking: { supported: false },
  manual: { supported: true }
});

export const fetchRegistryCapability = rememberByCountry(unknownRegistry, async (country) => {
  const options = { params: { country }, timeout: capabilityTimeLimit };
  const { capability } = await apiClient.call(getRegistryCapability, options);
  return capability ?? unknownRegistry(country);
});

export const fetchBankSourceCapability = rememberByCountry(unknownBankSource, async (country) => {
  const options = { params: { country }, timeout: capabilityTimeLimit };
  return { ...unknownBankSource(country), ...(await apiClient.call(getBankSourceCapability, options)) };
});

/** Answers nothing where the register doesn't know the number. */
export async function lookupCompanyInRegistry(
  country: string,
  identifier: string
): Promise<RegistryCompanyFacts | null> {
  const searched = normalizeTaxIdentifier(identifier, country);
  const { result } = await apiClient.call(lookUpCompany, {
    body: { country, identifier: searched },
    timeout: lookupTimeLimit
  });
  const company = result?.company;
  if (result?.status !== 'found' || !company) return null;
  return {
    firm_name: company.legal_name ?? '',
    pib: company.tax_identifier || searched,
    mb: company.registration_number ?? '',
    address: company.address ?? '',
    city: company.city ?? '',
    zip: company.postal_code ?? '',
    source_provider: result.source?.provider || result.capability?.provider || ''
  };
}

export async function lookupBankAccountsInRegistry(
  country: string,
  identifier: string
): Promise<RegistryBankAccount[]> {
  const { result } = await apiClient.call(lookUpBankAccounts, {
    body: { country, identifier: normalizeTaxIdentifier(identifier, country) },
    timeout: lookupTimeLimit
  });
  if (result?.status !== 'found') return [];
  return result.accounts.map((account) => ({
    account: account.account_number ?? '',
    iban: account.iban ?? '',
    swift: account.swift ?? '',
    bank: account.bank_name ?? '',
    currency: account.currency || (country === 'RS' ? 'RSD' : 'EUR'),
    source_provider: result.source?.provider || result.capability?.provider || ''
  }));
}
