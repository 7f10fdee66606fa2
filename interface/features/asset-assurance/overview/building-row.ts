/*
 * Turns the readiness of one building into the cells of a table row. The constructor keeps only
 * references; links and wording are made when a getter is read, and again at each reading, so a
 * row that nobody looks at costs next to nothing. Cells with a component carry their plain text
 * beside its props.
 */
import type { BuildingReadiness } from '#contract/asset-assurance.ts';
import { portfolioAddresses } from '../addresses.ts';
import DocumentReview from '../properties/DocumentReview.svelte';
import { processedText, reviewText } from '../properties/property-rows.ts';
import BuildingLink from './BuildingLink.svelte';

/** A building in the list below the map. Of ten thousand only those in sight need their words. */
export class BuildingRow {
  readonly id: string;
  readonly #portfolioId: string;
  readonly #building: BuildingReadiness;

  constructor(portfolioId: string, building: BuildingReadiness) {
    this.id = building.id;
    this.#portfolioId = portfolioId;
    this.#building = building;
  }

  get property() {
    // The building's id goes into the address as `entity`, so the link names this building among
    // the properties of the portfolio.
    const href = portfolioAddresses.properties(this.#portfolioId, { entity: this.id });
    return { component: BuildingLink, text: this.#building.display_name, props: { href } };
  }
  get city() {
    return this.#building.city;
  }
  get documentation() {
    return processedText(this.#building);
  }
  get state() {
    return {
      component: DocumentReview,
      text: reviewText(this.#building),
      props: { portfolioId: this.#portfolioId, readiness: this.#building }
    };
  }
}
