import type { Component } from 'svelte';
import type { DriveNode } from '#contract/drive.ts';
import type { DriveView } from '../store/records.ts';

/** A dialog about one file or folder. It is there while it is open, and says when it was closed. */
export type ItemDialogProps = { item: DriveNode; onclose: () => void };
export type GoogleFolderProps = {
  /** Both ids, or nothing until a folder is chosen. */
  onchoose: (chosen: { connectionId: string; folderId: string; name: string } | undefined) => void;
};

type Load<Props extends Record<string, unknown> = Record<string, never>> = () => Promise<Component<Props>>;

export type ItemDialog =
  'versions' | 'pings' | 'appearance' | 'move' | 'copy' | 'shareFolder' | 'access' | 'activity';

/** Loaded when first opened. A menu offers only what has its line here. */
export const itemDialogs: Partial<Record<ItemDialog, Load<ItemDialogProps>>> = {
  move: async () => (await import('./MoveDialog.svelte')).default,
  copy: async () => (await import('./CopyDialog.svelte')).default,
  versions: async () => (await import('./VersionHistoryDialog.svelte')).default,
  appearance: async () => (await import('./AppearanceDialog.svelte')).default,
  pings: async () => (await import('./DocumentPingsDialog.svelte')).default,
  activity: async () => (await import('./FolderActivityDrawer.svelte')).default,
  access: async () => (await import('../access/FolderPermissionManager.svelte')).default,
  shareFolder: async () => (await import('../sharing/LiveFolderSharingManager.svelte')).default
};

/** Views beside the lists of files fill the page below its head; one without a line says that it is in preparation. */
export const driveViewParts: Partial<Record<DriveView, Load>> = {
  sharedByMe: async () => (await import('../sharing/CompanyOutgoingShares.svelte')).default,
  permissions: async () => (await import('../access/DriveAccessPeoplePanel.svelte')).default,
  sharedLinks: async () => (await import('../access/SharedLinksPanel.svelte')).default,
  auditLogs: async () => (await import('../access/DriveAuditLogPanel.svelte')).default,
  storage: async () => (await import('../access/DriveStoragePanel.svelte')).default
};

/** What other companies offer stands above the folders that have their place already. */
export const sharedHead: Load[] = [async () => (await import('../sharing/OfferedFolders.svelte')).default];

/** Chooses the folder of a new drive on Google Drive; without it only local drives can be made. */
export const googleFolderPicker: Load<GoogleFolderProps>[] = [
  async () => (await import('../google/GoogleFolderChoice.svelte')).default
];
