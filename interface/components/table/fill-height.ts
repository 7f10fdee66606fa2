import { on } from 'svelte/events';

/** In a narrower window the page scrolls as a whole, since little would remain for the rows. */
const fillBreakpoint = 720;
const watchedAncestors = 8;
const gapAbove = 12;

/** The element that scrolls the table along with the page around it; none when the window does. */
function findScroller(host: Element) {
  for (let element = host.parentElement; element; element = element.parentElement) {
    if (/auto|scroll|overlay/.test(getComputedStyle(element).overflowY)) return element;
  }
  return null;
}

function viewOf(scroller: Element | null) {
  return {
    top: scroller?.getBoundingClientRect().top ?? 0,
    scrolled: scroller?.scrollTop ?? window.scrollY,
    height: scroller?.clientHeight ?? window.innerHeight,
    // A page with a head that stays in place tells it this way, for focused fields as well.
    pinnedTop: lengthOf(getComputedStyle(scroller ?? document.documentElement).scrollPaddingTop)
  };
}

/** The height in which the table ends where its page ends; none when it is too low to be of use. */
export function measureFillHeight(host: HTMLElement, leastHeight: number) {
  if (!host.isConnected || window.innerWidth < fillBreakpoint) return undefined;
  const scroller = findScroller(host);
  const view = viewOf(scroller);
  const offset = host.getBoundingClientRect().top - view.top + view.scrolled;
  const available = Math.floor(view.height - offset - spaceBelow(host, scroller));
  return available < leastHeight ? undefined : available;
}

function spaceBelow(host: Element, scroller: Element | null) {
  let space = 0;
  for (
    let element = host;
    element !== scroller && element.parentElement;
    element = element.parentElement as Element
  ) {
    for (let next = element.nextElementSibling; next; next = next.nextElementSibling) {
      if (!liesBeside(next, element)) space += spaceOf(next);
    }
    space += lengthOf(getComputedStyle(element).marginBottom);
    space += lengthOf(getComputedStyle(element.parentElement).paddingBottom);
  }
  return space;
}

/** As a panel that is open next to the list. */
function liesBeside(sibling: Element, element: Element) {
  return sibling.getBoundingClientRect().left >= element.getBoundingClientRect().right;
}

function spaceOf(element: Element) {
  const style = getComputedStyle(element);
  const takesNone =
    element.hasAttribute('data-table-sentinel') ||
    style.display === 'none' ||
    ['absolute', 'fixed'].includes(style.position);
  if (takesNone) return 0;
  return element.getBoundingClientRect().height + lengthOf(style.marginTop) + lengthOf(style.marginBottom);
}

const lengthOf = (length: string) => Number.parseFloat(length) || 0;

/** Calls back, at most once a frame, when the room around the element may have changed. */
export function watchRoom(host: HTMLElement, measure: () => void) {
  let frame = 0;
  const request = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(measure);
  };
  const sizes = new ResizeObserver(request);
  const scroller = findScroller(host);
  let ancestor = host.parentElement;
  for (let count = 0; ancestor && count < watchedAncestors; count += 1) {
    sizes.observe(ancestor);
    ancestor = ancestor === scroller ? null : ancestor.parentElement;
  }
  const stopListening = on(window, 'resize', request);
  request();
  return () => {
    stopListening();
    sizes.disconnect();
    cancelAnimationFrame(frame);
  };
}

/** After other rows took the place of those that were read, the page scrolls back to the table's top. */
export function bringIntoView(host: HTMLElement) {
  if (!host.isConnected) return;
  const scroller = findScroller(host);
  const view = viewOf(scroller);
  const distance = host.getBoundingClientRect().top - view.top;
  if (distance >= view.pinnedTop) return;
  (scroller ?? window).scrollTo({
    top: Math.max(0, distance + view.scrolled - view.pinnedTop - gapAbove),
    behavior: matchMedia('(prefers-reduced-motion: reduce)').matches ? 'instant' : 'smooth'
  });
}
