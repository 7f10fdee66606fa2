import type { EntityTreePage } from '#contract/asset-assurance.ts';
import type { EntityDossier } from '#contract/assurance-values.ts';
import { translate } from '#core/language.svelte.ts';
import { assetAssuranceClient } from '../client.ts';
import { mapAssetAssuranceError } from '../failures.ts';
import { collectCursorPages } from '../pages.ts';

/** All buildings come at once; what lies in one comes in parts. */
const perCall = 500;
const childrenPerPart = 100;
const nothing: EntityTreePage = { entity: null, items: [], path: [], next_cursor: '' };

/** The places of a portfolio as the user goes through them: all buildings, or one place and what lies in it. */
export class PropertyHierarchy {
  /** The opened place; "" at the top. */
  openedId = $state('');
  tree = $state.raw<EntityTreePage>(nothing);
  /** Whose places `tree` holds; none before the first answer. */
  shownId = $state<string>();
  isLoading = $state(true);
  isLoadingMore = $state(false);
  isRefreshing = $state(false);
  error = $state('');
  /** Rises with each answer: the lists beside it load again, too. */
  revision = $state(0);

  dossier = $state.raw<EntityDossier>();
  isDossierLoading = $state(false);
  dossierError = $state('');

  readonly #portfolioId: string;
  #request?: AbortController;
  #dossierRequest?: AbortController;

  constructor(portfolioId: string) {
    this.#portfolioId = portfolioId;
  }

  /** Goes to a place. What was shown before never stands under its name. */
  open(entityId: string) {
    this.openedId = entityId;
    this.dossier = undefined;
    return Promise.all([this.load(), this.loadDossier()]);
  }

  /** After a change: what is shown stays until the answers are there. */
  refresh = () => Promise.all([this.load({ silent: true }), this.loadDossier()]);
  loadMore = () => this.load({ reset: false });

  async load({ reset = true, silent = false } = {}) {
    const signal = (this.#request = restart(this.#request)).signal;
    const [id, from] = [this.openedId, reset ? '' : this.tree.next_cursor];
    this.isLoading = reset && (!silent || this.isLoading);
    this.isLoadingMore = !reset;
    this.isRefreshing = true;
    this.error = '';
    try {
      const answer = id ? await this.#askChildren(id, from, signal) : await this.#askBuildings(signal);
      if (signal.aborted) return;
      this.tree = reset ? answer : { ...answer, items: [...this.tree.items, ...answer.items] };
      this.shownId = id;
      this.revision += 1;
    } catch (error) {
      if (signal.aborted) return;
      this.error = translate(mapAssetAssuranceError(error));
    }
    this.isLoading = this.isLoadingMore = this.isRefreshing = false;
  }

  #askChildren(parentId: string, cursor: string, signal: AbortSignal) {
    const options = { parent_id: parentId, cursor, limit: childrenPerPart, signal };
    return assetAssuranceClient.entityTree(this.#portfolioId, options);
  }

  async #askBuildings(signal: AbortSignal): Promise<EntityTreePage> {
    return { ...nothing, items: await collectBuildings(this.#portfolioId, signal) };
  }

  loadDossier = async () => {
    const { signal } = (this.#dossierRequest = restart(this.#dossierRequest));
    this.dossierError = '';
    this.isDossierLoading = Boolean(this.openedId);
    if (!this.openedId) return;
    try {
      const answer = await assetAssuranceClient.entityDossier(this.#portfolioId, this.openedId, {
        limit: 100,
        signal
      });
      if (signal.aborted) return;
      this.dossier = answer;
    } catch (error) {
      if (signal.aborted) return;
      this.dossierError = translate(mapAssetAssuranceError(error));
    }
    this.isDossierLoading = false;
  };

  stop() {
    this.#request?.abort();
    this.#dossierRequest?.abort();
  }
}

const collectBuildings = (portfolioId: string, signal: AbortSignal) =>
  collectCursorPages(
    (cursor) =>
      assetAssuranceClient.entities(portfolioId, { entity_type: 'building', cursor, limit: perCall, signal }),
    { signal }
  );

/** Only the answer to the last question counts. */
function restart(request: AbortController | undefined) {
  request?.abort();
  return new AbortController();
}
