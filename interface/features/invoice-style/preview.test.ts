import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { InvoiceStyle } from '#domain/invoice-style.ts';
import { measurePreview, StylePreview } from './preview.svelte.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const template = (template_id: InvoiceStyle['template_id']): InvoiceStyle => ({ template_id });

test('quick edits build one preview, and a late one never replaces a newer', async () => {
  const builds = new Map<string, (pdf: Uint8Array) => void>();
  const preview = new StylePreview(
    ({ template_id: id = '' }) => new Promise((resolve) => builds.set(id, resolve))
  );
  preview.change(template('classic'));
  await vi.advanceTimersByTimeAsync(0);
  for (const id of ['modern', 'ledger', 'studio'] as const) {
    preview.change(template(id));
    await vi.advanceTimersByTimeAsync(300);
  }
  await vi.advanceTimersByTimeAsync(300);
  expect([...builds.keys()]).toEqual(['classic', 'studio']);

  builds.get('studio')!(Uint8Array.of(2));
  builds.get('classic')!(Uint8Array.of(1));
  await vi.advanceTimersByTimeAsync(0);
  expect(preview.pdf).toEqual(Uint8Array.of(2));
  expect(preview.isPending).toBe(false);
});

test.each([
  ['a wide room on a sharp screen', [1190, 595, 1, 3], { scale: 2, ratio: 2 }],
  ['a room that is too narrow', [100, 560, 1, 1], { scale: 0.5, ratio: 1 }],
  ['an enlarged page', [560, 560, 1.5, 1.25], { scale: 1.5, ratio: 1.25 }]
] as const)('%s', (_case, [room, pageWidth, zoom, pixels], measure) => {
  expect(measurePreview(room, pageWidth, zoom, pixels)).toEqual(measure);
});
