import { translate, translateAny } from './language.svelte.ts';

/** What money was spent on, in words. A kind that has none here is written as it came, but readable. */
export function aiCategoryLabel(category: unknown) {
  const words = typeof category === 'string' ? category.replaceAll('_', ' ').trim() : '';
  if (!words) return translate('aiCategories.unknown');
  return translateAny(`aiCategories.${category as string}`, {
    default: words.charAt(0).toUpperCase() + words.slice(1)
  });
}
