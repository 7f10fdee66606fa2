import { expect, test, vi } from 'vitest';
import { listDespatchAdvices } from '#contract/despatch-advices.ts';
import { apiClient } from '#core/http.ts';
import { LinkableDespatchAdvices } from './despatch-advices.svelte.ts';

test('advice that went its way can be linked, though one of the two lists fails', async () => {
  vi.spyOn(apiClient, 'call').mockImplementation(async (endpoint) => {
    if (endpoint !== listDespatchAdvices) throw new Error('down');
    const data = [
      { id: 'a', status: 'Paper' },
      { id: 'b', status: 'Delivered' }
    ];
    return { data } as never;
  });
  const advices = new LinkableDespatchAdvices();
  await advices.loadLinkableDespatchAdvices();
  expect(advices.items).toEqual([{ id: 'b', status: 'Delivered', doc_kind: 'DESPATCH', direction: 'OUT' }]);
  expect(advices.isLoading).toBe(false);
});
