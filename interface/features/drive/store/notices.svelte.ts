import type { BatchError } from '#contract/drive-batches.ts';
import { isCancelled, reportFailedDeed, type PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { reportError, toastStore } from '#core/toasts.svelte.ts';
import { driveFailures } from './failures.ts';
import type { DriveGuardResult } from './records.ts';

export type DriveAction =
  | 'navigate'
  | 'open-file'
  | 'select-workspace'
  | 'google-sync'
  | 'create-workspace'
  | 'workspace-appearance'
  | 'create-folder'
  | 'create-file'
  | 'rename'
  | 'move'
  | 'copy'
  | 'delete'
  | 'restore'
  | 'detach'
  | 'appearance'
  | 'purge'
  | 'empty-trash'
  | 'undo'
  | 'redo';

/** What the drive does at the moment, or did last. */
export type DriveOperation = {
  id: string;
  action: DriveAction;
  status: 'loading' | 'success' | 'error';
  code?: string;
  message?: string;
  errors?: BatchError[];
  /** Of a deletion for ever, which may take long. */
  progressStatus?: string;
  operationId?: string;
  purgedCount?: number;
  totalNodes?: number;
};

/** What a failed deed is called above its reason. */
const failedTexts: Record<DriveAction, PlainMessageKey> = {
  navigate: 'drive.loadFailed',
  'open-file': 'drive.failed.open',
  'select-workspace': 'drive.loadFailed',
  'google-sync': 'drive.googleSyncFailed',
  'create-workspace': 'drive.driveCreateError',
  'workspace-appearance': 'drive.appearance.notSaved',
  'create-folder': 'drive.failed.createFolder',
  'create-file': 'drive.failed.createFile',
  rename: 'drive.failed.rename',
  move: 'drive.failed.move',
  copy: 'drive.failed.copy',
  delete: 'drive.failed.delete',
  restore: 'drive.failed.restore',
  detach: 'drive.failed.detach',
  appearance: 'drive.appearance.notSaved',
  purge: 'drive.failed.purge',
  'empty-trash': 'drive.failed.purge',
  undo: 'drive.failed.undo',
  redo: 'drive.failed.redo'
};

/** Tells the user how his deeds went, on whichever page he is by then. */
export class DriveNotices {
  current = $state.raw<DriveOperation | null>(null);

  begin(action: DriveAction) {
    const id = crypto.randomUUID();
    this.current = { id, action, status: 'loading' };
    return id;
  }

  update(id: string, progress: Partial<DriveOperation>) {
    if (this.current?.id === id) this.current = { ...this.current, ...progress };
  }

  #said = '';

  succeed(action: DriveAction, text = '', undo?: () => unknown) {
    // What was undone isn't done any more, and can't be undone once more.
    if (action === 'undo' && this.#said) toastStore.withdraw([this.#said]);
    this.#said = text;
    this.current = { id: crypto.randomUUID(), action, status: 'success', message: text };
    if (text && undo) toastStore.action(text, 'drive.undo', undo);
    else if (text) toastStore.success(text);
  }

  refuse(action: DriveAction, code: string, message: string): DriveGuardResult {
    this.current = { id: crypto.randomUUID(), action, status: 'error', code, message };
    reportFailedDeed(failedTexts[action], Object.assign(new Error(message), { code }), driveFailures);
    return { ok: false, code, message };
  }

  fail(action: DriveAction, error: unknown) {
    if (isCancelled(error)) return;
    this.current = { id: crypto.randomUUID(), action, status: 'error' };
    reportFailedDeed(failedTexts[action], error, driveFailures);
  }

  /** Some of it was done. The first reason stands for all; mostly they are the same. */
  failPartly(action: DriveAction, errors: BatchError[], nameOf: (id: string) => string | undefined) {
    this.current = { id: crypto.randomUUID(), action, status: 'error', errors };
    const [first] = errors;
    if (!first) return;
    const texts: Partial<Record<string, PlainMessageKey>> = driveFailures;
    const text = texts[first.code];
    const reason = text ? translate(text) : first.message;
    const name = nameOf(first.node_id);
    const others = errors.length - 1;
    reportError({
      text: failedTexts[action],
      details: [
        name ? `${name}: ${reason}` : reason,
        others > 0 && translate('drive.failed.andOthers', { values: { count: others } })
      ]
        .filter(Boolean)
        .join(' ')
    });
  }
}
