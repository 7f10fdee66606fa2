import { failureReason } from '#core/failures.ts';

export type IntakeResults = { success: number; failed: number; errors: { name: string; error: string }[] };

/** Why a file can't go there, in words for the user. */
export class Unfit extends Error {}

/** Takes files into the archive one by one. One that fails holds up no other, and is answered to be tried again. */
export class IntakeRun {
  progress = $state({ current: 0, total: 0, currentName: '' });
  results = $state<IntakeResults>({ success: 0, failed: 0, errors: [] });
  isRunning = $state(false);

  async start<Item>(items: Item[], nameOf: (item: Item) => string, work: (item: Item) => Promise<unknown>) {
    this.isRunning = true;
    this.results = { success: 0, failed: 0, errors: [] };
    this.progress = { current: 0, total: items.length, currentName: '' };
    const failed: Item[] = [];
    for (const item of items) {
      this.progress.currentName = nameOf(item);
      try {
        await work(item);
        this.results.success += 1;
      } catch (error) {
        failed.push(item);
        this.results.failed += 1;
        this.results.errors.push({
          name: nameOf(item),
          error: error instanceof Unfit ? error.message : failureReason(error)
        });
      }
      this.progress.current += 1;
    }
    this.isRunning = false;
    return failed;
  }
}
