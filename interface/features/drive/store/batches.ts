import { deleteDriveNodes, restoreDriveNodes, type BatchError } from '#contract/drive-batches.ts';
import { apiClient } from '#core/http.ts';
import { isSafelyRepeated } from '#core/operation.ts';
import { pause } from './upload-retry.ts';

/** So many at once: a service that is busy with them still answers others. */
const mostInBatch = 1000;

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
  const failed = new Set(errors.map(({ node_id }) => String(node_id ?? '')).filter(Boolean));
  const succeededIds = requested.filter((id) => !failed.has(String(id)));
  return {
    ok: errors.length === 0,
    partial: errors.length > 0 && succeededIds.length > 0,
    requestedCount: requested.length,
    succeededCount: errors.length > 0 && Number.isFinite(count) ? Number(count) : succeededIds.length,
    succeededIds,
    failedIds: [...failed],
    errors
  };
}

/** Sends a change until it is answered. Its id keeps it from being done twice. */
export async function surely<Answer>(call: (operationId: string) => Promise<Answer>) {
  const operationId = crypto.randomUUID();
  for (const delay of [1000, 3000, 6000]) {
    try {
      return await call(operationId);
    } catch (error) {
      if (!isSafelyRepeated(error)) throw error;
      await pause(delay);
    }
  }
  return call(operationId);
}

export type Deed = { count: number; errors: BatchError[] };

export async function inBatches(
  ids: string[],
  call: (ids: string[], operationId: string) => Promise<Deed>
): Promise<Deed> {
  const total: Deed = { count: 0, errors: [] };
  for (let start = 0; start < ids.length; start += mostInBatch) {
    const part = ids.slice(start, start + mostInBatch);
    const { count, errors } = await surely((operationId) => call(part, operationId));
    total.count += count;
    total.errors.push(...errors);
  }
  return total;
}

export const trash = (ids: string[]) =>
  inBatches(ids, async (node_ids, operation_id) => {
    const answer = await apiClient.call(deleteDriveNodes, { body: { node_ids, operation_id } });
    return { count: answer.deleted, errors: answer.errors };
  });

export const restore = (ids: string[], hear?: (answer: { moved_to_root: number }) => void) =>
  inBatches(ids, async (node_ids, operation_id) => {
    const answer = await apiClient.call(restoreDriveNodes, { body: { node_ids, operation_id } });
    hear?.(answer);
    return { count: answer.restored, errors: answer.errors };
  });

export class PartlyDone extends Error {
  readonly errors: BatchError[];

  constructor(errors: BatchError[]) {
    super(errors[0]?.message);
    this.errors = errors;
  }
}

/** A step back that was done by half counts as failed, and can be tried again. */
export async function all(deeds: Promise<Deed>[]) {
  const errors = (await Promise.all(deeds)).flatMap((deed) => deed.errors);
  if (errors.length > 0) throw new PartlyDone(errors);
}
