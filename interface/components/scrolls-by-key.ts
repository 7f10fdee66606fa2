const stops = 'a[href], button, input, select, textarea, [tabindex="0"]';

/** A part that scrolls, but holds nothing to focus, takes the focus itself: else only a pointer could scroll it. */
export function scrollsByKey(part: HTMLElement) {
  const sizes = new ResizeObserver(() => {
    const needsFocus = part.scrollHeight > part.clientHeight && !part.querySelector(stops);
    if (needsFocus) part.tabIndex = 0;
    else part.removeAttribute('tabindex');
  });
  const watch = () => [part, ...part.children].forEach((element) => sizes.observe(element));
  const changes = new MutationObserver(watch);
  changes.observe(part, { childList: true });
  watch();
  return () => {
    changes.disconnect();
    sizes.disconnect();
  };
}
