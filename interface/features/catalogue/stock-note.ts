import type { Sellable } from '#contract/sellables.ts';
import { translate } from '#core/language.svelte.ts';
import { writeQuantity } from '#core/units.ts';

type Consequence = `sellables.${'stockDeleted' | 'stockHidden' | 'stockRenamed'}`;

/** What a change of an article means for what lies of it in the warehouses; nothing where that is none. */
export const stockNote = ({ stock_quantity: stock, jm }: Sellable, text: Consequence) =>
  stock ? translate(text, { values: { stock: writeQuantity(stock, jm) } }) : '';
