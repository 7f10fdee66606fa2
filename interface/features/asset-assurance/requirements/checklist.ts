import type { PortfolioRequirement, Rulebook } from '#contract/assurance-rulebooks.ts';
import type { PortfolioDocumentType } from '#contract/assurance-settings.ts';
import type { IconName } from '#components/icons.ts';
import { entityTypes, type EntityType } from '#domain/property-places.ts';
import {
  findCatalogueEntry,
  requirementCatalogue,
  requirementPresets,
  type CatalogueRequirement
} from '#domain/property-requirements.ts';
import { catalogueName } from '../issues/words.ts';

/** All versions of one checklist, the newest first. */
export type Checklist = { key: string; active?: Rulebook; draft?: Rulebook; versions: Rulebook[] };

export const checklistsOf = (rulebooks: Rulebook[]): Checklist[] =>
  [...Map.groupBy(rulebooks, ({ key }) => key)].map(([key, all]) => {
    const versions = all.toSorted((one, other) => other.version - one.version);
    return {
      key,
      versions,
      active: versions.find(({ status }) => status === 'active'),
      draft: versions.find(({ status }) => status === 'draft')
    };
  });

/** A requirement as it is typed: the days are a text until they are saved. */
export type TypedRequirement = Omit<PortfolioRequirement, 'expiry_warning_days'> & { days: string };

type Asked = Pick<PortfolioRequirement, 'requirement_type' | 'document_category' | 'field_key'>;

/** What it asks for. A checklist asks for the same thing once. */
export const keyOf = ({ requirement_type: type, document_category: category, field_key: field }: Asked) =>
  `${type}:${category}:${field}`;

export const typed = ({
  expiry_warning_days: days,
  ...requirement
}: PortfolioRequirement): TypedRequirement => ({
  ...requirement,
  entity_types: inOrder(requirement.entity_types),
  days: days === null ? '' : String(days)
});

/** The same ticks are the same, in whichever order they were set. */
export const inOrder = (types: EntityType[]) => entityTypes.filter((type) => types.includes(type));

/** Only a date can come near. */
export const hasDate = ({ data_type: type, field_key: field }: TypedRequirement) =>
  field !== '' && (type === 'date' || type === 'datetime');

/** With a notice, a date becomes a deadline; without one nobody is warned. */
export function written(requirement: TypedRequirement): PortfolioRequirement {
  const { days, deadline_obligation_type: obligation, ...rest } = requirement;
  const isWatched = hasDate(requirement) && days.trim() !== '';
  return {
    ...rest,
    deadline_obligation_type: isWatched
      ? obligation || findCatalogueEntry(requirement)?.deadline_obligation_type || 'expiry'
      : '',
    expiry_warning_days: isWatched ? Number(days) : null
  };
}

const longestNotice = 3650;

export function isNoticeValid({ deadline_obligation_type: obligation, expiry_warning_days: days }: Notice) {
  if (days === null) return !obligation;
  return Number.isInteger(days) && days >= (obligation ? 1 : 0) && days <= longestNotice;
}
type Notice = Pick<PortfolioRequirement, 'deadline_obligation_type' | 'expiry_warning_days'>;

export const isComplete = (requirement: TypedRequirement) =>
  requirement.entity_types.length > 0 && isNoticeValid(written(requirement));

/**
 * What the user has changed since he read a checklist, brought into the version that a colleague has made of it
 * meanwhile. Where both have changed the same requirement, the user's own holds: he sees it, and saves it himself.
 */
export function bringOver(read: TypedRequirement[], own: TypedRequirement[], theirs: TypedRequirement[]) {
  const [before, after] = [read, own].map((list) => new Map(list.map((one) => [keyOf(one), one])));
  const isOwn = (key: string) => JSON.stringify(before!.get(key)) !== JSON.stringify(after!.get(key));
  const kept = theirs.flatMap((one) => (isOwn(keyOf(one)) ? (after!.get(keyOf(one)) ?? []) : one));
  const known = new Set(theirs.map(keyOf));
  return [...kept, ...own.filter((one) => isOwn(keyOf(one)) && !known.has(keyOf(one)))];
}

