import type { TableAction } from '#components/table/actions.ts';
import type { IconName } from '#components/icons.ts';
import { driveParts, type ItemDialogEntry } from '#components/page/drive-parts.ts';
import { drivePermission, type DriveNode } from '#contract/drive.ts';
import { addDocumentModalStore, mayArchive } from '#core/add-document-modals.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { reportFailedDeed, type PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { shareModalStore } from '#core/share-modal.svelte.ts';
import { reportError, toastStore } from '#core/toasts.svelte.ts';
import { driveFailures } from '../store/failures.ts';
import { isProtected } from '../store/records.ts';
import { driveStore, type DriveStore } from '../store/store.svelte.ts';
import type { DriveCommand } from './keys.ts';
import { itemDialogs } from './parts.ts';

const { read, write, delete: remove, share } = drivePermission;

type ItemCommand = {
  label: PlainMessageKey;
  icon: IconName;
  danger?: boolean;
  /** Whether it is offered for these, of which the first one was pointed at. */
  isOffered: (items: DriveNode[]) => boolean;
  run: (items: DriveNode[]) => unknown;
  /** Done most: it has a button beside the selection, too. */
  hasButton?: boolean;
  isBusy?: () => boolean;
};

/** What the user can do on the drive's page, by key, menu or button. The rail beside it asks for the same dialogs. */
export class DriveCommands {
  readonly drive: DriveStore;
  dialog = $state.raw<{ load: ItemDialogEntry['load']; item: DriveNode } | null>(null);
  isNamingFolder = $state(false);
  isAddingDrive = $state(false);
  isStylingDrive = $state(false);
  isDownloading = $state(false);
  #isPasting = false;
  /** What was last said of the clipboard. */
  #waiting = '';

  /** Made when first shown: by then the shell has said what other features add. */
  readonly #commands: ItemCommand[] = $derived.by(() => itemCommands(this));

  constructor(drive: DriveStore) {
    this.drive = drive;
  }

