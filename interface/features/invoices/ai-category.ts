import { translateAny } from '#core/language.svelte.ts';

/** What an invoice was spent on, in words; a category that isn't known is shown as it came. */
export const aiCategoryLabel = (category: string) =>
  category && translateAny(`aiCategories.${category}`, { default: category });
