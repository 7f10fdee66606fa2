import { canLieIn } from '#domain/property-places.ts';
import type { EntityTreePage, PortfolioEntity } from '#contract/asset-assurance.ts';
import { codeOf, failureReason } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { listsFollow } from '#core/lists-follow.ts';
import { Operation } from '#core/operation.ts';
import { assetAssuranceClient } from '../client.ts';
import { mapAssetAssuranceError } from '../failures.ts';

const perPart = 200;
const nothing: EntityTreePage = { entity: null, items: [], path: [], next_cursor: '' };

/** Goes through the portfolio for a new parent of one place, and moves it there. */
export class Move {
  page = $state.raw<EntityTreePage>(nothing);
  isLoading = $state(false);
  isLoadingMore = $state(false);
  isSaving = $state(false);
  error = $state('');
  /** Why it wasn't moved. */
  fault = $state('');
  target = $state.raw<PortfolioEntity>();

  /** As the service has it now: somebody else may move it while the user looks around. */
  #moved = $state.raw() as PortfolioEntity;
  readonly #portfolioId: string;
  #operation = new Operation<string>();
  #request?: AbortController;

  constructor(portfolioId: string, moved: PortfolioEntity) {
    this.#portfolioId = portfolioId;
    this.#moved = moved;
  }

  /** Neither itself, in which nothing could be found again, nor what can't hold it. */
  readonly candidates = $derived(
    this.page.items.filter(
      (item) =>
        item.id !== this.#moved.id &&
        item.status === 'active' &&
        canLieIn(this.#moved.entity_type, item.entity_type)
    )
  );

  isHere = ({ id }: PortfolioEntity) => id === this.#moved.parent_id;

  async browse(parentId = '', { append = false } = {}) {
    this.#request?.abort();
    const { signal } = (this.#request = new AbortController());
    const cursor = append ? this.page.next_cursor : '';
    if (!append) this.target = undefined;
    this.isLoading = !append;
    this.isLoadingMore = append;
    this.error = '';
    try {
      const options = { parent_id: parentId || undefined, cursor, limit: perPart, signal };
      const answer = await assetAssuranceClient.entityTree(this.#portfolioId, options);
      if (signal.aborted) return;
      this.page = append ? { ...answer, items: [...this.page.items, ...answer.items] } : answer;
    } catch (error) {
      if (signal.aborted) return;
      this.error = translate(mapAssetAssuranceError(error));
    }
    this.isLoading = this.isLoadingMore = false;
  }

  again = () => this.browse(this.page.entity?.id);
  loadMore = () => this.browse(this.page.entity?.id, { append: true });

  /** Answers whether it lies where the user wants it; `follow` then loads the pages that show it. */
  async save(follow: () => Promise<unknown>) {
    const { target } = this;
    if (!target || this.isSaving) return;
    this.isSaving = true;
    this.fault = '';
    try {
      await this.#operation.send(target.id, (parent_id, operationId) =>
        assetAssuranceClient.moveEntity(
          this.#portfolioId,
          this.#moved.id,
          { parent_id, expected_version: this.#moved.version },
          operationId
        )
      );
      await listsFollow(follow());
      return true;
    } catch (error) {
      this.fault =
        codeOf(error) === 'VERSION_CONFLICT'
          ? await this.#lookAgain()
          : failureReason(error, {
              WRONG_PARENT: 'assetAssurance.hierarchy.reparent.wrongPlace',
              PARENT_ARCHIVED: 'assetAssurance.hierarchy.reparent.wrongPlace'
            });
    } finally {
      this.isSaving = false;
    }
  }

  /** Says where it lies by now. The user's next try counts. */
  async #lookAgain() {
    try {
      const { entity, path } = await assetAssuranceClient.entityDossier(this.#portfolioId, this.#moved.id, {
        limit: 1
      });
      this.#moved = entity;
      const place = path.at(-1)?.display_name ?? '';
      return translate('assetAssurance.hierarchy.reparent.changed', { values: { place } });
    } catch (error) {
      return translate(mapAssetAssuranceError(error));
    }
  }

  stop() {
    this.#request?.abort();
  }
}
