import type { FamilyAccess, PermissionKey } from '#contract/permissions.ts';
import type { Region } from '#contract/shapes.ts';
import { holdsAny, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';

type QuickAction = {
  id: string;
  permissions?: PermissionKey[];
  /** By which support staff may do it; without one they never do. */
  family?: FamilyAccess;
  /** Not for the company's outside accountants. */
  membersOnly?: true;
  /** Everywhere, unless it names one. */
  region?: Region;
  /** Why the company can't use it now, if it can't. */
  disabledReason?: (db: Database, companyId: string) => string | null;
};
const actions: QuickAction[] = [];

/** Offers a deed of a feature on every page of the company. */
export function addQuickAction(action: QuickAction) {
  actions.push(action);
}

export function quickActionsOf(db: Database, company: CompanyAccess) {
  return actions
    .filter(
      ({ permissions = [], family, region = company.region, membersOnly }) =>
        region === company.region &&
        holdsAny(company.permissions, permissions) &&
        (!company.families || company.families.some((open) => open === family)) &&
        !(membersOnly && company.type === 'accountant_client')
    )
    .map(({ id, disabledReason }) => ({ id, disabled_reason: disabledReason?.(db, company.id) ?? null }));
}
