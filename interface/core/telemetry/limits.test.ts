import { beforeEach, expect, test, vi } from 'vitest';

let allow: (typeof import('./limits.ts'))['allowTelemetryEvent'];

beforeEach(async () => {
  vi.useFakeTimers();
  vi.resetModules();
  vi.spyOn(console, 'debug').mockReturnValue();
  allow = (await import('./limits.ts')).allowTelemetryEvent;
});

test('takes twenty of one event a minute, and others beside it', () => {
  const taken = Array.from({ length: 21 }, (_, page) => allow('opened', { page }));
  expect(taken.indexOf(false)).toBe(20);
  expect(allow('closed')).toBe(true);
  vi.advanceTimersByTime(60_000);
  expect(allow('opened', { page: 21 })).toBe(true);
});

test('takes the same event again only after ten seconds', () => {
  expect(allow('integrations', { integration: 'a', at: 1 })).toBe(true);
  expect(allow('integrations', { at: 1, integration: 'a' })).toBe(false);
  vi.advanceTimersByTime(10_000);
  expect(allow('integrations', { integration: 'a', at: 1 })).toBe(true);
});

test('knows a repeated violation by its key properties', () => {
  const violation = { violated_directive: 'img-src', blocked_uri_host: 'a.example' };
  expect(allow('csp_violation', { ...violation, line_number: 1 })).toBe(true);
  expect(allow('csp_violation', { ...violation, line_number: 2 })).toBe(false);
});

test('a page has an end to what it sends', () => {
  let taken = 0;
  for (let event = 0; event < 3000; event += 1) {
    if (allow(`event-${event}`)) taken += 1;
    vi.advanceTimersByTime(1000);
  }
  expect(taken).toBe(2000);
});
