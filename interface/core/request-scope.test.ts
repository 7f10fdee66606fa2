import { expect, test } from 'vitest';
import { createRequestScope } from './request-scope.ts';

test('only the newest request of an unchanged key may show its answer', () => {
  let company = 'A';
  const scope = createRequestScope(() => company);

  const first = scope.begin();
  const second = scope.begin();
  expect([first.isCurrent(), first.signal.aborted]).toEqual([false, true]);
  expect(second.isCurrent()).toBe(true);

  company = 'B';
  expect(second.isCurrent()).toBe(false);

  const third = scope.begin();
  scope.dispose();
  expect([third.isCurrent(), third.signal.aborted]).toEqual([false, true]);
});
