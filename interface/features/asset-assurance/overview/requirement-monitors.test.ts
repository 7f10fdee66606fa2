/*
 * Checks which requirements of several rulebooks become monitors, and with which kind and icon.
 * The builders fill in a whole requirement and an active rulebook for RS, so each case names only
 * what it is about. `monitorsOf` always derives for a portfolio in RS.
 */
import { expect, test } from 'vitest';
import type { PortfolioRequirement, Rulebook } from '#contract/assurance-rulebooks.ts';
import { deriveRequirementMonitors } from './requirement-monitors.ts';

const requirement = (more: Partial<PortfolioRequirement>): PortfolioRequirement => ({
  requirement_type: 'document',
  field_key: '',
  data_type: 'string',
  document_category: '',
  document_link_role: '',
  label: 'A',
  entity_types: ['building'],
  deadline_obligation_type: '',
  expiry_warning_days: null,
  ...more
});
/**
 * `more` is spread last and so replaces the status or the country. The cast is needed because only
 * the fields that the derivation reads are given.
 */
const rulebook = (requirements: Partial<PortfolioRequirement>[], more: Partial<Rulebook> = {}) =>
  ({
    status: 'active',
    country_code: 'RS',
    rules: { requirements: requirements.map(requirement) },
    ...more
  }) as Rulebook;
const monitorsOf = (...rulebooks: Rulebook[]) => deriveRequirementMonitors(rulebooks, { country_code: 'RS' });

test('two checklists that ask for the same show it once, in the words of the first', () => {
  const policy = { document_category: 'insurance' };
  const monitors = monitorsOf(
    rulebook([{ ...policy, label: 'Polisa' }, { label: 'Ključevi' }]),
    rulebook([{ ...policy, label: 'Osiguranje' }, { label: 'Ključevi' }, { label: 'Brava' }])
  );
  // Both insurance requirements meet under the catalogue's key, so the label read first stays. The
  // others differ in their label alone, which is part of the key for what the catalogue lacks: the
  // second "Ključevi" falls away and "Brava" stays.
  expect(monitors.map(({ label }) => label)).toEqual(['Polisa', 'Ključevi', 'Brava']);
  expect(monitors[0]).toMatchObject({ catalogKey: 'insurance', icon: 'lucide:shield-check' });
});

test('drafts, former versions and checklists of other countries watch nothing', () => {
  const asked = [{ label: 'A' }];
  // Each differs from the default in one respect, so status and country are each shown to be
  // enough to leave a rulebook out.
  const others = [{ status: 'draft' as const }, { status: 'retired' as const }, { country_code: 'SI' }];
  expect(monitorsOf(...others.map((more) => rulebook(asked, more)))).toEqual([]);
});

// The second case has a date as well and still counts as a document, because the requirement type
// is looked at before the data type.
test.each([
  ['a moment', { requirement_type: 'value', data_type: 'datetime' }, 'date', 'lucide:calendar-clock'],
  ['a document with a date', { data_type: 'date' }, 'document', 'lucide:file-check-2'],
  ['a number', { requirement_type: 'value', data_type: 'integer' }, 'value', 'lucide:list-checks']
] as const)('%s has its own kind', (_what, given, kind, icon) => {
  expect(monitorsOf(rulebook([given]))).toMatchObject([{ kind, icon }]);
});
