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

/**
 * The families of requests that a company opens to callers who don't belong to it: its API keys, and the support staff
 * while a grant lasts. "frame" is what every page needs around it.
 */
export const families = [
  'frame',
  'settings',
  'invoices',
  'partners',
  'articles',
  'stock',
  'drive',
  'archive',
  'portfolio'
] as const;

export type Family = (typeof families)[number];
/** What a key or a grant names. Writing alone doesn't let it read. */
export type FamilyAccess = `${Family}:${'read' | 'write'}`;
export const accessesTo = (some: readonly Family[]) =>
  some.flatMap((family): FamilyAccess[] => [`${family}:read`, `${family}:write`]);
export const familyAccesses = accessesTo(families);
