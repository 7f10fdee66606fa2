import { beforeAll, expect, test } from 'vitest';
import { language } from '#core/language.svelte.ts';
import { elapsedTime } from './elapsed-time.ts';
import { summarizeSync } from './sync-summary.ts';

beforeAll(() => language.load('start'));

const now = Date.parse('2026-03-12T12:00:00Z');
const minute = 60_000;

test.each([
  [-5 * minute, 'upravo sada'],
  [29_000, 'upravo sada'],
  [30_000, 'pre 1 minut'],
  [59 * minute, 'pre 59 minuta'],
  [90 * minute, 'pre 2 sata'],
  [(23 * 60 + 29) * minute, 'pre 23 sata'],
  [(23 * 60 + 30) * minute, '11.03.2026.']
])('%i ms later a change happened "%s"', (passed, words) => {
  expect(elapsedTime(new Date(now - passed).toISOString(), now)).toBe(words);
});

test('a moment that nobody knows has no words', () => {
  expect([undefined, '', 'soon'].map((moment) => elapsedTime(moment, now))).toEqual(['', '', '']);
});

test.each([
  [{ purchase_changes: 2, sales_changes: 3 }, 'Novo: 5 promena statusa'],
  [
    { purchase_synced: 1, sales_synced: 2, dispatch_advice_changes: 1 },
    'Novo: 1 ulazna faktura, 2 izlazne fakture, 1 otpremnica'
  ],
  [{ purchase_synced: 0 }, 'Nema ničeg novog.'],
  [null, 'Nema ničeg novog.']
])('a synchronisation with %j reads "%s"', (result, words) => {
  expect(summarizeSync(result)).toBe(words);
});
