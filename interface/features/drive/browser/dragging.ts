import { Dragging } from '#components/dragging/dragging.svelte.ts';
import type { DriveNode } from '#contract/drive.ts';
import { reportError } from '#core/toasts.svelte.ts';
import { readDropped } from '../store/dropped-files.ts';
import { driveStore } from '../store/store.svelte.ts';

/** The ids of files and folders on their way to another folder, of the list or of the rail. */
export const moving = new Dragging<string[]>('application/x-velmora-nodes');

/** What is selected moves along; anything else moves alone and is selected then. */
export const fromItem = (item: DriveNode, drive = driveStore) =>
  moving.from({
    take() {
      const { selection } = drive;
      const ids = selection.has(item.id) ? selection.ids : [item.id];
      if (!drive.movable(ids)) return undefined;
      if (!selection.has(item.id)) selection.set([item.id]);
      return ids;
    },
    text: (ids) => ids.join(',')
  });

export const ontoFolder = (folder: DriveNode, drive = driveStore) =>
  moving.onto({
    place: folder.id,
    canTake: (ids) => drive.canDropInto(folder, ids),
    ondrop: (ids) => void drive.moveItems(folder.id, ids),
    onfiles(dropped) {
      if (drive.canTake(folder)) void drive.uploadFiles(readDropped(dropped), { folder });
      else reportError('drive.folderUploadUnavailable');
    }
  });

/** Files dropped beside all folders go into the one that is shown. */
export const ontoPage = (drive = driveStore) =>
  moving.onto({
    place: 'page',
    canTake: () => false,
    ondrop: () => {},
    onfiles: (dropped) => void drive.uploadFiles(readDropped(dropped))
  });
