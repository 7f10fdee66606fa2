import { catalogueKeyOf } from '#documents/property/types.ts';
import type { DocumentKeypoint, PortfolioDocumentType } from '#contract/assurance-settings.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { foldText } from '#domain/search-text.ts';

const longest = 50;

/** "Zapisnik o predaji" is "zapisnik_o_predaji". */
const written = (name: string) =>
  foldText(name)
    .replaceAll(/[^a-z0-9]+/g, '_')
    .slice(0, longest)
    .replaceAll(/^_+|_+$/g, '');

function free(key: string, taken: readonly string[]) {
  if (!taken.includes(key)) return key;
  for (let number = 2; ; number += 1) if (!taken.includes(`${key}_${number}`)) return `${key}_${number}`;
}

/**
 * By its key a type is known for good: to its values, its requirements and its renewals. One that the catalogue has,
 * too, takes the key from there, so that what asks for such a paper finds it.
 */
export const keyForType = (type: PortfolioDocumentType, others: readonly PortfolioDocumentType[]) =>
  free(
    catalogueKeyOf(type) ?? (written(type.name) || 'type'),
    others.map(({ key }) => key)
  );

/** Fields that papers about property have, whichever their type. */
const knownFields: { key: string; name: PlainMessageKey; data_type: DocumentKeypoint['data_type'] }[] = [
  { key: 'valid_from', name: 'propertyPapers.fields.valid_from', data_type: 'date' },
  { key: 'valid_until', name: 'propertyPapers.fields.valid_until', data_type: 'date' },
  { key: 'issued', name: 'propertyPapers.fields.issued', data_type: 'date' },
  { key: 'inspected', name: 'propertyPapers.fields.inspected', data_type: 'date' },
  { key: 'next_inspection', name: 'propertyPapers.fields.next_inspection', data_type: 'date' },
  { key: 'handed_over', name: 'propertyPapers.fields.handed_over', data_type: 'date' },
  { key: 'coverage', name: 'propertyPapers.fields.coverage', data_type: 'string' },
  { key: 'number', name: 'propertyPapers.fields.number', data_type: 'string' }
];

/** What a field gets by its name: "Važi do" is the date "valid_until" in every type. */
export function describeField(field: DocumentKeypoint, others: readonly DocumentKeypoint[]) {
  const known = knownFields.find(({ name }) => written(translate(name)) === written(field.label));
  return {
    key: free(
      known?.key ?? (written(field.label) || 'field'),
      others.map(({ key }) => key)
    ),
    data_type: known?.data_type ?? field.data_type
  };
}
