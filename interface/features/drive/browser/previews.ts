import { getDriveThumbnail } from '#contract/drive-files.ts';
import { apiClient } from '#core/http.ts';
import { pause } from '../store/upload-retry.ts';

/** What the user asks for himself must not wait behind pictures. */
const atOnce = 3;
/** Tiles that only fly past are never asked for. */
const restTime = 150;
const pendingPauses = [1500, 3000, 5000, 10_000, 20_000, 40_000];

let running = 0;
const waiting: (() => void)[] = [];

async function inTurn<Answer>(signal: AbortSignal, work: () => Promise<Answer>) {
  if (running < atOnce) running += 1;
  else await new Promise<void>((resolve) => waiting.push(resolve));
  try {
    signal.throwIfAborted();
    return await work();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else running -= 1;
  }
}

/** A picture of a file's content; nothing where there is none, or where it would take too long. */
export async function loadPreview(nodeId: string, revision: number, signal: AbortSignal) {
  await pause(restTime, signal);
  for (const delay of pendingPauses) {
    try {
      const picture = await inTurn(signal, () =>
        apiClient.call(getDriveThumbnail, {
          params: { nodeId },
          query: { revision },
          signal,
          skipErrorReportPrompt: true
        })
      );
      if (picture.size > 0) return picture;
    } catch {
      return undefined;
    }
    await pause(delay, signal);
  }
  return undefined;
}
