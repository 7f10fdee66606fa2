import { afterAll, vi } from 'vitest';

// Unit tests read and write numbers and dates as most users do, whatever language the machine speaks.
Object.defineProperty(navigator, 'languages', { value: ['sr-Latn-RS'], configurable: true });

// The service's tests share one process, and what stands in for the world in one file must not do so in the next.
afterAll(() => {
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  vi.useRealTimers();
});
