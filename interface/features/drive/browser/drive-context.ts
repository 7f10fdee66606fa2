import { getContext, setContext, untrack } from 'svelte';
import type { DriveNode } from '#contract/drive.ts';
import { appEventBus } from '#core/app-events.svelte.ts';
import { load } from '#core/load.svelte.ts';
import { driveAddress, drivePage, type DriveAddresses, type DriveScope } from '../store/location.ts';
import { driveCommands, type DriveCommands } from './commands.svelte.ts';

export type ShownDrive = { commands: DriveCommands; addresses: DriveAddresses };

const key = Symbol('drive');
export const shownDrive: ShownDrive = { commands: driveCommands, addresses: drivePage };

/** What lies inside the component shows this drive: the archive's page has a place of its own in the company's drives. */
export const showDrive = (shown: ShownDrive) => setContext(key, shown);

/** The drive that the page around the component shows. */
export function useDrive() {
  const { commands, addresses } = getContext<ShownDrive | undefined>(key) ?? shownDrive;
  const addressOf = (scope: Partial<DriveScope>) => driveAddress(scope, addresses);
  return { driveCommands: commands, driveStore: commands.drive, addressOf };
}

/** What an editor beside the list saves and renames. What it told before the page came stands in the list already. */
export function followEditors(drive: ShownDrive['commands']['drive']) {
  const known = untrack(() => appEventBus.last);
  load(
    () => appEventBus.last,
    async (news) => {
      if (news !== known && news.event === 'drive:changed') drive.follow(news.data?.node as DriveNode);
    }
  );
}
