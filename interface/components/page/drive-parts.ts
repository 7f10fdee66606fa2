import type { Component } from 'svelte';
import type { DriveNode } from '#contract/drive.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import type { IconName } from '../icons.ts';

/** A dialog about one file or folder. It is there while it is open, and says when it was closed. */
export type ItemDialogProps = { item: DriveNode; onclose: () => void };

export type ItemDialogEntry = {
  label: PlainMessageKey;
  icon: IconName;
  isOffered: (item: DriveNode) => boolean;
  load: () => Promise<Component<ItemDialogProps>>;
};

/** What features that build on the drive add to it. Their code comes when it is opened. */
export type DriveParts = {
  /** In the menu of a file or folder, after the drive's own. */
  itemDialogs: ItemDialogEntry[];
  /** The page of the rules by which files are shared; it fills the drive's page below its head. */
  loadWorkflows?: () => Promise<Component>;
};

/** The drive can't import what builds on it: the shell fills this before the drive is shown. */
export const driveParts: DriveParts = { itemDialogs: [] };
export const registerDriveParts = (more: Partial<DriveParts>) => void Object.assign(driveParts, more);
