export { default as CompanyUsersTab } from './CompanyUsersTab.svelte';
export { default as AuditLogTable } from './log/AuditLogTable.svelte';
export { default as SecurityEventsTable } from './log/SecurityEventsTable.svelte';
export { auditSubject } from './log/words.ts';
