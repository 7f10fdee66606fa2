/*
 * Checks the wording of a property's value by its data type and by the state of its resolution.
 * Most expected texts are translation keys, so the cases don't hang on the wording of a language.
 */
import { expect, test } from 'vitest';
import type { EntityField } from '#contract/assurance-values.ts';
import { formatFactValue } from './fact-text.ts';

const fact = (
  data_type: EntityField['definition']['data_type'],
  resolved_value: unknown,
  state: EntityField['resolution']['state'] = 'verified'
): EntityField => ({
  definition: { id: 'a', field_key: 'a.b', label: '', data_type },
  resolution: { state, resolved_value, version: 1 }
});

// False must not pass for a missing value, while an empty string does. The last case has a
// readable date, yet its state is told instead, since only a verified value is shown.
test.each([
  ['a yes', fact('boolean', true), 'common.yes'],
  ['a no, which is a value as well', fact('boolean', false), 'common.no'],
  ['a day', fact('date', '2027-03-14'), '14.03.2027.'],
  ['a day in a record', fact('date', { date: '2027-03-14' }), '14.03.2027.'],
  ['nothing that can be read', fact('string', ''), 'realEstate.properties.unknown'],
  [
    'no value before somebody has decided',
    fact('date', '2027-03-14', 'provisional'),
    'realEstate.documents.units.provisional'
  ]
])('tells %s', (_what, given, text) => expect(formatFactValue(given)).toBe(text));
