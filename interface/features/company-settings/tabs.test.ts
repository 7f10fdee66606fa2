import { expect, test } from 'vitest';
import type { PermissionKey } from '#contract/permissions.ts';
import { findSettings } from './tabs.ts';

test.each<[string, [tab?: string, subtab?: string], PermissionKey[], string]>([
  ['begin with the overview', [], ['*'], 'overview/'],
  ['begin with what a member may open', [], ['users-manipulation'], 'access/users'],
  ['open a sub-tab', ['access', 'audit-logs'], ['*'], 'access/audit-logs'],
  ['open the roles above the people', ['access', 'roles'], ['*'], 'access/users'],
  ['know partners as a tab', ['partners'], [], 'catalogue/partners'],
  ['know partners as a sub-tab', ['catalogue', 'partners'], [], 'catalogue/partners'],
  ['know Microsoft 365 as a tab', ['microsoft365'], ['*'], 'integrations/'],
  ['begin anew where a tab is unknown', ['lottery', 'x'], ['*'], 'overview/'],
  ['show nothing for an unknown sub-tab', ['access', 'lottery'], ['*'], 'access/'],
  ['refuse what the member may not open', ['export'], ['settings-access'], '/']
])('the settings %s', (_promise, [tab, subtab], permissions, expected) => {
  const mayDo = (key: PermissionKey) => permissions.includes('*') || permissions.includes(key);
  const found = findSettings({ tab, subtab }, mayDo);
  expect(`${found.tab?.id ?? ''}/${found.subtab?.id ?? ''}`).toBe(expected);
});
