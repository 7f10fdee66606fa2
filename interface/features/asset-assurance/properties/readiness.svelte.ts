import type { BuildingReadiness, PortfolioSnapshot } from '#contract/asset-assurance.ts';
import { assetAssuranceClient } from '../client.ts';

/** How far the papers of each building are. The list of buildings stands without it. */
export class PortfolioReadiness {
  /** None before the first answer. A building that is no longer in use has no entry. */
  buildings = $state.raw<ReadonlyMap<string, BuildingReadiness>>();
  snapshot = $state.raw<PortfolioSnapshot>();
  /** Where the map's pictures come from; "" for none. */
  mapTiles = $state<string>();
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
      const answer = await assetAssuranceClient.overview(this.#portfolioId, { signal });
      if (signal.aborted) return;
      this.buildings = new Map(answer.building_readiness.map((one) => [one.entity_id, one]));
      this.snapshot = answer.snapshot;
      this.mapTiles = answer.map_tiles;
    } catch {
      if (signal.aborted) return;
      // What was counted before may be wrong by now, and a wrong figure is worse than none.
      this.buildings = undefined;
      this.hasFailed = true;
    }
    this.isLoading = false;
  }
}
