import type { DriveWorkspace } from '#contract/drive.ts';
import type { ReceivedSharesSummary } from '#contract/share-received.ts';
import { translate } from '#core/language.svelte.ts';

/** Who has sent documents, the last one by name. */
export function receivedSharesRailText({ companies, company_count, new_count }: ReceivedSharesSummary) {
  const company = companies[0]?.name;
  if (!company) return '';
  const remaining = Math.max(0, (company_count || companies.length) - 1);
  const values = { company, remaining };
  if (new_count > 0) {
    return remaining > 0
      ? translate('drive.receivedShares.homeFromCompanyMore', { values })
      : translate('drive.receivedShares.homeFromCompany', { values: { company } });
  }
  return remaining > 0
    ? translate('drive.receivedShares.railRecentMany', { values })
    : translate('drive.receivedShares.railRecentSingle', { values: { company } });
}

/** What there is to say about a drive besides its name. */
export function driveRemark({ is_system, provider, sync_status }: DriveWorkspace) {
  if (sync_status === 'error') return translate('drive.syncFailed');
  if (sync_status === 'syncing') return translate('drive.syncing');
  if (provider === 'google_drive') return translate('drive.googleDrive');
  return is_system ? translate('drive.systemDrive') : '';
}
