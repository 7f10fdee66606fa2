/** The step that the user was on is gone, and the focus with it: the next one takes it up. */
export function takeFocus(field: HTMLElement) {
  field.focus({ preventScroll: true });
}
