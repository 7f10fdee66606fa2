import { expect, test } from 'vitest';
import type { KnownBuyer } from './buyers.ts';
import { rememberedBuyers } from './remembered-buyers.svelte.ts';

const buyer = (id: string, pib = '', jmbg = '') => ({ id, firm_name: id, pib, jmbg }) as KnownBuyer;
const namesOf = (buyers: KnownBuyer[]) => buyers.map(({ firm_name }) => firm_name);

test('recent buyers are there once, the newest first, and private persons beside each other', () => {
  for (const next of [buyer('a', '1'), buyer('b', '', '1'), buyer('c', '', '2'), buyer('a', '1')]) {
    rememberedBuyers.rememberRecentPartner(next);
  }
  expect(namesOf(rememberedBuyers.recent)).toEqual(['a', 'c', 'b']);
});

test('a favourite switched twice is none', () => {
  rememberedBuyers.toggleFavouritePartner(buyer('a', '1'));
  rememberedBuyers.toggleFavouritePartner(buyer('b', '2'));
  expect(rememberedBuyers.isFavorite(buyer('another record', '1'))).toBe(true);
  rememberedBuyers.toggleFavouritePartner(buyer('a', '1'));
  expect(namesOf(rememberedBuyers.favorites)).toEqual(['b']);
});
