import type { DriveParts } from '#components/page/drive-parts.ts';

/** What features that build on the drive add to it: dialogs in the menus of its files and folders, and views. */
export const driveParts: DriveParts = { itemDialogs: [] };
