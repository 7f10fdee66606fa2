import { afterEach, beforeEach, expect, test, vi } from 'vitest';

async function attribution(address: string, choice?: object) {
  vi.resetModules();
  const { buildAttributionPayload } = await import('./attribution.ts');
  const consent = choice ? `cc_cookie=${encodeURIComponent(JSON.stringify(choice))}; ` : '';
  const payload = buildAttributionPayload(address, `${consent}_fbp=${'p'.repeat(700)}; _fbc=c`);
  return payload && (JSON.parse(decodeURIComponent(payload)) as unknown);
}

beforeEach(() => void vi.stubEnv('VITE_PUBLIC_ORIGINS', 'https://app.example,https://www.example'));
afterEach(() => void vi.unstubAllEnvs());

const event_source_url = 'https://app.example/signup';

test('names the page only on the public origins', async () => {
  expect(await attribution('no address')).toBe('');
  expect(await attribution('https://firma.example/signup')).toEqual({ event_source_url: '' });
  expect(await attribution('http://app.example/signup')).toEqual({ event_source_url: '' });
  expect(await attribution(`${event_source_url}?x=1`)).toEqual({ event_source_url, consent: false });
});

test.each([
  [{ categories: ['ads', 'analytics'] }, true],
  [{ categories: ['ads', 'analytics'], services: { analytics: ['fb'] } }, true],
  [{ categories: ['ads', 'analytics'], services: { analytics: [] } }, false],
  [{ categories: ['analytics'] }, false]
])('names the campaign only with consent: %o', async (choice, allowed) => {
  const campaign = allowed ? { consent: true, fbp: 'p'.repeat(600), fbc: 'c' } : { consent: false };
  expect(await attribution(event_source_url, choice)).toEqual({ event_source_url, ...campaign });
});
