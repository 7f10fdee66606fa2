import type { EntityType } from './property-places.ts';

/** What a checklist can ask for without anybody having to describe it. */
export type CatalogueRequirement = {
  key: string;
  kind: 'document' | 'date' | 'value';
  /** The kind of paper that proves it; "" for a value that people enter. */
  document_category: string;
  /** "insurance.valid_until": the paper's kind and its field. */
  field_key: string;
  data_type: 'string' | 'date' | 'integer' | 'decimal' | 'boolean' | 'money';
  entity_types: EntityType[];
  deadline_obligation_type: '' | 'renewal' | 'inspection' | 'expiry';
  expiry_warning_days: number | null;
  /** Without it the property may not be let, sold or pledged. */
  isBlocking?: true;
};

const building: EntityType[] = ['building'];
const lease: EntityType[] = ['lease'];

const paper = (key: string, entityTypes = building) => ({
  key,
  kind: 'document' as const,
  document_category: key,
  field_key: '',
  data_type: 'string' as const,
  entity_types: entityTypes,
  deadline_obligation_type: '' as const,
  expiry_warning_days: null
});
/** A paper that ends, and is wanted anew before that. */
const lasting = (
  key: string,
  field: string,
  obligation: CatalogueRequirement['deadline_obligation_type'],
  days: number
) => ({
  ...paper(key),
  field_key: `${key}.${field}`,
  data_type: 'date' as const,
  deadline_obligation_type: obligation,
  expiry_warning_days: days
});
const value = (
  key: string,
  fieldKey: string,
  dataType: CatalogueRequirement['data_type'],
  entityTypes: EntityType[]
) => ({
  ...paper(key, entityTypes),
  kind: 'value' as const,
  document_category: '',
  field_key: fieldKey,
  data_type: dataType
});

export const requirementCatalogue: readonly CatalogueRequirement[] = [
  { ...lasting('insurance', 'valid_until', 'renewal', 30), isBlocking: true },
  lasting('energy', 'valid_until', 'renewal', 60),
  { ...paper('occupancy_permit'), isBlocking: true },
  paper('building_permit'),
  paper('land_register'),
  paper('lease', lease),
  lasting('fire_inspection', 'next_inspection', 'inspection', 14),
  lasting('lift_inspection', 'next_inspection', 'inspection', 14),
  lasting('electrical_inspection', 'next_inspection', 'inspection', 30),
  lasting('heating_inspection', 'next_inspection', 'inspection', 30),
  {
    ...value('lease_end', 'lease.end', 'date', lease),
    kind: 'date',
    deadline_obligation_type: 'expiry',
    expiry_warning_days: 90
  },
  value('tenant', 'lease.tenant', 'string', lease),
  value('rent', 'lease.rent', 'money', lease),
  value('deposit', 'lease.deposit', 'money', lease),
  value('area', 'property.area', 'decimal', ['building', 'unit']),
  value('mortgage', 'property.mortgage', 'boolean', building)
];

/** What a new checklist can start from. */
export const requirementPresets = [
  {
    key: 'essentials',
    requirements: ['insurance', 'energy', 'occupancy_permit']
  },
  {
    key: 'inspections',
    requirements: ['fire_inspection', 'lift_inspection', 'electrical_inspection', 'heating_inspection']
  },
  { key: 'leases', requirements: ['lease', 'lease_end', 'rent', 'deposit'] },
  {
    key: 'ownership',
    requirements: ['land_register', 'building_permit', 'area', 'mortgage']
  }
] as const;

type Asked = Pick<CatalogueRequirement, 'document_category' | 'field_key'> & { requirement_type: string };

/** The entry that a checklist's requirement is, if it is one of these. */
export const findCatalogueEntry = ({
  requirement_type: type,
  document_category: category,
  field_key: field
}: Asked) =>
  requirementCatalogue.find((entry) =>
    type === 'document'
      ? entry.kind === 'document' && entry.document_category === category
      : entry.kind !== 'document' && entry.field_key === field
  );
