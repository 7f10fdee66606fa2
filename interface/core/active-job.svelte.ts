/** The one long job of the service that the workspace bar follows, from page to page. */
class ActiveJobStore {
  activeJobId = $state<string | null>(null);
  activeJobType = $state<string | null>(null);

  startJob(id: string, type?: string | null) {
    this.activeJobId = id;
    this.activeJobType = type ?? null;
  }

  clearJob() {
    this.activeJobId = null;
    this.activeJobType = null;
  }

  reset = () => this.clearJob();
  hasActiveJob = () => this.activeJobId !== null;
  getActiveJobId = () => this.activeJobId;
}

export const activeJobStore = new ActiveJobStore();
