import Type, { type Static } from 'typebox';
import { endpoint, signedIn } from './endpoint.ts';

/** What the national company register of a country can do for us. */
export const RegistryCapability = Type.Object({
  country: Type.String(),
  identifier_type: Type.String(),
  lookup_supported: Type.Boolean(),
  provider: Type.Optional(Type.String())
});
export type RegistryCapability = Static<typeof RegistryCapability>;

export const getRegistryCapability = endpoint('GET', '/company-registry/:country/capability', {
  access: signedIn,
  answer: Type.Object({ capability: RegistryCapability })
});

/** Where the bank accounts of a country's companies can come from. */
export const BankSourceCapability = Type.Object({
  country: Type.String(),
  public_registry: Type.Object({ lookup_supported: Type.Boolean() }),
  open_banking: Type.Object({ supported: Type.Boolean() }),
  manual: Type.Object({ supported: Type.Boolean() })
});
export type BankSourceCapability = Static<typeof BankSourceCapability>;

export const getBankSourceCapability = endpoint('GET', '/bank-account-sources/:country/capability', {
  access: signedIn,
  answer: BankSourceCapability
});

const RegistryQuery = Type.Object({
  country: Type.String({ pattern: '^[A-Z]{2}$' }),
  identifier: Type.String({ minLength: 1, maxLength: 40 })
});
const Source = Type.Object({ provider: Type.String() });
const Status = Type.Enum(['found', 'not_found']);
/** Registers leave out what they don't know. */
const Fact = Type.Optional(Type.String());

export const lookUpCompany = endpoint('POST', '/company-registry/lookup', {
  access: signedIn,
  body: RegistryQuery,
  audit: false,
  answer: Type.Object({
    result: Type.Object({
      status: Status,
      company: Type.Optional(
        Type.Object({
          legal_name: Fact,
          tax_identifier: Fact,
          registration_number: Fact,
          address: Fact,
          city: Fact,
          postal_code: Fact,
          country: Fact
        })
      ),
      source: Source,
      capability: RegistryCapability
    })
  })
});

export const lookUpBankAccounts = endpoint('POST', '/bank-account-sources/public-registry/lookup', {
  access: signedIn,
  body: RegistryQuery,
  audit: false,
  answer: Type.Object({
    result: Type.Object({
      status: Status,
      accounts: Type.Array(
        Type.Object({ account_number: Fact, iban: Fact, swift: Fact, bank_name: Fact, currency: Fact })
      ),
      source: Source,
      capability: RegistryCapability
    })
  })
});
