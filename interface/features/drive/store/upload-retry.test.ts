import { AxiosError, type AxiosResponse } from 'axios';
import { expect, test, vi } from 'vitest';
import { createUploadRetry, uploadRetryDelay } from './upload-retry.ts';

const now = Date.parse('2026-06-01T10:00:00Z');
const refused = (status: number, code: string, retryAfter?: string) =>
  new AxiosError('refused', undefined, undefined, undefined, {
    status,
    data: { code },
    headers: retryAfter === undefined ? {} : { 'retry-after': retryAfter }
  } as unknown as AxiosResponse);

test.each([
  ['2.5 seconds', refused(503, 'DRIVE_UPLOAD_BUSY', '2.5'), 2750],
  ['at once', refused(503, 'DRIVE_UPLOAD_BUSY', '0'), 1250],
  ['until a date', refused(503, 'DRIVE_UPLOAD_BUSY', 'Mon, 01 Jun 2026 10:01:00 GMT'), 60_250],
  ['nothing readable, being busy', refused(503, 'DRIVE_UPLOAD_BUSY', 'soon'), 2250],
  ['nothing, being asked too often', refused(429, 'TOO_MANY_REQUESTS'), 60_250],
  ['an hour', refused(503, 'DRIVE_UPLOAD_BUSY', '3600'), undefined],
  ['nothing, being broken', refused(503, 'OTHER'), undefined]
])('a service that asks to wait %s gets its time', (_wish, error, delay) => {
  expect(uploadRetryDelay(error, now)).toBe(delay);
});

test('one busy answer holds back all uploads, and each gives up after six tries', async () => {
  let time = now;
  const onWait = vi.fn();
  const others: (() => Promise<unknown>)[] = [() => retry(async () => 'sent', { onWait })];
  let other: Promise<unknown> | undefined;
  const retry = createUploadRetry({
    now: () => time,
    wait: async (milliseconds) => {
      // Another upload begins while the first one waits.
      const start = others.pop();
      if (start) other = start();
      time += milliseconds;
    }
  });
  const busy = vi.fn().mockRejectedValue(refused(503, 'DRIVE_UPLOAD_BUSY', '1'));
  await expect(retry(busy)).rejects.toThrow('refused');
  expect(busy).toHaveBeenCalledTimes(6);
  await expect(other).resolves.toBe('sent');
  expect(onWait).toHaveBeenCalledWith(now + 1250);
});
