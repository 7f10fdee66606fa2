import { taxCategories } from '#domain/tax.ts';
import { exchangeLists, firstText } from './exchange-lists.ts';
import { localDay } from './format.ts';

export { allowedTaxRates as getAllowedTaxRates } from '#domain/tax.ts';

/** `osnove` are the articles of the law that free a line of this category from tax: key and text. */
type TaxCategoryOption = { value: string; osnove: Record<string, string> };

/** Forms put it first, as "choose a reason"; with real reasons there it must go. */
const placeholderReason = '';

/** The tax categories with the exemption reasons that hold today. */
export function getTaxCategories() {
  const categories = taxCategories.map((value): TaxCategoryOption => ({ value, osnove: {} }));
  return applyExemptionReasons(categories, exchangeLists.current?.exemption_reasons ?? []);
}

export function applyExemptionReasons<Category extends TaxCategoryOption>(
  categories: readonly Category[],
  reasons: readonly object[],
  today = localDay()
): Category[] {
  const options = categories.map((category) => {
    const { [placeholderReason]: _placeholder, ...osnove } = category.osnove;
    return { ...category, osnove };
  });
  for (const reason of reasons) {
    const key = firstText(reason, 'key', 'Key', 'code', 'Code');
    const code = firstText(reason, 'category', 'Category', 'taxCategory', 'TaxCategory').toUpperCase();
    const category = options.find(({ value }) => value === code);
    const from = firstText(reason, 'activeFrom', 'ActiveFrom').slice(0, 10);
    const to = firstText(reason, 'activeTo', 'ActiveTo').slice(0, 10);
    if (!key || !category || from > today || (to && to < today)) continue;
    category.osnove[key] = firstText(
      reason,
      'text',
      'Text',
      'description',
      'Description',
      'freeFormNote',
      'FreeFormNote'
    );
  }
  return options;
}
