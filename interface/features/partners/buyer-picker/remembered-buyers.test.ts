import { beforeEach, expect, test, vi } from 'vitest';
import { companyStore } from '#core/company-store.svelte.ts';
import { forgetOwn } from '#core/own-storage.ts';
import { tokenStore } from '#core/tokens.svelte.ts';
import { memoryStorage } from '#platform/storage.double.ts';
import type { KnownBuyer } from './buyers.ts';
import { rememberedBuyers } from './remembered-buyers.svelte.ts';

beforeEach(() => vi.stubGlobal('localStorage', memoryStorage()));

const buyer = { firm_name: 'Vršac Metal d.o.o.', pib: '101234567' } as KnownBuyer;

const listsOf = ({ favorites, recent }: typeof rememberedBuyers) => ({ favorites, recent });
const nobody = { favorites: [], recent: [] };

function work(user: string, company: string) {
  tokenStore.access = `.${btoa(JSON.stringify({ user_id: user }))}.`;
  companyStore.id = company;
  return rememberedBuyers;
}

test('favourite and recent buyers are a user’s own in one company, until he signs out', () => {
  const mine = work('milica', 'sava');
  mine.toggleFavouritePartner(buyer);
  mine.rememberRecentPartner(buyer);
  expect(listsOf(work('milica', 'triglav'))).toEqual(nobody);
  expect(listsOf(work('nikola', 'sava'))).toEqual(nobody);
  expect(work('milica', 'sava').isFavorite(buyer)).toBe(true);

  forgetOwn();
  work('milica', 'triglav');
  expect(listsOf(work('milica', 'sava'))).toEqual(nobody);
});
