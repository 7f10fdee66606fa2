import type { Notification } from '#contract/notifications.ts';
import { translateAny } from '#core/language.svelte.ts';

/** A notification's texts in the language of the page. What people have named stays as it is, also "receipt.pdf". */
export function wordsOf({ title, subtitle, body, values }: Notification) {
  const inWords = (text: string) => translateAny(text, { values }).trim();
  const named = (text: string) => (/^notifications(\.\w+)+$/.test(text) ? inWords(text) : text.trim());
  return { title: inWords(title), subtitle: named(subtitle), body: named(body) };
}

/** Counts beside an entry stay short. */
export const shortCount = (count: number) => (count > 99 ? '99+' : String(count));
