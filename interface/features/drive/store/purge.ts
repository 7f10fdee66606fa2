import { getPurgeOperation, type BatchError, type PurgeOperation } from '#contract/drive-batches.ts';
import { apiClient } from '#core/http.ts';
import { pause } from './upload-retry.ts';

/** What became of a deed on several nodes. */
export type DriveBatchResult = {
  ok: boolean;
  partial: boolean;
  requestedCount: number;
  succeededCount: number;
  succeededIds: string[];
  failedIds: string[];
  errors: BatchError[];
};

/** `count` is what the service says it did; an answer that lists no errors did all of it. */
export function toBatchResult(
  { errors = [] }: { errors?: BatchError[] },
  requested: string[],
  count?: number | null
): DriveBatchResult {
  const failedIds = [...new Set(errors.map(({ node_id }) => String(node_id ?? '')).filter(Boolean))];
  const succeededIds = requested.filter((id) => !failedIds.includes(String(id)));
  return {
    ok: errors.length === 0,
    partial: errors.length > 0 && succeededIds.length > 0,
    requestedCount: requested.length,
    succeededCount: errors.length > 0 && Number.isFinite(count) ? Number(count) : succeededIds.length,
    succeededIds,
    failedIds,
    errors
  };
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
