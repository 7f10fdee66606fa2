import type { Component } from 'svelte';
import { driveParts, type ItemDialogProps } from '#components/page/drive-parts.ts';
import type { DriveView } from '../store/records.ts';

export type GoogleFolderProps = {
  /** Both ids, or nothing until a folder is chosen. */
  onchoose: (chosen: { connectionId: string; folderId: string; name: string } | undefined) => void;
};

type Load<Props extends Record<string, unknown> = Record<string, never>> = () => Promise<Component<Props>>;

/** Loaded when first opened. */
export const itemDialogs = {
  move: async () => (await import('./MoveDialog.svelte')).default,
  copy: async () => (await import('./CopyDialog.svelte')).default,
  versions: async () => (await import('./VersionHistoryDialog.svelte')).default,
  appearance: async () => (await import('./AppearanceDialog.svelte')).default,
  pings: async () => (await import('./DocumentPingsDialog.svelte')).default,
  activity: async () => (await import('./FolderActivityDrawer.svelte')).default,
  access: async () => (await import('../access/FolderPermissionManager.svelte')).default,
  shareFolder: async () => (await import('../sharing/LiveFolderSharingManager.svelte')).default
} satisfies Record<string, Load<ItemDialogProps>>;

const driveViewParts: Partial<Record<DriveView, Load>> = {
  sharedByMe: async () => (await import('../sharing/CompanyOutgoingShares.svelte')).default,
  permissions: async () => (await import('../access/DriveAccessPeoplePanel.svelte')).default,
  sharedLinks: async () => (await import('../links/SharedLinksPanel.svelte')).default,
  auditLogs: async () => (await import('../access/DriveAuditLogPanel.svelte')).default,
  storage: async () => (await import('../access/DriveStoragePanel.svelte')).default
};

/** Views beside the lists of files fill the page below its head; one without a part says that it is in preparation. */
export const viewPartOf = (view: DriveView) =>
  view === 'workflows' ? driveParts.loadWorkflows : driveViewParts[view];

/** What other companies offer stands above the folders that have their place already. */
export const loadOfferedFolders: Load = async () =>
  (await import('../sharing/OfferedFolders.svelte')).default;

/** Chooses the folder of a new drive on Google Drive. */
export const loadGoogleFolderPicker: Load<GoogleFolderProps> = async () =>
  (await import('../google/GoogleFolderChoice.svelte')).default;
