/** What a member of a company may do. "*" stands for everything. */
export const permissionKeys = [
  '*',
  'settings-access',
  'users-manipulation',
  'integrations-manage',
  'email-access',
  'archive-document',
  'ap-cases-read',
  'ap-approvals-decide',
  'ap-audit-export',
  'asset-assurance-read',
  'asset-assurance-manage',
  'asset-assurance-rulebooks-manage'
] as const;

export type PermissionKey = (typeof permissionKeys)[number];
