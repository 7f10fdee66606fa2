import { regionPath } from '#core/addresses.ts';
import { DriveCommands } from '../browser/commands.svelte.ts';
import type { DriveScope } from '../store/location.ts';
import type { DriveView } from '../store/records.ts';
import { DriveStore } from '../store/store.svelte.ts';

/** The archive's page has its own place in the company's drives, its own selection and its own way back. */
export const archiveDrive = new DriveStore();
archiveDrive.usualOrder = { key: 'modified', direction: 'desc' };
export const archiveCommands = new DriveCommands(archiveDrive);

const views: DriveView[] = ['recent', 'starred', 'trash'];

export type ArchivePlace = { workspaceId: string; nodeId: string; view: DriveView; fileId: string };

export function readArchiveAddress({
  searchParams
}: {
  searchParams: Pick<URLSearchParams, 'get'>;
}): ArchivePlace {
  const given = (key: string) => searchParams.get(key)?.trim() ?? '';
  return {
    workspaceId: given('ws'),
    nodeId: given('node'),
    view: views.find((view) => view === given('view')) ?? 'files',
    fileId: given('file')
  };
}

export function archiveAddress({ workspaceId, nodeId, view = 'files' }: Partial<DriveScope>) {
  const query = new URLSearchParams({
    ...(workspaceId && { ws: workspaceId }),
    ...(nodeId && { node: nodeId }),
    ...(view !== 'files' && { view })
  });
  return regionPath('/company/archive') + (query.size > 0 ? `?${query}` : '');
}

export const shownArchive = { commands: archiveCommands, addressOf: archiveAddress };
