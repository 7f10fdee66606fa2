import type { DespatchAdvice } from '#contract/despatch-advices.ts';
import { notificationStore } from '#features/notifications/index.ts';

const followed = new Set<string>();

/** The exchange takes up a document within seconds. Where it is slow, nobody asks for ever. */
export function followExchange(advices: DespatchAdvice[]) {
  const underway = advices.filter(({ id, status }) => status === 'Created' && !followed.has(id));
  if (underway.length === 0) return;
  for (const { id } of underway) followed.add(id);
  notificationStore.expectNews();
}
