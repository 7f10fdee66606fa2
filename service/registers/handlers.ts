import { setTimeout as wait } from 'node:timers/promises';
import {
  openRegisteredCompany,
  searchCompanyRegister,
  searchPublicFunds
} from '#contract/public-registers.ts';
import {
  getBankSourceCapability,
  getRegistryCapability,
  lookUpBankAccounts,
  lookUpCompany
} from '#contract/registers.ts';
import { normalizeTaxIdentifier } from '#domain/company-identifiers.ts';
import { FileAnswer, handle, handleSlowly } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { describeAccount } from './banks.ts';
import { findEntry, searchEntries } from './entries.ts';
import { companyPage, resultPage } from './pages.ts';
import { publicFundsUsers } from './public-funds.ts';

/** The countries whose company register can be asked. */
const companyRegisters = new Map([
  ['RS', 'Registar privrednih subjekata'],
  ['SI', 'Poslovni register Slovenije']
]);
const accountRegisters = new Map([
  ['RS', 'Jedinstveni registar računa'],
  ['SI', 'Register transakcijskih računov']
]);

const slowAnswer = 3000;

const capabilityOf = (registers: Map<string, string>, country: string) => ({
  country,
  identifier_type: 'tax_id',
  lookup_supported: registers.has(country),
  provider: registers.get(country)
});

handle(getRegistryCapability, ({ params }) => ({
  capability: capabilityOf(companyRegisters, params.country)
}));

handle(getBankSourceCapability, ({ params }) => ({
  country: params.country,
  public_registry: { lookup_supported: accountRegisters.has(params.country) },
  open_banking: { supported: false },
  manual: { supported: true }
}));

handleSlowly(lookUpCompany, async ({ body: { country, identifier } }) => {
  const provider = providerOf(companyRegisters, country);
  const entry = findEntry(country, normalizeTaxIdentifier(identifier, country));
  if (entry?.behaviour === 'slow') await wait(slowAnswer);
  if (entry?.behaviour === 'unavailable') throw unavailable(provider);
  const answer = { source: { provider }, capability: capabilityOf(companyRegisters, country) };
  if (!entry) return { result: { status: 'not_found' as const, ...answer } };
  const { accounts: _accounts, behaviour: _behaviour, isOutsideExchange: _outside, ...company } = entry;
  return { result: { status: 'found' as const, company, ...answer } };
});

handleSlowly(lookUpBankAccounts, async ({ body: { country, identifier } }) => {
  const provider = providerOf(accountRegisters, country);
  const entry = findEntry(country, normalizeTaxIdentifier(identifier, country));
  if (entry?.behaviour === 'slow') await wait(slowAnswer);
  if (entry?.behaviour?.endsWith('unavailable')) throw unavailable(provider);
  const accounts = entry?.accounts.map(describeAccount) ?? [];
  const status = accounts.length > 0 ? ('found' as const) : ('not_found' as const);
  const capability = capabilityOf(accountRegisters, country);
  return { result: { status, accounts, source: { provider }, capability } };
});

handleSlowly(searchCompanyRegister, async ({ query }) => {
  const found = searchEntries({
    pib: query.CompanyTaxCode,
    mb: query.CompanyNationalCode,
    name: query.CompanyName,
    city: query.City
  });
  if (found.some(({ behaviour }) => behaviour === 'slow')) await wait(slowAnswer);
  if (found.some(({ behaviour }) => behaviour === 'unavailable'))
    throw unavailable(companyRegisters.get('RS')!);
  const size = query['Pagging.PageSize'] ?? 10;
  const start = ((query['Pagging.CurrentPage'] ?? 1) - 1) * size;
  return htmlAnswer(resultPage(found.slice(start, start + size), found.length));
});

handle(openRegisteredCompany, ({ params }) => {
  const [entry] = params.mb ? searchEntries({ mb: params.mb }) : [];
  if (!entry) throw notFound('This company');
  return htmlAnswer(companyPage(entry));
});

handle(searchPublicFunds, ({ query }) => {
  const rows = publicFundsUsers.filter(({ pib }) => pib === query.pib);
  return { rows, total: rows.length };
});

const htmlAnswer = (page: string) =>
  new FileAnswer('registar.html', 'text/html; charset=utf-8', Buffer.from(page));

function providerOf(registers: Map<string, string>, country: string) {
  const provider = registers.get(country);
  if (!provider) throw new Refusal(422, 'REGISTER_NOT_SUPPORTED', `No register of ${country} can be asked`);
  return provider;
}

const unavailable = (provider: string) =>
  new Refusal(503, 'REGISTER_UNAVAILABLE', `${provider} does not answer`);
