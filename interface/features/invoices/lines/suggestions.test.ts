import { expect, test } from 'vitest';
import type { Sellable } from '#contract/sellables.ts';
import { Catalogue } from './catalogue.svelte.ts';
import { InvoiceLines } from './invoice-lines.svelte.ts';
import { ArticleSuggestions } from './suggestions.svelte.ts';

const articles = [
  { id: 'a', sifra: 'H10', name: 'Hleb crni' },
  { id: 'b', sifra: 'H1', name: 'Hleb beli' }
] as Sellable[];

test.each([
  ['its whole code', 'buyers_item_id', 'h1', 'b'],
  ['its whole name', 'name', 'hleb beli', 'b'],
  ['a part that several have', 'name', 'hleb', undefined]
] as const)('an article is meant by %s', (_words, field, typed, meant) => {
  const lines = new InvoiceLines({
    isDomestic: true,
    defaultCategory: 'S20',
    defaultUnit: 'H87',
    readUnit: (unit) => unit
  });
  const catalogue = new Catalogue();
  catalogue.articles = articles;
  const suggestions = new ArticleSuggestions(lines, catalogue, true);
  lines.changeEntry({ [field]: typed });
  suggestions.suggestCatalogueItems(field);
  expect(suggestions.meant?.id).toBe(meant);
});
