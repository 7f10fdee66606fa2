import { expect, test } from 'vitest';
import { kindOf } from './history.ts';

test.each([
  ['linked', 'invoice', 'advanceTracking.linked'],
  ['linked', 'backfill', 'advanceTracking.backfilled'],
  ['linked', 'legacy_snapshot', 'advanceTracking.legacySnapshot'],
  ['status', 'backfill', 'advanceTracking.status']
] as const)('an entry "%s" from "%s" reads %s', (kind, source, words) => {
  expect(kindOf({ kind, source })).toBe(words);
});
