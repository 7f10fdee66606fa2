import { drivePermission, fullMask } from '#contract/drive.ts';
import { permissionKeys, type PermissionKey } from '#contract/permissions.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';

type Group = { labelKey: PlainMessageKey; keys: PermissionKey[] };

const groupOf = (key: PermissionKey) => {
  if (key.startsWith('ap-')) return 'payables';
  if (key.startsWith('asset-')) return 'assets';
  return key === 'email-access' || key === 'archive-document' ? 'documents' : 'company';
};

/** The rights in the order in which people think of them. */
export const permissionGroups: Group[] = (['company', 'documents', 'payables', 'assets'] as const).map(
  (group) => ({
    labelKey: `roles.groups.${group}`,
    keys: permissionKeys.filter((key) => groupOf(key) === group)
  })
);

export const permissionName = (key: PermissionKey) =>
  translate(key === '*' ? 'roles.everything' : `roles.permissions.${key}`);

/** One sentence for people who don't know what the role was made for. */
export function describePermissions(permissions: PermissionKey[]) {
  if (permissions.includes('*')) return translate('roles.mayEverything');
  const names = permissions.map(permissionName);
  return names.length > 0 ? names.join(', ') : translate('roles.mayBasics');
}

const { read, write } = drivePermission;

/** What a role usually may do in a drive, the least first. */
export const driveLevels = [0, read, read | write, fullMask] as const;
const levelNames = ['nothing', 'reads', 'edits', 'everything'] as const;

export function driveRights(mask: number) {
  const level = driveLevels.findLastIndex((known) => (mask & known) === known);
  return translate(`roles.drive.${levelNames[level] ?? 'nothing'}`);
}
