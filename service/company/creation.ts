import { v7 as newId } from 'uuid';
import { createCompany, type Modules, type NewCompany, type RegistryBankAccount } from '#contract/company.ts';
import type { Language, Region } from '#contract/shapes.ts';
import { isValidTaxIdentifier, normalizeTaxIdentifier } from '#domain/company-identifiers.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { languageOf } from '../core/language.ts';
import { Refusal } from '../core/refusal.ts';
import { findCompany } from './records.ts';
import { addMemberWith, addSystemRoles } from './system-roles.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** Every feature makes here what its pages expect of a new company. */
    'company.created': {
      company_id: string;
      region: Region;
      language: Language;
      country: string;
      /** Null for a company that came with the sample data. */
      user_id: string | null;
      during_first_steps: boolean;
      bank_accounts: RegistryBankAccount[];
    };
  }
}

type Facts = Pick<NewCompany, 'name' | 'pib' | 'mb' | 'address' | 'city' | 'zip' | 'country'> & {
  phone?: string;
  type?: 'company' | 'accountant';
};
type Creator = { userId?: string; duringFirstSteps?: boolean; bankAccounts?: RegistryBankAccount[] };

const modules: Modules = { invoicing: true, despatch: true, inventory: true, asset_assurance: false };

/** Makes a company with all that its pages expect, whoever asks for it. Answers its id. */
export function addCompany(db: Database, facts: Facts, now: string, creator: Creator = {}) {
  const { userId, duringFirstSteps = false, bankAccounts = [] } = creator;
  const id = newId();
  const region = facts.country === 'RS' ? 'rs' : 'eu';
  const language = userId ? languageOf(db, userId) : region === 'rs' ? 'sr' : 'en';
  db.insert('companies', {
    id,
    ...facts,
    region,
    language,
    default_currency: region === 'rs' ? 'RSD' : 'EUR',
    modules: JSON.stringify(modules),
    created_at: now
  });
  addSystemRoles(db, id, language);
  if (userId) addMemberWith(db, id, userId, ['*'], now);
  emit(db, 'company.created', {
    company_id: id,
    region,
    language,
    country: facts.country,
    user_id: userId ?? null,
    during_first_steps: duringFirstSteps,
    bank_accounts: bankAccounts
  });
  return id;
}

handle(createCompany, ({ db, user, body, now, actedFor }) => {
  const facts = readNewCompany(db, body);
  const id = addCompany(db, facts, now, {
    userId: user.id,
    duringFirstSteps: body.initial_onboarding,
    bankAccounts: body.bank_accounts
  });
  actedFor(user.id, id);
  return { company: findCompany(db, id) };
});

type Given = Pick<NewCompany, 'name' | 'pib' | 'mb' | 'phone' | 'address' | 'city' | 'zip' | 'country'>;

/** The facts of a company that isn't here yet. Only its own people must know them all. */
export function readNewCompany(db: Database, given: Given, { isComplete = true } = {}) {
  const facts = readFacts(given, isComplete);
  const isKnown = db.one('SELECT 1 FROM companies WHERE pib = :pib AND country = :country', {
    pib: facts.pib,
    country: facts.country
  });
  if (isKnown) {
    throw new Refusal(409, 'COMPANY_IDENTIFIER_CONFLICT', 'A company with this tax number is already here');
  }
  return facts;
}

function readFacts(body: Given, isComplete: boolean) {
  const country = body.country.trim().toUpperCase();
  const facts = {
    country,
    name: body.name.trim(),
    pib: normalizeTaxIdentifier(body.pib, country),
    mb: body.mb.trim(),
    phone: body.phone.trim(),
    address: body.address.trim(),
    city: body.city.trim(),
    zip: body.zip.trim()
  };
  if (!isCountry(country)) refuse('INVALID_COMPANY_COUNTRY', 'country');
  if (!facts.name) refuse('COMPANY_NAME_REQUIRED', 'name');
  if (!isValidTaxIdentifier(facts.pib, country)) refuse('INVALID_TAX_IDENTIFIER', 'pib');
  if (isComplete && !facts.mb) refuse('REGISTRATION_NUMBER_REQUIRED', 'mb');
  if (isComplete && !facts.phone) refuse('PHONE_REQUIRED', 'phone');
  return facts;
}

const countries = new Intl.DisplayNames('en', { type: 'region', fallback: 'none' });
const isCountry = (code: string) => /^[A-Z]{2}$/.test(code) && countries.of(code) !== undefined;

function refuse(code: string, field: string): never {
  throw new Refusal(400, code, `The company's ${field} is missing or not valid`, { details: { field } });
}
