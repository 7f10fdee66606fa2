import { expect, test, vi } from 'vitest';

vi.mock('virtual:messages', () => ({
  areas: ['notifications', 'receipt'],
  fetchTexts: (_language: string, area: string) =>
    Promise.resolve(area === 'notifications' ? { 'notifications.jobs.tidying': 'Pospremanje' } : {})
}));
import { translateAny } from '#core/language.svelte.ts';
import { notification } from './notification.double.ts';
import { wordsOf } from './words.ts';

test('a notice keeps the names that people have given, and says its own words once they have come', async () => {
  const of = (subtitle: string) => wordsOf(notification({ subtitle })).subtitle;
  expect(of('receipt.pdf')).toBe('receipt.pdf');
  await expect.poll(() => of('notifications.jobs.tidying')).toBe('Pospremanje');
  expect(of('notifications.jobs.unknown')).toBe('notifications.jobs.unknown');
  await expect.poll(() => translateAny('receipt.unknown')).toBe('receipt.unknown');
});
