/** What is on its way can't be changed any more: the form waits, and goes on where the user was. */
export const holdStill = (isSending: boolean) => (form: HTMLElement) => {
  if (!isSending) return;
  const field = form.contains(document.activeElement) ? (document.activeElement as HTMLElement) : undefined;
  form.inert = true;
  return () => {
    form.inert = false;
    if (document.activeElement === document.body) field?.focus();
  };
};
