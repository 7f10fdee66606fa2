import {
  addPartner,
  changePartner,
  deletePartner,
  listPartners,
  searchPartners,
  type Partner
} from '#contract/partners.ts';
import { findPartnerFault, partnerRules } from '#domain/partner-check.ts';
import type { CompanyAccess } from '../core/access.ts';
import { handle, handleSlowly } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { findPartner, listPartnersOf, searchPartnersOf, storePartner } from './partners.ts';
import { searchTextOf } from './search-text.ts';
import './tables.ts';

handleSlowly(listPartners, ({ db, company }) => listPartnersOf(db, company.id));

handle(searchPartners, ({ db, company, query }) => searchPartnersOf(db, company.id, query));

handle(addPartner, ({ db, company, body }) => {
  const { company_id: _company, operation_id: _operation, ...partner } = body;
  refuseFaulty(partner, company);
  return storePartner(db, company.id, partner);
});

handle(changePartner, ({ db, company, body }) => {
  const { company_id: _company, operation_id: _operation, id, version, ...changes } = body;
  const stored = findPartner(db, company.id, id);
  // The register of a domestic company names "RS" for everybody; a buyer abroad is still one.
  const isAbroad = partnerRules(company.region, stored.country) === 'abroad';
  const country = isAbroad ? stored.country : (changes.country ?? stored.country);
  refuseFaulty({ ...stored, ...changes, country }, company);
  db.updateVersion('partners', id, version ?? stored.version, {
    ...changes,
    country,
    search_text: searchTextOf({ ...stored, ...changes })
  });
  return findPartner(db, company.id, id);
});

handle(deletePartner, ({ db, company, body }) => {
  const { id } = findPartner(db, company.id, body.partner_id);
  db.run('DELETE FROM partners WHERE id = :id', { id });
});

function refuseFaulty(partner: Partial<Partner>, { region }: CompanyAccess) {
  const fault = findPartnerFault(partner, partnerRules(region, partner.country));
  if (!fault) return;
  throw new Refusal(422, 'PARTNER_INVALID', `This partner is not complete: ${fault}`, { details: { fault } });
}
