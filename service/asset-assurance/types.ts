import type { FieldDataType } from '#contract/assurance-values.ts';
import type { DocumentKeypoint } from '#contract/assurance-settings.ts';
import type { Language } from '#contract/shapes.ts';
import { catalogue, type CatalogueKey } from '#documents/property/catalogue.ts';
import { requirementCatalogue } from '#domain/property-requirements.ts';
import papers from '../../interface/messages/propertyPapers.json' with { type: 'json' };
import { userIdOf, type Caller } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { languageOf } from '../core/language.ts';
import { configurationOf, type PortfolioRow } from './store.ts';

type Texts = Record<string, Record<Language, string>>;

/** What a caller's lists call kinds of papers and their fields. */
export function wordsFor(db: Database, caller: Caller, portfolio: PortfolioRow) {
  const userId = userIdOf(caller);
  const language = userId ? languageOf(db, userId) : 'en';
  const types = configurationOf(portfolio).document_types;
  const say = (texts: Texts, key: string) => texts[key]?.[language];
  const typeName = (key: string) =>
    types.find((type) => type.key === key)?.name ?? say(papers.types, key) ?? '';
  return {
    typeName,
    /** "insurance.valid_until" is "Polisa osiguranja: važi do"; a lease's and a property's own fields stand alone. */
    field(fieldKey: string): { name: string; label: string; data_type: FieldDataType; required: boolean } {
      const [typeKey = '', key = ''] = fieldKey.split('.');
      const point = types.find((type) => type.key === typeKey)?.keypoints.find((one) => one.key === key);
      const name = point?.label ?? say(papers.fields, key) ?? key;
      const stands = typeKey === 'lease' || typeKey === 'property';
      return {
        name,
        label: stands
          ? name
          : `${typeName(typeKey) || typeKey}: ${name.charAt(0).toLowerCase()}${name.slice(1)}`,
        data_type: point?.data_type ?? dataTypeOf(fieldKey),
        required: point?.required ?? false
      };
    }
  };
}

export type Words = ReturnType<typeof wordsFor>;

/** Of fields that belong to no kind of the portfolio's own. */
function dataTypeOf(fieldKey: string): FieldDataType {
  const [typeKey, key] = fieldKey.split('.');
  const field = catalogue[typeKey as CatalogueKey]?.fields.find((one) => one.key === key);
  return (
    field?.data_type ??
    requirementCatalogue.find((entry) => entry.field_key === fieldKey)?.data_type ??
    ('string' satisfies DocumentKeypoint['data_type'])
  );
}

/** What is always known of a place, whether or not a paper tells it. */
export const leaseFields = [
  'lease.tenant',
  'lease.start',
  'lease.end',
  'lease.rent',
  'lease.deposit'
] as const;
