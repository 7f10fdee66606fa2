/** The field whose text can't be read, for instance as a date: what was typed stands nowhere else. */
export const findUnreadField = (form: HTMLElement) =>
  [...form.querySelectorAll('input')].find(({ validity }) => validity.customError);
