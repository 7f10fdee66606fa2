import { isReadable } from '#core/typed-number.ts';

/** The field whose text can't be read, for instance as a date: what was typed stands nowhere else. */
export const findUnreadField = (form: HTMLElement) =>
  [...form.querySelectorAll('input')].find(({ validity }) => validity.customError);

/** The same where nobody checks the numbers, as in drafts: "1oo" would be stored as 1. One that is missing may wait. */
export const findUnreadEntry = (form: HTMLElement) =>
  findUnreadField(form) ??
  [...form.querySelectorAll<HTMLInputElement>('input.number[aria-invalid="true"]')].find(
    ({ value }) => !isReadable(value)
  );
