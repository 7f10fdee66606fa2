import { getJob, stopJob, type Job } from '#contract/jobs.ts';
import { activeJobStore } from '#core/active-job.svelte.ts';
import { appEventBus } from '#core/app-events.svelte.ts';
import { apiClient } from '#core/http.ts';
import { translate, translateAny } from '#core/language.svelte.ts';

const pause = 1500;
const openStates: Job['status'][] = ['queued', 'running', 'cancelling'];

/** The job that the workspace bar follows, asked again and again until it is over. */
export class FollowedJob {
  current = $state.raw<Job>();
  /** A stop was asked for: unless that fails, the job ends and can't be stopped again. */
  cancelling = $state(false);
  cancelError = $state(false);

  readonly isOver = $derived(this.current !== undefined && !openStates.includes(this.current.status));
  readonly title = $derived(
    translateAny(`workspaceBar.types.${activeJobStore.activeJobType ?? this.current?.type}`, {
      default: translate('workspaceBar.job')
    })
  );

  async follow(jobId: string | null, signal: AbortSignal) {
    this.current = undefined;
    this.cancelling = false;
    this.cancelError = false;
    while (jobId && !signal.aborted && !this.isOver) {
      try {
        this.current = await apiClient.call(getJob, { params: { jobId }, signal });
        if (this.isOver) appEventBus.publish('job:finished', { type: this.current.type });
      } catch (error) {
        if (signal.aborted) return;
        // A job that is gone has nothing more to say; any other failure may pass.
        if ((error as { response?: { status: number } }).response?.status === 404)
          return activeJobStore.clearJob();
      }
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }

  async stop() {
    if (!this.current || this.cancelling) return;
    const { id: jobId } = this.current;
    this.cancelling = true;
    this.cancelError = false;
    try {
      await apiClient.call(stopJob, { params: { jobId } });
    } catch {
      // Meanwhile another job may be followed.
      if (this.current?.id !== jobId) return;
      this.cancelling = false;
      this.cancelError = true;
    }
  }
}
