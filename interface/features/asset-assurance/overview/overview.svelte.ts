/*
 * Loads the three parts of a portfolio's home side by side and can have the portfolio checked
 * anew. Each part keeps its own value and catches its own failure, so one that fails neither
 * rejects the common `load` nor holds up the others. `check` tells the end of its work by a
 * changed `checked_at` and takes the earlier one from the summary, so the summary has to be loaded
 * first. It leaves the loaded parts as they are; showing new figures takes another `load`. `stop`
 * ends the waiting for good, as its controller is never renewed.
 */
import type { getPortfolioOverview } from '#contract/asset-assurance.ts';
import type { Answer } from '#contract/endpoint.ts';
import type { SourceSummary } from '#contract/assurance-documents.ts';
import type { Rulebook } from '#contract/assurance-rulebooks.ts';
import { reportFailure } from '#core/failures.ts';
import { assetAssuranceClient } from '../client.ts';

/** Something that the dashboard shows in a place of its own, and that may fail there alone. */
class Part<Value> {
  value = $state.raw<Value>();
  isLoading = $state(false);
  hasFailed = $state(false);
  readonly #ask: (signal: AbortSignal) => Promise<Value>;

  constructor(ask: (signal: AbortSignal) => Promise<Value>) {
    this.#ask = ask;
  }

  /**
   * After an abort nothing is written, not even `isLoading`, which may belong to a newer call by
   * then. A failure leaves the earlier value in place beside `hasFailed`.
   */
  async load(signal: AbortSignal) {
    this.isLoading = true;
    try {
      const value = await this.#ask(signal);
      if (signal.aborted) return;
      [this.value, this.hasFailed] = [value, false];
    } catch {
      if (signal.aborted) return;
      this.hasFailed = true;
    }
    this.isLoading = false;
  }
}

const checkPause = 1500;
const longestCheck = 60_000;

/** What the home of a portfolio tells. */
export class PortfolioOverview {
  readonly summary: Part<Answer<typeof getPortfolioOverview>>;
  readonly sources: Part<SourceSummary>;
  readonly rulebooks: Part<Rulebook[]>;
  isChecking = $state(false);

  readonly #portfolioId: string;
  readonly #life = new AbortController();

  constructor(portfolioId: string) {
    this.#portfolioId = portfolioId;
    this.summary = new Part((signal) => assetAssuranceClient.overview(portfolioId, { signal }));
    // Only the summary is used, so a single item is asked for.
    this.sources = new Part(
      async (signal) =>
        (await assetAssuranceClient.sourceInventory(portfolioId, { limit: 1, signal })).summary
    );
    this.rulebooks = new Part(async (signal) => (await assetAssuranceClient.rulebooks({ signal })).items);
  }

  load = (signal: AbortSignal) =>
    Promise.all([this.summary.load(signal), this.sources.load(signal), this.rulebooks.load(signal)]);

  /**
   * Has the folder looked through and all requirements compared. Answers whether that has ended; a large portfolio goes on
   * without anybody waiting.
   */
  async check() {
    // A second call during a check answers false at once and starts nothing.
    if (this.isChecking) return false;
    const { signal } = this.#life;
    const before = this.summary.value?.snapshot.checked_at;
    this.isChecking = true;
    try {
      await assetAssuranceClient.check(this.#portfolioId);
      // The minute counts from the answer to the request, not from the click. With pauses of 1.5
      // seconds that makes 40 looks at most, fewer as the calls themselves take time.
      const end = Date.now() + longestCheck;
      while (Date.now() < end && !signal.aborted) {
        await new Promise((resolve) => setTimeout(resolve, checkPause));
        const { checked_at: at } = await assetAssuranceClient.snapshot(this.#portfolioId, { signal });
        if (at !== before) return true;
      }
    } catch (error) {
      reportFailure(error);
    } finally {
      this.isChecking = false;
    }
    return false;
  }

  stop() {
    this.#life.abort();
  }
}
