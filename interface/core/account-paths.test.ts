import { expect, test } from 'vitest';
import { isAccountLevelPath } from './account-paths.ts';

test.each([
  ['/', true],
  ['/?view=settings', true],
  ['/admin/users', true],
  ['/administration', false],
  ['/onboarding?step=2', true],
  ['/notifications?page=2', true],
  ['/notifications/1', false],
  ['/mcp/authorize/x', false],
  [undefined, false]
])('%s belongs to the account: %s', (path, expected) => {
  expect(isAccountLevelPath(path)).toBe(expected);
});
