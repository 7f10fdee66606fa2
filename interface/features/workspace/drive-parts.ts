import type { DriveParts } from '#components/page/drive-parts.ts';
import { drivePermission } from '#contract/drive.ts';

/** What features that build on the drive add to it: dialogs in the menus of its files and folders, and views. */
export const partsForDrive: DriveParts = {
  itemDialogs: [
    {
      label: 'drive.workflows',
      icon: 'lucide:workflow',
      isOffered: (item) =>
        item.isDir && !item.is_shared_mount && Boolean(item.allow_mask & drivePermission.share),
      load: async () => (await import('#features/automations/index.ts')).FolderShareDrawer
    }
  ],
  loadWorkflows: async () => (await import('#features/automations/index.ts')).DriveAutomations
};
