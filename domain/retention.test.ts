import { expect, test } from 'vitest';
import {
  choiceOf,
  retentionEnd,
  retentionRule,
  ruleOf,
  wholeYears,
  type RetentionRule
} from './retention.ts';

test.each<[choice: Parameters<typeof ruleOf>[0], rule: RetentionRule, again: string]>([
  ['0', { kind: 'PERMANENT', months: 0, condition: '' }, '0'],
  ['24', { kind: 'YEARS', months: 24, condition: '' }, '24'],
  ['UNTIL_ARCHIVE', { kind: 'UNTIL_ARCHIVE_HANDOVER', months: 0, condition: '' }, 'UNTIL_ARCHIVE'],
  ['UNTIL_CONDITION', { kind: 'UNTIL_CONDITION', months: 0, condition: 'Opoziv' }, 'UNTIL_CONDITION']
])('choosing %s means one rule, which shows the same choice again', (choice, rule, again) => {
  expect(ruleOf(choice, 'Opoziv')).toEqual(rule);
  expect(choiceOf(rule)).toBe(again);
});

test('what belonged to another kind of retention is gone', () => {
  const typed = { months: 60, condition: 'Opoziv' };
  expect(retentionRule({ kind: 'YEARS', ...typed })).toEqual({ kind: 'YEARS', months: 60, condition: '' });
  expect(retentionRule({ kind: 'UNTIL_CONDITION', ...typed })).toMatchObject({
    months: 0,
    condition: 'Opoziv'
  });
  // Nobody has chosen a period yet, and that isn't "for ever".
  expect(choiceOf({ kind: 'YEARS', months: 0 })).toBe('');
});

test('nothing ends early', () => {
  expect([12, 13, 18, 24].map(wholeYears)).toEqual([1, 2, 2, 2]);
  expect(retentionEnd(2020, 60)).toBe('2025-12-31');
  expect(retentionEnd(2020, 18)).toBe('2022-06-30');
  expect(retentionEnd(2023, 2)).toBe('2024-02-29');
});
