import { saveCompanySettings, type CompanyProfile } from '#contract/company-settings.ts';
import { isEmail } from '#domain/accounts.ts';
import { invoiceCurrencies } from '#domain/currencies.ts';
import { handle } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { findCompany } from './records.ts';

handle(saveCompanySettings, ({ db, company, body: { version, ...sent } }) => {
  const profile = Object.fromEntries(
    Object.entries(sent).map(([name, text]) => [name, text.trim()])
  ) as CompanyProfile;
  if (!profile.name) refuse('COMPANY_NAME_REQUIRED', 'name');
  if (!profile.mb) refuse('REGISTRATION_NUMBER_REQUIRED', 'mb');
  if (profile.email && !isEmail(profile.email)) refuse('EMAIL_INVALID', 'email');
  if (!invoiceCurrencies.some((currency) => currency === profile.default_currency)) {
    refuse('CURRENCY_INVALID', 'default_currency');
  }
  db.updateVersion('companies', company.id, version, profile);
  return findCompany(db, company.id);
});

function refuse(code: string, field: keyof CompanyProfile): never {
  throw new Refusal(400, code, `The company's ${field} is missing or not valid`, { details: { field } });
}
