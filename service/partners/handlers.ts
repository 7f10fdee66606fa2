import { addPartner, changePartner, deletePartner, listPartners, type Partner } from '#contract/partners.ts';
import { findPartnerFault } from '#domain/partner-check.ts';
import type { CompanyAccess } from '../core/access.ts';
import { handle } from '../core/handle.ts';
import { namedCompany } from '../core/named-company.ts';
import { Refusal } from '../core/refusal.ts';
import { findPartner, listPartnersOf, storePartner } from './partners.ts';
import './tables.ts';

handle(listPartners, ({ db, company }) => listPartnersOf(db, company.id));

handle(addPartner, (call) => {
  const { company_id: companyId, operation_id: _operation, ...partner } = call.body;
  const company = namedCompany(call, companyId);
  refuseFaulty(partner, company);
  return storePartner(call.db, company.id, partner);
});

handle(changePartner, (call) => {
  const { company_id: companyId, id, version, ...changes } = call.body;
  const company = namedCompany(call, companyId);
  const stored = findPartner(call.db, company.id, id);
  refuseFaulty({ ...stored, ...changes }, company);
  // The register of a domestic company names "RS" for everybody; a buyer abroad is still one.
  const isAbroad = company.region === 'rs' && stored.country !== '' && stored.country !== 'RS';
  const country = isAbroad ? stored.country : (changes.country ?? stored.country);
  call.db.updateVersion('partners', id, version ?? stored.version, { ...changes, country });
  return findPartner(call.db, company.id, id);
});

handle(deletePartner, (call) => {
  const { id } = findPartner(call.db, namedCompany(call, call.body.company_id).id, call.body.partner_id);
  call.db.run('DELETE FROM partners WHERE id = :id', { id });
});

function refuseFaulty(partner: Partial<Partner>, { region }: CompanyAccess) {
  const fault = findPartnerFault(partner, region);
  if (!fault) return;
  throw new Refusal(422, 'PARTNER_INVALID', `This partner is not complete: ${fault}`, { details: { fault } });
}
