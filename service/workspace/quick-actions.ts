import type { ModuleName } from '#contract/company.ts';
import type { FamilyAccess, PermissionKey } from '#contract/permissions.ts';
import type { Region } from '#contract/shapes.ts';
import { holdsAny, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { modulesOf } from '../company/modules.ts';

type QuickAction = {
  id: string;
  permissions?: PermissionKey[];
  /** By which support staff may do it; without one they never do. */
  family?: FamilyAccess;
  /** Not for the company's outside accountants. */
  membersOnly?: true;
  /** Everywhere, unless it names one. */
  region?: Region;
  /** Without it nobody does this there. */
  module?: ModuleName;
  /** Why the company can't use it now, if it can't. */
  disabledReason?: (db: Database, companyId: string) => string | null;
};
const actions: QuickAction[] = [];

/** Offers a deed of a feature on every page of the company. */
export function addQuickAction(action: QuickAction) {
  actions.push(action);
}

export function quickActionsOf(db: Database, company: CompanyAccess) {
  const modules = modulesOf(db, company.id);
  return actions
    .filter(
      ({ permissions = [], family, region = company.region, module, membersOnly }) =>
        region === company.region &&
        (!module || modules[module] === true) &&
        holdsAny(company.permissions, permissions) &&
        (!company.families || company.families.some((open) => open === family)) &&
        !(membersOnly && company.type === 'accountant_client')
    )
    .map(({ id, disabledReason }) => ({ id, disabled_reason: disabledReason?.(db, company.id) ?? null }));
}
