import type {
  ConfigurationContent,
  PortfolioDocumentType,
  ProcessingPolicy
} from '#contract/assurance-settings.ts';
import { typeTemplates } from '#domain/property-types.ts';
import papers from '../../interface/messages/propertyPapers.json' with { type: 'json' };
import type { Database } from '../core/database.ts';
import { companyLanguageOf } from '../core/language.ts';

/** A new portfolio knows insurance policies and energy certificates, in the words of its company. */
export function firstConfiguration(db: Database, companyId: string): ConfigurationContent {
  const language = companyLanguageOf(db, companyId);
  const { name } = db.one<{ name: string }>('SELECT name FROM companies WHERE id = :companyId', {
    companyId
  })!;
  const types = typeTemplates.map((template): PortfolioDocumentType => ({
    ...template,
    name: papers.types[template.key][language],
    retired: false,
    renewal_mode: 'automatic',
    keypoints: template.keypoints.map((point) => ({
      ...point,
      label: papers.fields[point.key][language],
      required: true
    }))
  }));
  return { legal_entities: [name], document_types: types };
}

export const usualPolicy: Omit<ProcessingPolicy, 'version'> = {
  is_automatic: true,
  type_threshold: 0.5,
  link_threshold: 0.5,
  value_threshold: 0.5,
  file_kinds: ['pdf', 'office', 'image', 'mail'],
  reads_scans: true
};
