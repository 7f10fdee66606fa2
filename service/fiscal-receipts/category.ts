import { foldText } from '#domain/search-text.ts';
import { expenseCategoryOf } from '../invoices/expense-category.ts';
import type { ReceiptFacts } from './journal.ts';

/** How telling words of shops and goods begin. Goods come first: a petrol station also sells coffee. */
const signs: [category: string, sign: RegExp][] = [
  ['fuel', /\b(evro dizel|evro premijum|dizel|benzin|goriv|tng\b)/],
  ['transport', /\b(parking|taksi|taxi|putarin|karta\b)/],
  ['maintenance', /\b(servis|vulkanizer|gum[ae]\b|auto delov)/],
  [
    'equipment',
    /\b(busilic|brusilic|monitor|stampac|telefon\b|klima|frizider|usisivac|laptop|racunar|stabilizator)/
  ],
  ['office', /\b(papir|toner|fascikl|olovk|knjizar|kancelarij)/],
  ['representation', /\b(restoran|kafan|pekar|kafe\b|kafic|hotel|ketering|rucak|kafa\b|sendvic|catering)/],
  ['materials', /\b(gvozdar|farb|sraf|vijk|burgij|rukavic|silikon|kabl)/]
];

/** What a receipt was spent on; empty where neither its goods nor its shop tell. The dearest goods decide. */
export function receiptCategoryOf({ items, vendor_name: shop }: Pick<ReceiptFacts, 'items' | 'vendor_name'>) {
  const names = items.toSorted((a, b) => b.total - a.total).map(({ name }) => name);
  for (const name of [...names, shop]) {
    const found = signs.find(([, sign]) => sign.test(foldText(name)));
    if (found) return found[0];
  }
  return expenseCategoryOf(items);
}
