import type { BuildingReadiness } from '#contract/asset-assurance.ts';
import { assetAssuranceClient } from '../client.ts';

/** How far the papers of each building are. The list of buildings stands without it. */
export class PortfolioReadiness {
  /** None before the first answer. A building that is no longer in use has no entry. */
  buildings = $state.raw<ReadonlyMap<string, BuildingReadiness>>();
  hasFailed = $state(false);
  isLoading = $state(false);

  readonly #portfolioId: string;

  constructor(portfolioId: string) {
    this.#portfolioId = portfolioId;
  }

  async load(signal: AbortSignal) {
    this.hasFailed = false;
    this.isLoading = true;
    try {
      const { building_readiness: buildings } = await assetAssuranceClient.overview(this.#portfolioId, {
        signal
      });
      if (signal.aborted) return;
      this.buildings = new Map(buildings.map((one) => [one.id, one]));
    } catch {
      if (signal.aborted) return;
      // What was counted before may be wrong by now, and a wrong figure is worse than none.
      this.buildings = undefined;
      this.hasFailed = true;
    }
    this.isLoading = false;
  }
}
