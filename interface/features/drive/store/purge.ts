import {
  emptyDriveTrash,
  getPurgeOperation,
  purgeDriveNodes,
  type PurgeOperation
} from '#contract/drive-batches.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { surely, toBatchResult, type DriveBatchResult } from './batches.ts';
import type { DriveBrowsing } from './browsing.svelte.ts';
import { isProtected, type DriveGuardResult } from './records.ts';
import { pause } from './upload-retry.ts';

type PurgeAction = 'purge' | 'empty-trash';

/** Why nothing in the shown trash can be deleted for ever. */
export function checkPurgeScope(
  { activeWorkspace: workspace, view, notices }: DriveBrowsing,
  action: PurgeAction
): DriveGuardResult | null {
  if (view !== 'trash')
    return notices.refuse(action, 'unsupported-view', 'Permanent deletion is only available in Trash');
  if (!workspace) return notices.refuse(action, 'no-workspace', 'No active Drive workspace');
  if (isProtected(workspace))
    return notices.refuse(action, 'read-only', 'This protected Drive cannot be permanently cleared');
  if (workspace.provider === 'google_drive')
    return notices.refuse(action, 'provider-managed', 'Manage permanently deleted items in Google Drive');
  return null;
}

/** Deletes these of the trash for ever, or all that lies in it. The signal ends with the company. */
export async function purge(
  drive: DriveBrowsing,
  action: PurgeAction,
  ids: string[],
  signal: AbortSignal
): Promise<DriveBatchResult | { ok: false; error?: unknown }> {
  const { notices } = drive;
  const workspace_id = drive.activeWorkspace!.id;
  const notice = notices.begin(action);
  notices.update(notice, { progressStatus: 'starting' });
  try {
    const started = await surely((operation_id) =>
      action === 'purge'
        ? apiClient.call(purgeDriveNodes, { body: { workspace_id, node_ids: ids, operation_id } })
        : apiClient.call(emptyDriveTrash, { body: { workspace_id, operation_id } })
    );
    const result = toBatchResult(started, ids, started.purged);
    // They are gone from the trash at once; clearing them away may take long.
    if (drive.view === 'trash') void drive.reload();
    const ended = await followPurgeOperation(started, {
      signal,
      onprogress: (progress) =>
        notices.update(
          notice,
          progress === 'reconnecting'
            ? { progressStatus: progress }
            : {
                progressStatus: progress.status,
                operationId: progress.operation_id,
                purgedCount: progress.purged_count,
                totalNodes: progress.total_nodes
              }
        )
    });
    if (ended.status === 'cancelled') return { ok: false };
    if (ended.status === 'failed') throw new Error(ended.last_error ?? 'Permanent deletion failed');
    drive.roomChanged += 1;
    if (!result.ok) notices.failPartly(action, result.errors, drive.nameOf);
    else notices.succeed(action, translate('drive.done.purge', { values: { count: ended.purged_count } }));
    return result;
  } catch (error) {
    if (signal.aborted) return { ok: false };
    if (drive.view === 'trash') void drive.reload();
    notices.fail(action, error);
    return { ok: false, error };
  }
}

const mostPolls = 120;
const mostFailures = 5;

/** Follows a deletion for ever to its end. It goes on in the service, whether or not anybody looks. */
export async function followPurgeOperation(
  started: PurgeOperation,
  {
    signal,
    onprogress,
    wait = pause
  }: {
    signal: AbortSignal;
    onprogress: (progress: PurgeOperation | 'reconnecting') => void;
    wait?: (milliseconds: number, signal?: AbortSignal) => Promise<void>;
  }
): Promise<Omit<PurgeOperation, 'status'> & { status: PurgeOperation['status'] | 'cancelled' }> {
  let operation = started;
  let failures = 0;
  for (let poll = 0; isRunning(operation); poll += 1) {
    if (poll === mostPolls) return { ...operation, ...outlasted };
    await wait(poll < 10 ? 750 : 1500, signal);
    if (signal.aborted) return { ...operation, status: 'cancelled' };
    try {
      operation = await apiClient.call(getPurgeOperation, {
        params: { purgeId: operation.operation_id },
        signal
      });
      failures = 0;
      onprogress(operation);
    } catch (error) {
      if (signal.aborted) return { ...operation, status: 'cancelled' };
      failures += 1;
      if (failures >= mostFailures) throw error;
      onprogress('reconnecting');
    }
  }
  return operation;
}

const isRunning = ({ operation_id, status }: PurgeOperation) => Boolean(operation_id) && status === 'running';

const outlasted = {
  status: 'failed',
  retryable: true,
  last_error: 'Permanent deletion is taking longer than expected'
} as const;
