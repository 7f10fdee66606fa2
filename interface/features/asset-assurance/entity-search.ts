import type { EntityType, PortfolioEntity } from '#contract/asset-assurance.ts';
import { RemoteSearch } from '#components/select/remote-search.svelte.ts';
import { translate } from '#core/language.svelte.ts';
import { assetAssuranceClient } from './client.ts';

const mostFound = 50;

export const entityTypeName = (type: EntityType) => translate(`assetAssurance.hierarchy.types.${type}`);

const entityOption = (entity: Pick<PortfolioEntity, 'id' | 'display_name' | 'entity_type' | 'address'>) => ({
  value: entity.id,
  label: entity.display_name,
  hint: [entityTypeName(entity.entity_type), entity.address].filter(Boolean).join(', ')
});

/** Finds places of a portfolio for a select; without a type, all of them. */
export const searchEntities = (portfolioId: string, type?: EntityType) =>
  new RemoteSearch<PortfolioEntity>({
    search: async (search, signal) => {
      const options = { entity_type: type, search: search.trim() || undefined, limit: mostFound, signal };
      return (await assetAssuranceClient.entities(portfolioId, options)).items;
    },
    toOption: entityOption,
    errorText: () => translate('assetAssurance.errors.unavailable')
  });
