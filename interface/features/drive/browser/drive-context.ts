import { getContext, setContext } from 'svelte';
import { driveAddress, type DriveScope } from '../store/location.ts';
import { driveCommands, type DriveCommands } from './commands.svelte.ts';

type ShownDrive = {
  commands: DriveCommands;
  /** Where a place in it has its address. */
  addressOf: (scope: Partial<DriveScope>) => string;
};

const key = Symbol('drive');
const usual: ShownDrive = { commands: driveCommands, addressOf: driveAddress };

/** What lies inside the component shows this drive: the archive's page has a place of its own in the company's drives. */
export const showDrive = (shown: ShownDrive) => setContext(key, shown);

/** The drive that the page around the component shows. */
export function useDrive() {
  const { commands, addressOf } = getContext<ShownDrive | undefined>(key) ?? usual;
  return { driveCommands: commands, driveStore: commands.drive, addressOf };
}
