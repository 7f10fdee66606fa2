import { getCompany, getCompanyData, getModules } from '#contract/company.ts';
import { listCompanyAccess } from '#contract/user.ts';
import { listCompanyAccess as findAccess } from '../core/access.ts';
import { handle } from '../core/handle.ts';
import { listIntegrations } from '../core/integrations.ts';
import './creation.ts';
import './logo.ts';
import './profile.ts';
import { modulesOf } from './modules.ts';
import { findCompany } from './records.ts';
import './tables.ts';

handle(listCompanyAccess, ({ db, caller, user, now }) => {
  const companies = findAccess(db, caller, now);
  return {
    accesses: companies.map(({ id, name, pib, type, region, permissions, families }) => ({
      company_id: id,
      company_name: name,
      company_pib: pib,
      company_type: type,
      region,
      permissions,
      families
    })),
    is_knjigovodja: companies.some((company) => company.type === 'accountant'),
    disabled: db
      .all<{ name: string }>(
        `SELECT name FROM members JOIN companies ON companies.id = company_id
         WHERE user_id = :userId AND disabled_at IS NOT NULL ORDER BY name`,
        { userId: user.id }
      )
      .map(({ name }) => name)
  };
});

handle(getCompany, ({ db, company }) => findCompany(db, company.id));
handle(getCompanyData, ({ db, company }) => findCompany(db, company.id));

handle(getModules, ({ db, company }) => ({
  region: company.region,
  modules: modulesOf(db, company.id),
  integrations: listIntegrations(db, company.id)
}));