// ---- How it is shown

export const groups = ['documents', 'dates', 'values'] as const;
export const groupOf = ({ requirement_type: type, data_type: dataType }: TypedRequirement) =>
  type === 'document' ? 'documents' : dataType === 'date' || dataType === 'datetime' ? 'dates' : 'values';

/** Of what the catalogue knows. */
export const catalogueIcons: Partial<Record<string, IconName>> = {
  insurance: 'lucide:shield-check',
  energy: 'lucide:zap',
  occupancy_permit: 'lucide:file-check-2',
  building_permit: 'lucide:hard-hat',
  land_register: 'lucide:map-pinned',
  lease: 'lucide:file-signature',
  fire_inspection: 'lucide:flame',
  lift_inspection: 'lucide:arrow-up-down',
  electrical_inspection: 'lucide:plug-zap',
  heating_inspection: 'lucide:thermometer',
  lease_end: 'lucide:calendar-clock',
  tenant: 'lucide:user-round',
  rent: 'lucide:wallet',
  deposit: 'lucide:piggy-bank',
  area: 'lucide:ruler',
  mortgage: 'lucide:landmark'
};
const otherIcons = { documents: 'lucide:file-text', dates: 'lucide:calendar', values: 'lucide:tag' } as const;
export const iconOf = (requirement: TypedRequirement) =>
  catalogueIcons[findCatalogueEntry(requirement)?.key ?? ''] ?? otherIcons[groupOf(requirement)];
export const nameOf = (requirement: TypedRequirement) =>
  catalogueName(findCatalogueEntry(requirement)?.key ?? '', requirement.label);

// ---- What can be added

/** The label is what colleagues with other languages, and what leaves the house, fall back on. */
const fromCatalogue = (entry: CatalogueRequirement): TypedRequirement => ({
  requirement_type: entry.kind === 'document' ? 'document' : 'value',
  field_key: entry.field_key,
  data_type: entry.data_type,
  document_category: entry.document_category,
  document_link_role: '',
  label: catalogueName(entry.key, entry.key),
  entity_types: [...entry.entity_types],
  deadline_obligation_type: entry.deadline_obligation_type,
  days: entry.expiry_warning_days === null ? '' : String(entry.expiry_warning_days)
});

const presetIcons = {
  essentials: 'lucide:shield-check',
  inspections: 'lucide:clipboard-check',
  leases: 'lucide:file-signature',
  ownership: 'lucide:map-pinned'
} as const;
const entryOf = (key: string) => requirementCatalogue.find((entry) => entry.key === key)!;
export const presets = () =>
  requirementPresets.map(({ key, requirements }) => ({
    key,
    icon: presetIcons[key],
    requirements: requirements.map((one) => fromCatalogue(entryOf(one)))
  }));

const inPresets = new Set<string>(requirementPresets.flatMap(({ requirements }) => [...requirements]));
export const outsidePresets = () =>
  requirementCatalogue.filter(({ key }) => !inPresets.has(key)).map(fromCatalogue);

/** A kind of documents that the portfolio itself describes, unless the catalogue has it already. */
export function fromType(type: PortfolioDocumentType): TypedRequirement | undefined {
  if (type.retired || requirementCatalogue.some(({ document_category: key }) => key === type.key)) return;
  const expiry = type.renewal_expiry_field;
  return {
    requirement_type: 'document',
    field_key: expiry && `${type.key}.${expiry}`,
    data_type: expiry ? 'date' : 'string',
    document_category: type.key,
    document_link_role: '',
    label: type.name,
    entity_types: ['building'],
    deadline_obligation_type: expiry && 'renewal',
    days: expiry && '30'
  };
}

/** A new checklist begins with the first preset that still adds something, else with the first one. */
export const firstPreset = (covered: ReadonlySet<string>) =>
  presets().find(({ requirements }) => requirements.some((one) => !covered.has(keyOf(one)))) ?? presets()[0]!;
