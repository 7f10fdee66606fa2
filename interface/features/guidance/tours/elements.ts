/** The first element that a selector names. One that the page's code can't read names none. */
export function findTarget(root: ParentNode, target: string): HTMLElement | null {
  try {
    return root.querySelector<HTMLElement>(target);
  } catch {
    return null;
  }
}

/** Whether the user can see the element, as far as the page's own rules tell. */
export function isElementVisible(element: HTMLElement | null | undefined): boolean {
  if (!element?.isConnected) return false;
  for (let place: HTMLElement | null = element; place; place = place.parentElement) {
    if (place.hidden || place.hasAttribute('inert') || place.getAttribute('aria-hidden') === 'true')
      return false;
    // Opacity isn't inherited, yet it hides all that is inside.
    if (Number(getComputedStyle(place).opacity || '1') === 0) return false;
  }
  const { display, visibility } = getComputedStyle(element);
  if (display === 'none' || visibility === 'hidden' || visibility === 'collapse') return false;
  const { width, height } = element.getBoundingClientRect();
  return width > 0 && height > 0;
}

/** Opens the part of the page in which an element is folded away, such as the navigation of a narrow window. */
export function unfold(element: HTMLElement) {
  const folded = document.querySelectorAll<HTMLElement>('[aria-controls][aria-expanded="false"]');
  for (const button of folded) {
    if (document.getElementById(button.getAttribute('aria-controls')!)?.contains(element)) button.click();
  }
}

type WaitOptions = { root?: Document | HTMLElement; timeoutMs?: number; signal?: AbortSignal };

/** Answers the element as soon as the page has it, or nothing when it doesn't come in time. */
export function waitForElement(
  target: string,
  { root = document, timeoutMs = 3000, signal }: WaitOptions = {}
): Promise<HTMLElement | null> {
  const found = findTarget(root, target);
  if (found || signal?.aborted) return Promise.resolve(found);

  return new Promise((resolve) => {
    const answer = (element: HTMLElement | null) => {
      observer.disconnect();
      clearInterval(lookup);
      clearTimeout(timeout);
      signal?.removeEventListener('abort', giveUp);
      resolve(element);
    };
    const giveUp = () => answer(null);
    const look = () => {
      const element = findTarget(root, target);
      if (element) answer(element);
    };

    const observer = new MutationObserver(look);
    observer.observe('body' in root ? (root.body ?? root.documentElement) : root, {
      attributes: true,
      childList: true,
      subtree: true
    });
    // What appears by a change that no observer reports, such as a loaded frame, is found by looking again.
    const lookup = setInterval(look, 60);
    const timeout = setTimeout(giveUp, timeoutMs);
    signal?.addEventListener('abort', giveUp);
  });
}
