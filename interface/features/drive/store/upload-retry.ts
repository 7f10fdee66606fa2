import { isAxiosError } from 'axios';
import { headerOf } from '#core/diagnostics.ts';

/** What the service answers to who asks too often. */
const rateLimitCodes = new Set(['RATE_LIMITED', 'TOO_MANY_REQUESTS', 'TOO_MANY_TRIES']);
/** Whoever is told to wait longer is better told so than kept waiting. */
const longestWait = 10 * 60_000;

/** How many milliseconds a busy service asks to wait; nothing for other failures. */
export function uploadRetryDelay(error: unknown, now = Date.now()) {
  const answer = isAxiosError<{ code?: string } | undefined>(error) ? error.response : undefined;
  const code = answer?.data?.code ?? '';
  const isLimited = answer?.status === 429 && rateLimitCodes.has(code);
  const isBusy = answer?.status === 503 && code === 'DRIVE_UPLOAD_BUSY';
  if (!isLimited && !isBusy) return undefined;

  const wish = headerOf(answer, 'retry-after') || headerOf(answer, 'Retry-After');
  const asked = /^\d+(\.\d+)?$/.test(wish) ? Number(wish) * 1000 : Date.parse(wish) - now;
  const delay = asked >= 0 ? asked : isLimited ? 60_000 : 2000;
  return delay > longestWait ? undefined : Math.max(Math.ceil(delay), 1000) + 250;
}

type Run = {
  signal?: AbortSignal;
  onWait?: (until: number) => void;
  onResume?: () => void;
};

/** Repeats what a busy service turned away. One wait holds for all: a second upload would be turned away too. */
export function createUploadRetry({ now = Date.now, wait = pause, maxRetries = 5 } = {}) {
  let waitUntil = 0;
  return async function run<Answer>(request: () => Promise<Answer>, { signal, onWait, onResume }: Run = {}) {
    for (let retries = 0; ; retries += 1) {
      signal?.throwIfAborted();
      while (waitUntil > now()) {
        onWait?.(waitUntil);
        await wait(waitUntil - now(), signal);
        signal?.throwIfAborted();
      }
      onResume?.();
      try {
        return await request();
      } catch (error) {
        signal?.throwIfAborted();
        const delay = retries < maxRetries ? uploadRetryDelay(error, now()) : undefined;
        if (delay === undefined) throw error;
        waitUntil = Math.max(waitUntil, now() + delay);
      }
    }
  };
}

/** Ends early when the signal does; whoever waits looks at it himself. */
export function pause(milliseconds: number, signal?: AbortSignal) {
  return new Promise<void>((resolve) => {
    const end = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', end);
      resolve();
    };
    const timer = setTimeout(end, milliseconds);
    signal?.addEventListener('abort', end);
    if (signal?.aborted) end();
  });
}

type Waiting = { paused: boolean; resumable: boolean };

/** Whether an upload may go on; false when the network wasn't back in time. */
export async function waitForOnline(entry: Waiting, limit = 30_000) {
  if (globalThis.navigator?.onLine !== false) return true;
  entry.paused = true;
  entry.resumable = true;
  const isBack = await new Promise<boolean>((resolve) => {
    const end = (isOnline: boolean) => {
      clearTimeout(timer);
      globalThis.removeEventListener('online', online);
      resolve(isOnline);
    };
    const online = () => end(true);
    const timer = setTimeout(() => end(false), limit);
    globalThis.addEventListener('online', online);
  });
  entry.paused = false;
  return isBack;
}
