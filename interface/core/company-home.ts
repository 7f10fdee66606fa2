import type { Modules } from '#contract/company.ts';
import type { WorkspaceMode } from './workspace-mode.svelte.ts';

type ModulesSnapshot = { _companyId?: string | number; modules?: Modules };

/** Whether a company opens on the asset-assurance workspace. */
export function isAssetAssuranceHome(
  companyId: string | number | undefined,
  snapshot: ModulesSnapshot | null | undefined,
  companyType: string | undefined
) {
  return (
    Boolean(companyId) &&
    // While the company changes, the snapshot is still the previous one's and says nothing about this one.
    String(snapshot?._companyId) === String(companyId) &&
    snapshot?.modules?.asset_assurance === true &&
    companyType !== 'accountant_client'
  );
}

/** The page on which a company opens, without its region. */
export function companyHomeRoute(
  companyId: string | number,
  snapshot: ModulesSnapshot | null | undefined,
  companyType: string | undefined,
  section: WorkspaceMode
) {
  if (isAssetAssuranceHome(companyId, snapshot, companyType)) return '/company/asset-assurance';
  return section === 'documents' ? '/company/drive' : `/company/${companyId}`;
}
