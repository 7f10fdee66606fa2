import { expect, test } from 'vitest';
import type { Sellable } from '#contract/sellables.ts';
import { LineCatalogue } from './catalogue.svelte.ts';
import { InvoiceLines } from './invoice-lines.svelte.ts';
import { ArticleSuggestions } from './suggestions.svelte.ts';

const articles = [
  { id: 'a', sifra: 'H10', name: 'Hleb crni', jm: 'H87', jm_price: 120, currency: 'RSD' },
  { id: 'b', sifra: 'H1', name: 'Hleb beli', jm: 'H87', jm_price: 90, currency: 'RSD' }
] as Sellable[];

function open() {
  const lines = new InvoiceLines({
    isDomestic: true,
    defaultCategory: 'S20',
    defaultUnit: 'H87',
    readUnit: (unit) => unit
  });
  const catalogue = new LineCatalogue();
  catalogue.articles = articles;
  return { lines, catalogue, suggestions: new ArticleSuggestions(lines, catalogue, true) };
}

test.each([
  ['its whole code', 'buyers_item_id', 'h1', 'b'],
  ['its whole name', 'name', 'hleb beli', 'b'],
  ['a part that several have', 'name', 'hleb', undefined]
] as const)('an article is meant by %s', (_words, field, typed, meant) => {
  const { lines, suggestions } = open();
  lines.changeEntry({ [field]: typed });
  suggestions.suggestCatalogueItems(field);
  expect(suggestions.meant?.id).toBe(meant);
});

test('the only article that fits is taken, unless the user goes back to what he typed', () => {
  const { lines, suggestions } = open();
  const type = (name: string) => {
    lines.changeEntry({ name });
    suggestions.suggestCatalogueItems();
  };
  type('hleb c');
  expect(suggestions.meant?.id).toBe('a');
  suggestions.move(-1);
  expect(suggestions.meant).toBeUndefined();
  type('hleb cr');
  suggestions.move(1);
  expect(suggestions.meant?.id).toBe('a');
  type('hleb');
  expect(suggestions.highlighted).toBe(-1);
});

test('no price goes from one currency into another', () => {
  const { lines, catalogue, suggestions } = open();
  for (const article of articles) {
    suggestions.pick(article, 'RSD');
    lines.addLine();
  }
  lines.changeLine(lines.rows[1]!, { jm_price: 1.5 });
  const prices = (currency: string) => {
    catalogue.followCurrency(lines, currency);
    return lines.rows.map(({ jm_price: price }) => price);
  };
  expect(prices('EUR')).toEqual(['', 1.5]);
  expect(prices('RSD')).toEqual([120, 1.5]);
});
