import { afterEach, expect, test, vi } from 'vitest';
import { getPurgeOperation, type PurgeOperation } from '#contract/drive-batches.ts';
import { useAnswers } from '#core/answers.double.ts';
import { toBatchResult } from './batches.ts';
import { followPurgeOperation } from './purge.ts';

const service = useAnswers();
afterEach(service.reset);

const started: PurgeOperation = {
  operation_id: 'p',
  status: 'running',
  purged_count: 0,
  total_nodes: 4,
  last_error: null,
  retryable: false
};
const follow = (more: Partial<Parameters<typeof followPurgeOperation>[1]> = {}) =>
  followPurgeOperation(started, {
    signal: new AbortController().signal,
    onprogress: () => {},
    wait: async () => {},
    ...more
  });

test('an answer says what really happened', () => {
  const failed = { node_id: '2', code: 'FORBIDDEN', message: '' };
  expect(toBatchResult({ errors: [failed] }, ['1', '2'], 1)).toMatchObject({
    ok: false,
    partial: true,
    succeededCount: 1
  });
  expect(toBatchResult({ errors: [failed] }, ['2'], 0)).toMatchObject({
    ok: false,
    partial: false,
    succeededCount: 0
  });
  // Without errors a count of 0 still means all of them.
  expect(toBatchResult({ errors: [] }, ['1', '2'], 0)).toMatchObject({ ok: true, succeededCount: 2 });
});

test('four failed questions in a row are borne, the fifth ends the following', async () => {
  const onprogress = vi.fn();
  service.answerTo(getPurgeOperation, () => {
    if (service.callsOf(getPurgeOperation).length < 5) throw new Error('away');
    return { ...started, status: 'completed', purged_count: 4 };
  });
  await expect(follow({ onprogress })).resolves.toMatchObject({ status: 'completed' });
  expect(onprogress.mock.calls.flat().filter((progress) => progress === 'reconnecting')).toHaveLength(4);

  service.answerTo(getPurgeOperation, () => {
    throw new Error('away');
  });
  await expect(follow()).rejects.toThrow('away');
});

test('one that takes too long can be tried again; another company ends the following', async () => {
  service.answerTo(getPurgeOperation, () => started);
  await expect(follow()).resolves.toMatchObject({ status: 'failed', retryable: true });
  await expect(follow({ signal: AbortSignal.abort() })).resolves.toMatchObject({ status: 'cancelled' });
});
