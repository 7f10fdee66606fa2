/*
 * Feeds a select with a portfolio's entities, searched on the server as the user types. Answers
 * are narrowed to those in use, then shaped into options with a hint.
 */
import type { EntityType, PortfolioEntity } from '#contract/asset-assurance.ts';
import { RemoteSearch } from '#components/select/remote-search.svelte.ts';
import { translate } from '#core/language.svelte.ts';
import { assetAssuranceClient } from './client.ts';
import { isInUse } from './properties/property-rows.ts';

/**
 * Limits the server's answer before isInUse filters it, so fewer options may remain.
 */
const mostFound = 50;

export const entityTypeName = (type: EntityType) => translate(`assetAssurance.hierarchy.types.${type}`);

/**
 * Without an address the hint is the type name alone, with no trailing comma.
 */
const entityOption = (entity: Pick<PortfolioEntity, 'id' | 'display_name' | 'entity_type' | 'address'>) => ({
  value: entity.id,
  label: entity.display_name,
  hint: [entityTypeName(entity.entity_type), entity.address].filter(Boolean).join(', ')
});

/** Finds places that are in use, for a select; without a type, all of them. */
export const searchEntities = (portfolioId: string, type?: EntityType) =>
  new RemoteSearch<PortfolioEntity>({
    search: async (search, signal) => {
      // Text of blanks alone is sent as undefined, so no search term applies.
      const options = { entity_type: type, search: search.trim() || undefined, limit: mostFound, signal };
      return (await assetAssuranceClient.entities(portfolioId, options)).items.filter(isInUse);
    },
    toOption: entityOption,
    errorText: () => translate('assetAssurance.errors.unavailable')
  });
