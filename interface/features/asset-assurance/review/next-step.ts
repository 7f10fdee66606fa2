/** The keyboard goes on at the button that decides, so Enter leads through all that waits. */
export const goToNextStep = (within: Element | null | undefined) =>
  within
    ?.closest('[data-review]')
    ?.querySelector<HTMLElement>('[type=submit]')
    ?.focus({ preventScroll: true });
