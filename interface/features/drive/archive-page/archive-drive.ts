import { DriveCommands } from '../browser/commands.svelte.ts';
import type { ShownDrive } from '../browser/drive-context.ts';
import { readDriveUrlScope, type DriveAddresses } from '../store/location.ts';
import type { DriveView } from '../store/records.ts';
import { DriveStore } from '../store/store.svelte.ts';

/** The archive's page has its own place in the company's drives, its own selection and its own way back. */
export const archiveDrive = new DriveStore();
archiveDrive.usualOrder = { key: 'modified', direction: 'desc' };
export const archiveCommands = new DriveCommands(archiveDrive);

export const archivePage: DriveAddresses = {
  path: '/company/archive',
  keys: {
    workspaceId: 'ws',
    view: 'view',
    nodeId: 'node',
    sharedRootId: 'sharedRoot',
    sharedWorkspaceId: 'sharedWs',
    mountReturnWorkspaceId: 'mountWs',
    mountReturnNodeId: 'mountNode'
  },
  requests: ['file']
};
export const shownArchive: ShownDrive = { commands: archiveCommands, addresses: archivePage };

const views: DriveView[] = ['files', 'recent', 'starred', 'trash', 'shared'];

export function readArchiveAddress(address: Parameters<typeof readDriveUrlScope>[0]) {
  const scope = readDriveUrlScope(address, archivePage);
  return {
    fileId: address.searchParams.get('file')?.trim() ?? '',
    place: views.includes(scope.view) ? scope : { ...scope, view: views[0]! }
  };
}