  /** Asked once for the whole selection, and not again for each of its rows. */
  readonly #offeredToAll = $derived.by(
    () =>
      new Set(
        this.drive.selected.length > 0
          ? this.#commands.filter((command) => command.isOffered(this.drive.selected))
          : []
      )
  );

  /** What a menu is about: the selection when it holds the item, else the item alone. */
  subjectsOf(item: DriveNode) {
    const { selection, selected } = this.drive;
    return selection.has(item.id) ? [item, ...selected.filter(({ id }) => id !== item.id)] : [item];
  }

  readonly actions: TableAction<{ item: DriveNode }>[] = $derived.by(() =>
    this.#commands.map((command) => ({
      name: translate(command.label),
      icon: command.icon,
      ...(command.danger && { color: 'red' }),
      renderIf: ({ item }) =>
        this.drive.selection.has(item.id) ? this.#offeredToAll.has(command) : command.isOffered([item]),
      action: ({ item }) => command.run(this.subjectsOf(item))
    }))
  );

  readonly selectionButtons = $derived.by(() =>
    this.#commands
      .filter((command) => command.hasButton && this.#offeredToAll.has(command))
      .map(({ label, icon, isBusy, run }) => ({
        label: translate(label),
        icon,
        busy: isBusy?.() ?? false,
        onclick: () => run(this.drive.selected)
      }))
  );

  async download(items: DriveNode[]) {
    this.isDownloading = true;
    try {
      await this.drive.download(items);
    } catch (error) {
      reportFailedDeed('drive.failed.download', error, driveFailures);
    } finally {
      this.isDownloading = false;
    }
  }

  /** The archive gets a copy of its own; the file stays where it is. */
  async archive(item: DriveNode) {
    this.isDownloading = true;
    try {
      addDocumentModalStore.openArchiveWithFile(await this.drive.read(item));
    } catch (error) {
      reportFailedDeed('drive.failed.download', error, driveFailures);
    } finally {
      this.isDownloading = false;
    }
  }

  /** Asks first. Folders of other companies are only taken out of the drive. */
  delete(items = this.drive.selected) {
    const ids = items.map(({ id }) => id);
    const mounts = items.filter(({ is_shared_mount }) => is_shared_mount);
    if (items.length === 0 || this.drive.view === 'trash') return;
    if (mounts.length > 0) {
      const canDetach =
        mounts.length === items.length &&
        mounts.every(({ can_relocate_mount }) => can_relocate_mount) &&
        !this.drive.isShared &&
        !this.drive.isReadOnly;
      if (!canDetach) return reportError('drive.folderSharing.separateMountAction');
      return void confirmDialog({
        title: translate('drive.folderSharing.detach'),
        message: named(
          items,
          translate('drive.folderSharing.detachConfirm', { values: { count: items.length } })
        ),
        confirmText: translate('drive.folderSharing.detach'),
        cancelText: translate('common.cancel'),
        tone: 'danger',
        onConfirm: () => this.drive.detachMounts(ids)
      });
    }
    if (!items.every((item) => this.drive.may(item, remove))) return reportError('errors.noPermission');
    void confirmDialog({
      title: translate('drive.moveToTrash'),
      message: named(items, translate('drive.moveToTrashMessage', { values: { count: items.length } })),
      confirmText: translate('drive.moveToTrash'),
      cancelText: translate('common.cancel'),
      tone: 'danger',
      onConfirm: () => this.drive.deleteItems(ids)
    });
  }

  deleteForever(items = this.drive.selected) {
    if (items.length === 0) return;
    if (this.drive.view !== 'trash') return this.delete(items);
    if (this.drive.refusePurge()) return;
    void confirmDialog({
      title: translate('drive.deleteForever'),
      message: named(items, translate('drive.deleteForeverMessage', { values: { count: countAll(items) } })),
      confirmText: translate('drive.deleteForever'),
      cancelText: translate('common.cancel'),
      tone: 'danger',
      onConfirm: () => void this.drive.purgeItems(items.map(({ id }) => id))
    });
  }

  async emptyTrash() {
    // The question says how much it is.
    await this.drive.filled;
    const count = countAll(this.drive.items);
    if (this.drive.view !== 'trash' || count === 0) return;
    void confirmDialog({
      title: translate('drive.emptyTrash'),
      message: translate('drive.emptyTrashMessage', { values: { count } }),
      confirmText: translate('drive.emptyTrash'),
      cancelText: translate('common.cancel'),
      tone: 'danger',
      // It may take long; the page says how far it is.
      onConfirm: () => void this.drive.emptyTrash()
    });
  }

  cut(items = this.drive.selected) {
    if (items.length === 0) return reportError('drive.keyboardSelectItems');
    const movable = this.drive.movable(items.map(({ id }) => id));
    this.#keep('cut', items, movable !== undefined, 'drive.keyboardCutUnavailable');
  }

  copy(items = this.drive.selected) {
    if (items.length === 0) return reportError('drive.keyboardSelectItems');
    this.#keep('copy', items, this.drive.canCopy(items), 'drive.keyboardCopyFilesOnly');
  }

  #keep(mode: 'cut' | 'copy', items: DriveNode[], isPossible: boolean, refusal: PlainMessageKey) {
    const workspaces = new Set(items.map(({ workspace_id }) => workspace_id));
    if (!isPossible || workspaces.size !== 1) return reportError(refusal);
    this.drive.clipboard = { mode, workspaceId: items[0]!.workspace_id, items };
    const key = mode === 'cut' ? 'drive.keyboardCutReady' : 'drive.keyboardCopyReady';
    toastStore.withdraw([this.#waiting]);
    this.#waiting = translate(key, { values: { count: items.length } });
    toastStore.success(this.#waiting);
  }

  /** What was cut stays until it has arrived; a copy can be pasted again. */
  async paste(folder?: DriveNode) {
    const { clipboard } = this.drive;
    if (!clipboard) return reportError('drive.keyboardClipboardEmpty');
    if (this.#isPasting) return;
    if (folder ? !this.drive.canTake(folder) : !this.drive.canAdd)
      return reportError('drive.folderMoveUnavailable');
    const folderId = folder ? (folder.source_node_id ?? folder.id) : (this.drive.targetId ?? undefined);
    // Where it was cut it lies already: it waits for another folder.
    if (clipboard.mode === 'cut' && clipboard.items.every((item) => item.parent_id === folderId)) return;
    this.#isPasting = true;
    toastStore.withdraw([this.#waiting]);
    try {
      const result = await this.drive.pasteItems(clipboard, { folderId });
      if (clipboard.mode === 'copy' || !('failedIds' in result) || this.drive.clipboard !== clipboard) return;
      const items = clipboard.items.filter(({ id }) => result.failedIds.includes(id));
      this.drive.clipboard = items.length > 0 ? { ...clipboard, items } : null;
    } finally {
      this.#isPasting = false;
    }
  }

  duplicate(items = this.drive.selected) {
    if (!this.drive.canCopy(items) || !this.drive.canAdd) return reportError('drive.keyboardCopyFilesOnly');
    void this.drive.copyItems(items.map(({ id }) => id));
  }

  async newFolder() {
    if (await this.drive.findTarget()) this.isNamingFolder = true;
  }

  openParent() {
    const above = this.drive.breadcrumb.at(-2);
    if (above) void this.drive.navigate(this.drive.scopeOfCrumb(above));
  }

  /** Answers whether the key had a meaning here. */
  run(command: DriveCommand, chooseFiles: () => void) {
    const [first] = this.drive.selected;
    const deeds: Partial<Record<DriveCommand, () => unknown>> = {
      parent: () => this.openParent(),
      undo: () => this.drive.undo(),
      redo: () => this.drive.redo(),
      selectAll: () => this.drive.selection.set(this.drive.shownIds),
      cut: () => this.cut(),
      copy: () => this.copy(),
      paste: () => this.paste(),
      duplicate: () => this.duplicate(),
      refresh: () => this.drive.reload(),
      newFolder: () => this.newFolder(),
      delete: () => (this.drive.view === 'trash' ? this.deleteForever() : this.delete()),
      deleteForever: () => this.deleteForever(),
      rename: () => first && this.drive.startRename(first.id),
      upload: chooseFiles
    };
    const deed = deeds[command];
    if (command === 'open' && first) void this.drive.open(first);
    else if (command === 'dismiss' && this.drive.selection.count > 0) this.drive.selection.clear();
    else if (deed) void deed();
    else return false;
    return true;
  }
}

export const driveCommands = new DriveCommands(driveStore);

/** Says by name what is lost, as long as nobody has to read a list. */
const named = (items: DriveNode[], text: string) =>
  items.length > 3 ? text : `${items.map(({ name }) => name).join(', ')}: ${text}`;

const countAll = (items: DriveNode[]) =>
  items.reduce((sum, item) => sum + 1 + Math.max(0, item.descendant_count), 0);

function itemCommands(commands: DriveCommands): ItemCommand[] {
  const { drive } = commands;
  const isInTrash = () => drive.view === 'trash';
  const isAmongShared = () => drive.isShared && drive.currentNodeId === null;
  const one = (test: (item: DriveNode) => boolean) => (items: DriveNode[]) =>
    items.length === 1 && !isInTrash() && test(items[0]!);
  const dialog = ({ label, icon, isOffered, load }: ItemDialogEntry): ItemCommand => ({
    label,
    icon,
    isOffered: one(isOffered),
    run: ([item]) => item && (commands.dialog = { load, item })
  });
  const isFile = (item: DriveNode) => !item.isDir;
  const isOwnFolder = (item: DriveNode) => item.isDir && !item.is_shared_mount && !drive.isShared;

  return [
    {
      label: 'drive.open',
      icon: 'lucide:eye',
      isOffered: one(() => true),
      run: ([item]) => item && drive.open(item)
    },
    {
      label: 'common.download',
      icon: 'lucide:download',
      isOffered: (items) => !isInTrash() && items.every((item) => drive.may(item, read)),
      run: (items) => commands.download(items),
      hasButton: true,
      isBusy: () => commands.isDownloading
    },
    {
      label: 'drive.share',
      icon: 'lucide:share-2',
      isOffered: one((item) => isFile(item) && drive.may(item, share) && !isProtected(item.workspace)),
      run: ([item]) => item && shareModalStore.open(item)
    },
    dialog({
      label: 'drive.shareFolder',
      icon: 'lucide:folder-symlink',
      isOffered: (item) => isOwnFolder(item) && drive.may(item, share),
      load: itemDialogs.shareFolder
    }),
    dialog({
      label: 'drive.documentPings.title',
      icon: 'lucide:at-sign',
      isOffered: isFile,
      load: itemDialogs.pings
    }),
    dialog({
      label: 'drive.access',
      icon: 'lucide:users',
      isOffered: (item) => !drive.isShared && drive.may(item, share),
      load: itemDialogs.access
    }),
    dialog({
      label: 'drive.activity',
      icon: 'lucide:activity',
      // They are kept for the folder that is shared, and not for those inside.
      isOffered: (item) => item.isDir && (item.is_shared_mount || item.is_shared_out || isAmongShared()),
      load: itemDialogs.activity
    }),
    ...driveParts.itemDialogs.map(dialog),
    {
      label: 'drive.cut',
      icon: 'lucide:scissors',
      isOffered: (items) => drive.movable(items.map(({ id }) => id)) !== undefined,
      run: (items) => commands.cut(items)
    },
    {
      label: 'common.copy',
      icon: 'lucide:clipboard-copy',
      isOffered: (items) => drive.canCopy(items),
      run: (items) => commands.copy(items)
    },
    {
      label: 'drive.pasteInto',
      icon: 'lucide:clipboard-paste',
      isOffered: one((item) => drive.clipboard !== null && drive.canTake(item)),
      run: ([folder]) => commands.paste(folder)
    },
    {
      label: 'drive.duplicate',
      icon: 'lucide:copy',
      isOffered: (items) => drive.canCopy(items) && drive.canAdd,
      run: (items) => commands.duplicate(items)
    },
    dialog({
      label: 'drive.duplicateTo',
      icon: 'lucide:copy-plus',
      isOffered: (item) => drive.canCopy([item]),
      load: itemDialogs.copy
    }),
    dialog({
      label: 'drive.versions.title',
      icon: 'lucide:history',
      isOffered: (item) => item.version_history_supported,
      load: itemDialogs.versions
    }),
    {
      label: 'drive.rename',
      icon: 'lucide:pencil',
      isOffered: one((item) => (item.is_shared_mount ? item.can_relocate_mount : drive.may(item, write))),
      run: ([item]) => item && drive.startRename(item.id)
    },
    dialog({
      label: 'drive.appearance.customizeFolder',
      icon: 'lucide:palette',
      isOffered: (item) => isOwnFolder(item) && drive.may(item, write),
      load: itemDialogs.appearance
    }),
    {
      label: 'drive.move',
      icon: 'lucide:folder-input',
      isOffered: (items) => drive.movable(items.map(({ id }) => id)) !== undefined,
      run: ([item]) => item && (commands.dialog = { load: itemDialogs.move, item }),
      hasButton: true
    },
    {
      label: 'drive.archiveDocument',
      icon: 'lucide:archive',
      isOffered: one(
        (item) => isFile(item) && mayArchive() && drive.may(item, read) && !isProtected(item.workspace)
      ),
      run: ([item]) => item && commands.archive(item)
    },
    {
      label: 'drive.folderSharing.detach',
      icon: 'lucide:folder-minus',
      danger: true,
      isOffered: (items) =>
        !isInTrash() && items.every((item) => item.is_shared_mount && item.can_relocate_mount),
      run: (items) => commands.delete(items),
      hasButton: true
    },
    {
      label: 'drive.delete',
      icon: 'lucide:trash',
      danger: true,
      isOffered: (items) =>
        !isInTrash() && items.every((item) => !item.is_shared_mount && drive.may(item, remove)),
      run: (items) => commands.delete(items),
      hasButton: true
    },
    {
      label: 'drive.restore',
      icon: 'lucide:undo-2',
      isOffered: (items) => isInTrash() && items.every((item) => drive.may(item, remove)),
      run: (items) => drive.restoreItems(items.map(({ id }) => id)),
      hasButton: true
    },
    {
      label: 'drive.deleteForever',
      icon: 'lucide:trash-2',
      danger: true,
      isOffered: (items) => isInTrash() && drive.canPurge && items.every((item) => drive.may(item, remove)),
      run: (items) => commands.deleteForever(items),
      hasButton: true
    }
  ];
}
