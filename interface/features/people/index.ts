export { default as CompanyUsersTab } from './CompanyUsersTab.svelte';
export { default as AuditLogTable } from './log/AuditLogTable.svelte';
export { default as SecurityEventsTable } from './log/SecurityEventsTable.svelte';
export { auditSubject } from './log/words.ts';
export { default as RoleManagerModal } from './roles/RoleManagerModal.svelte';
export { default as RolePicker } from './roles/RolePicker.svelte';
export { describePermissions } from './roles/words.ts';
