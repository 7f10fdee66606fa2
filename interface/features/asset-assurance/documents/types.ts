import { catalogue, type CatalogueKey } from '#documents/property/catalogue.ts';
import { translate } from '#core/language.svelte.ts';
import { assetAssuranceClient } from '../client.ts';

/** What a portfolio's papers can be: its own kinds, and those that the system knows by itself. */
export async function listPaperTypes(portfolioId: string, signal?: AbortSignal) {
  const { document_types: own } = await assetAssuranceClient.portfolioConfiguration(portfolioId, { signal });
  const others = (Object.keys(catalogue) as CatalogueKey[]).filter(
    (key) => !own.some((type) => type.key === key)
  );
  return [
    ...own.filter((type) => !type.retired).map(({ key, name }) => ({ value: key, label: name })),
    ...others.map((key) => ({ value: key as string, label: translate(`propertyPapers.types.${key}`) }))
  ].toSorted((one, other) => one.label.localeCompare(other.label));
}
