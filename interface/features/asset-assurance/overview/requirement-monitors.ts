/*
 * Gathers what the active rulebooks of a portfolio's country ask for into one flat list without
 * repeats. Each requirement is looked up in the catalogue, given a key and a kind, and entered in
 * a map under that key. The order of the rulebooks matters: the first to ask for a thing gives its
 * label and its place in the list.
 */
import type { Portfolio } from '#contract/asset-assurance.ts';
import type { PortfolioRequirement, Rulebook } from '#contract/assurance-rulebooks.ts';
import type { IconName } from '#components/icons.ts';
import { findCatalogueEntry } from '#domain/property-requirements.ts';
import { catalogueIcons } from '../requirements/checklist.ts';

export type RequirementMonitor = {
  key: string;
  /** None for what somebody has described himself. */
  catalogKey?: string;
  kind: 'document' | 'date' | 'value';
  label: string;
  icon: IconName;
};

const icons: Record<RequirementMonitor['kind'], IconName> = {
  date: 'lucide:calendar-clock',
  document: 'lucide:file-check-2',
  value: 'lucide:list-checks'
};

/**
 * The document test comes first, so a document with an expiry date stays a document. Only other
 * requirements are split by their data type.
 */
const kindOf = ({ requirement_type: type, data_type }: PortfolioRequirement) =>
  type === 'document' ? 'document' : data_type === 'date' || data_type === 'datetime' ? 'date' : 'value';

/** What the checklists in force ask for in a portfolio, each thing once. */
export function deriveRequirementMonitors(
  rulebooks: readonly Rulebook[],
  portfolio: Pick<Portfolio, 'country_code'>
) {
  const monitors = new Map<string, RequirementMonitor>();
  for (const { status, country_code: country, rules } of rulebooks) {
    if (status !== 'active' || country !== portfolio.country_code) continue;
    for (const requirement of rules.requirements) {
      const { label, field_key, document_category, document_link_role } = requirement;
      const entry = findCatalogueEntry(requirement);
      const kind = kindOf(requirement);
      // What the catalogue lacks is told apart by all five fields. As JSON they can't run into
      // each other, as they could when merely joined: ["a","bc"] and ["ab","c"] stay different.
      const key =
        entry?.key ?? JSON.stringify([kind, field_key, document_category, document_link_role, label]);
      if (monitors.has(key)) continue;
      // The icon of the kind stands in where the catalogue has no entry, or its entry has no icon.
      const icon = catalogueIcons[entry?.key ?? ''] ?? icons[kind];
      monitors.set(key, { key, catalogKey: entry?.key, kind, label, icon });
    }
  }
  return [...monitors.values()];
}
