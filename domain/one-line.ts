/** Without line breaks and other signs that nobody sees: what stands in one field must not begin a line in a mail. */
export const oneLine = (text: string) =>
  /[\p{Cc}\p{Zl}\p{Zp}]/u.test(text) ? text.replace(/[\p{Cc}\p{Zl}\p{Zp}]+/gu, ' ').trim() : text;
