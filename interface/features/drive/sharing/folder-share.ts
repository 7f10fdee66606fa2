import { withdrawFolderShare, type FolderShare } from '#contract/share-folders.ts';
import { drivePermission } from '#contract/drive.ts';
import { Action } from '#core/action.svelte.ts';
import type { FailureTexts } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { getIntlLocale, translate } from '#core/language.svelte.ts';
import { driveFailures } from '../store/failures.ts';

const { read, write, delete: remove } = drivePermission;

/** What another company may do in a shared folder. */
export const shareRights = [
  { mask: read, key: 'canRead' },
  { mask: read | write, key: 'canWrite' },
  { mask: read | write | remove, key: 'canDelete' }
] as const;

export function rightsLabel(mask: number) {
  const known = shareRights.findLast((right) => (mask & right.mask) === right.mask) ?? shareRights[0];
  return translate(`drive.folderSharing.${known.key}`);
}

/** The rights that can be chosen, and the present ones where these can't be given any more. */
export function rightsOptions({ allow_mask, allowed_masks }: FolderShare) {
  const masks = allowed_masks.includes(allow_mask) ? allowed_masks : [allow_mask, ...allowed_masks];
  return masks.map((mask) => ({
    value: String(mask),
    label: rightsLabel(mask),
    disabled: !allowed_masks.includes(mask)
  }));
}

/** All by which people look for a share. */
export const folderShareSearchText = (share: FolderShare) =>
  [
    share.source_name,
    share.source_company.name,
    share.recipient.name,
    share.recipient.email,
    share.target_company.name,
    share.shared_by.name,
    share.shared_by.email
  ]
    .filter(Boolean)
    .join(' ')
    .toLocaleLowerCase(getIntlLocale());

export const sharingFailures = {
  ...driveFailures,
  ALREADY_MOUNTED: 'drive.folderSharing.alreadyPlaced',
  ALREADY_SHARED: 'drive.folderSharing.alreadyShared',
  MORE_THAN_HELD: 'drive.folderSharing.moreThanHeld',
  RECIPIENT_UNKNOWN: 'drive.folderSharing.recipientUnknown',
  RULE_CONDITION_REQUIRED: 'drive.receivedShares.ruleConditionRequired',
  SHARE_WITHDRAWN: 'drive.receivedShares.withdrawn',
  WRONG_COMPANY: 'drive.folderSharing.wrongCompany'
} satisfies FailureTexts;

/** The other company loses the folder from its drive, so nobody does that by a slip of the hand. */
export const withdrawal = (refreshes: () => unknown) =>
  new Action<FolderShare>({
    label: 'drive.folderSharing.withdraw',
    icon: 'lucide:folder-x',
    question: ({ source_name: name, target_company }) => ({
      title: translate('drive.folderSharing.withdrawQuestion'),
      message: translate('drive.folderSharing.withdrawText', {
        values: { name, company: target_company.name }
      }),
      tone: 'danger'
    }),
    success: 'drive.folderSharing.withdrawn',
    failed: 'drive.folderSharing.notWithdrawn',
    failures: sharingFailures,
    refreshes,
    run: ({ share_id }) => apiClient.call(withdrawFolderShare, { params: { folderShareId: share_id } })
  });
