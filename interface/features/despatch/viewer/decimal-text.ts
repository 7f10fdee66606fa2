import { readTypedNumber } from '#core/typed-number.ts';

/** A quantity as people write it, without a sign; nothing typed is 0. Answers nothing for what is no number. */
export function readQuantity(text: string) {
  if (text.trim() === '') return 0;
  return /^\s*[+-]/.test(text) ? undefined : readTypedNumber(text);
}
