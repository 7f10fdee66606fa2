import { remainderBy97 } from './check-digits.ts';

/** Whether an international account number, written without spaces, has its length and check digits right. */
export const isIban = (text: string) =>
  /^[A-Z]{2}\d{2}[A-Z0-9]{11,30}$/.test(text) && remainderBy97(text.slice(4) + text.slice(0, 4)) === 1n;
