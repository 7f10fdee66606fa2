import { beforeEach, expect, test, vi } from 'vitest';
import { memoryStorage } from '#platform/storage.double.ts';
import { Discovery } from './discovery.svelte.ts';
import type { HelpGuide } from './guides.ts';

const guide = (id: HelpGuide['id'], path: string, delayMs?: number) => ({
  id,
  discovery: { prompt: { enabled: true, matches: (visited: string) => visited === path, delayMs } }
});
const guides = [guide('notes', '/notes', 0), guide('calendar', '/notes'), guide('companies', '/', 50)];

let isBusy: boolean;
let discovery: Discovery;
beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('localStorage', memoryStorage());
  isBusy = false;
  discovery = new Discovery(() => isBusy);
});

test('a page offers its first guide after a moment, and only once', () => {
  discovery.visit('/notes', guides);
  vi.advanceTimersByTime(999);
  expect(discovery.offeredId).toBeUndefined();
  vi.advanceTimersByTime(1);
  expect(discovery.offeredId).toBe('notes');

  discovery.visit('/', guides);
  expect(discovery.offeredId).toBeUndefined();
  vi.advanceTimersByTime(50);
  expect(discovery.offeredId).toBe('companies');

  discovery.visit('/notes', guides);
  vi.runAllTimers();
  expect(discovery.offeredId).toBeUndefined();
});

test('nothing is offered to who is busy by then, or has left', () => {
  discovery.visit('/notes', guides);
  isBusy = true;
  vi.runAllTimers();
  expect(discovery.offeredId).toBeUndefined();

  isBusy = false;
  discovery.visit('/notes', guides);
  discovery.visit('/elsewhere', guides);
  vi.runAllTimers();
  expect(discovery.offeredId).toBeUndefined();

  discovery.visit('/notes', guides);
  vi.runAllTimers();
  expect(discovery.offeredId).toBe('notes');
});
