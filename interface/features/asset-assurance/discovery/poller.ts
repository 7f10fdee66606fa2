import type { DiscoveryStatus } from '#contract/assurance-documents.ts';
import { isCancelled } from '#core/failures.ts';

const pauses = { idle: 15_000, working: 5000, failed: 10_000 };

type Options = {
  fetchStatus: (signal: AbortSignal) => Promise<DiscoveryStatus>;
  /** Hears every answer. */
  onStatus: (status: DiscoveryStatus) => void;
  /** Hears of changes alone. Who answers false couldn't follow, and is told again soon. */
  onChange?: (status: DiscoveryStatus) => unknown;
  onError: (error: unknown) => void;
  /** Whether the page still shows the same portfolio. */
  isCurrent?: () => boolean;
  isVisible?: () => boolean;
  setTimer?: (run: () => void, delay: number) => unknown;
  clearTimer?: (timer: unknown) => void;
};

/** Keeps what is known of the discovery fresh: quickly while it works, slowly otherwise, and never for a hidden page. */
export function createDiscoveryPoller({
  fetchStatus,
  onStatus,
  onChange,
  onError,
  isCurrent = () => true,
  isVisible = () => true,
  setTimer = (run, delay) => setTimeout(run, delay),
  clearTimer = (timer) => clearTimeout(timer as number)
}: Options) {
  let isStopped = false;
  let timer: unknown;
  let running: AbortController | undefined;
  let accepted: string | undefined;
  const isOver = () => isStopped || !isCurrent();

  async function ask(signal: AbortSignal) {
    const status = await fetchStatus(signal);
    if (isOver()) return pauses.idle;
    onStatus(status);
    const signature = signatureOf(status);
    if (signature !== accepted) {
      if ((await onChange?.(status)) === false) return pauses.working;
      accepted = signature;
    }
    return isWorking(status) ? pauses.working : pauses.idle;
  }

  async function refresh() {
    if (running || isOver()) return;
    clearTimer(timer);
    let pause = pauses.idle;
    if (isVisible()) {
      running = new AbortController();
      try {
        pause = await ask(running.signal);
      } catch (error) {
        pause = pauses.failed;
        if (!isOver() && !isCancelled(error)) onError(error);
      }
      running = undefined;
    }
    if (!isOver()) timer = setTimer(() => void refresh(), pause);
  }

  return {
    refresh,
    stop() {
      isStopped = true;
      clearTimer(timer);
      running?.abort();
    }
  };
}

export const isWorking = ({ last_job: job, counts }: DiscoveryStatus) =>
  job?.status === 'pending' ||
  job?.status === 'running' ||
  counts.files_processing > 0 ||
  counts.files_pending_recognition > 0;

/** Equal for answers that tell the same, in whichever order. */
const signatureOf = ({ document_scope: scope, folder, counts, last_job: job }: DiscoveryStatus) =>
  JSON.stringify([
    scope,
    folder?.id,
    Object.entries(counts).sort(([one], [other]) => (one < other ? -1 : 1)),
    ...[job?.id, job?.status, job?.created_at, job?.completed_at, job?.result]
  ]);
