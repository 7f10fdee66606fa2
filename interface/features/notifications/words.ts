import type { Notification } from '#contract/notifications.ts';
import { translateAny } from '#core/language.svelte.ts';

/** A notification's texts in the language of the page. */
export function wordsOf({ title, subtitle, body, values }: Notification) {
  const inWords = (text: string) => translateAny(text, { values }).trim();
  return { title: inWords(title), subtitle: inWords(subtitle), body: inWords(body) };
}

/** Counts beside an entry stay short. */
export const shortCount = (count: number) => (count > 99 ? '99+' : String(count));
