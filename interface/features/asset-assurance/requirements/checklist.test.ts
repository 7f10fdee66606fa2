/*
 * Checks the rules for editing a checklist: which notices are valid, how days and deadline go
 * together when saved, how two people's changes are merged, and which preset a new checklist
 * begins with. The samples come from the real presets, so a change in the catalogue or in its
 * order can break these tests.
 */
import { describe, expect, test } from 'vitest';
import {
  bringOver,
  firstPreset,
  isNoticeValid,
  keyOf,
  presets,
  written,
  type TypedRequirement
} from './checklist.ts';

// With a deadline 1 to 3650 whole days are valid, without one 0 is too. No days at all are valid
// only without a deadline.
test.each([
  ['no days and no deadline', null, '', true],
  ['a deadline without days', null, 'renewal', false],
  ['0 days without a deadline', 0, '', true],
  ['0 days for a deadline', 0, 'renewal', false],
  ['the longest notice', 3650, 'renewal', true],
  ['one day more', 3651, 'renewal', false],
  ['half a day', 2.5, 'renewal', false],
  ['words', NaN, 'renewal', false]
])('a notice may or may not have %s', (_case, days, obligation, isValid) => {
  expect(isNoticeValid({ expiry_warning_days: days, deadline_obligation_type: obligation })).toBe(isValid);
});

/**
 * Taken by position from the first preset, so its first three requirements have to stay in this
 * order.
 */
const [insurance, energy, permit] = presets()[0]!.requirements as [
  TypedRequirement,
  TypedRequirement,
  TypedRequirement
];

test('a date without a notice is no deadline, and becomes one again with it', () => {
  const quiet = written({ ...insurance, days: '' });
  expect(quiet).toMatchObject({ deadline_obligation_type: '', expiry_warning_days: null });
  // The obligation is emptied but days are given, so it is looked up in the catalogue again, which
  // says "renewal" and not the general "expiry".
  const loud = written({ ...insurance, deadline_obligation_type: '', days: '45' });
  expect(loud).toMatchObject({ deadline_obligation_type: 'renewal', expiry_warning_days: 45 });
});

describe('after a colleague has changed the same checklist', () => {
  // The state both started from. `later` is the user's change to it and `theirs` the colleague's.
  const read = [insurance, energy];
  const later = { ...insurance, days: '10' };
  const theirs = { ...energy, days: '99' };

  // Each row gives the user's list, the colleague's and the merged one. In the second, energy goes
  // because the colleague removed it and the user had left it alone. In the last, energy goes for
  // the same reason, while the permit, new in the user's list, is put at the end.
  test.each<[string, TypedRequirement[], TypedRequirement[], TypedRequirement[]]>([
    ['his changes come to the own ones', [later, energy], [insurance, theirs], [later, theirs]],
    [
      'what both have changed stays as the user typed it',
      [later, energy],
      [{ ...insurance, days: '5' }],
      [later]
    ],
    ['what the user has removed stays away', [insurance], [insurance, energy, permit], [insurance, permit]],
    ['what the user has added stays', [insurance, energy, permit], [insurance], [insurance, permit]]
  ])('%s', (_promise, own, other, result) => {
    expect(bringOver(read, own, other)).toEqual(result);
  });
});

test('a new checklist starts with the first preset that still adds something', () => {
  const all = presets().flatMap(({ requirements }) => requirements.map(keyOf));
  const first = presets()[0]!.requirements.map(keyOf);
  expect(firstPreset(new Set()).key).toBe('essentials');
  expect(firstPreset(new Set(first)).key).toBe('inspections');
  // With everything covered no preset adds anything, so the choice falls back to the first.
  expect(firstPreset(new Set(all)).key).toBe('essentials');
});
