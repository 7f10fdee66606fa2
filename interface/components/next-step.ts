// A closed tab would open as soon as it has the focus.
const controls =
  ':is(button, input, select, textarea):enabled:not([role=tab][aria-selected=false]), a[href], tr[tabindex], [tabindex="0"]';
const items = 'tr, li, [role=row], [role=listitem]';
const areas = 'main, aside, [role=dialog], section:is([aria-label], [aria-labelledby])';

/** One of the elements around the focus, with what stood in it. */
type Level = { parent: Element; children: Element[]; place: number };

const mayTakeFocus = (element?: Element): element is HTMLElement =>
  Boolean(element?.matches(controls) && element.checkVisibility() && !element.closest('[inert]'));
const controlIn = (element: Element) => [element, ...element.querySelectorAll(controls)].find(mayTakeFocus);

/** On nothing, on a whole area, or on the first control of a dialog: there a dialog puts what has lost its place. */
export function isNowhere(element: Element | null) {
  const first = element?.closest('[role=dialog]')?.querySelectorAll<HTMLElement>(controls) ?? [];
  return (
    Boolean(element?.matches(`body, ${areas}`)) ||
    element === [...first].find((control) => control.tabIndex >= 0 && mayTakeFocus(control))
  );
}

function levelsAround(element: Element | null) {
  const area = element?.parentElement?.closest(areas);
  const levels: Level[] = [];
  // An editor puts back its caret itself, and a tree the focus that its rows share.
  if (!area || (element as HTMLElement).isContentEditable || element!.closest('[role=tree]')) return levels;
  for (let child = element!; child !== area; child = child.parentElement!) {
    const children = [...child.parentElement!.children];
    levels.push({ parent: child.parentElement!, children, place: children.indexOf(child) });
  }
  return levels;
}

/** What stands there now: in the place of what has gone, or behind what is still there; then what comes before it. */
function neighbours({ parent, children, place }: Level) {
  const now = [...parent.children];
  const last = children.slice(0, place + 1).findLast((child) => child.parentElement === parent);
  const start = last ? now.indexOf(last) + 1 : 0;
  return { after: now.slice(start), before: now.slice(0, start).reverse() };
}

/** The rows that follow come first. */
function othersBeside(level: Level) {
  const { after, before } = neighbours(level);
  return [...after, ...before].filter((row) => row !== level.children[level.place]);
}

function findNext(levels: Level[]) {
  const left = levels.slice(levels.findIndex(({ parent }) => parent.isConnected));
  const [nearest] = left;
  if (!nearest) return undefined;

  const list = left.find(({ children, place }) => children[place]!.matches(items));
  const row = list?.children[list.place];
  const others = list ? othersBeside(list) : [];
  const inRow = levels.slice(0, list && levels.indexOf(list)).reverse();
  const sameIn = (other: Element) =>
    inRow.reduce<Element | undefined>((at, { place }) => at?.children[place], other);
  const same = others.map(sameIn).find(mayTakeFocus);
  if (same) return same;

  // What came in its stead is the next step of the same thing.
  const [heir] = neighbours(nearest).after;
  const isNew = heir && !nearest.children.includes(heir);
  const step = isNew && !heir.matches(items) && controlIn(heir);
  if (step) return step;

  // Another control of the same row would do something else to what is done.
  const inList = [row, ...others.map(controlIn)].find(mayTakeFocus);
  if (inList) return inList;
  const outside = left.slice(list ? left.indexOf(list) + 1 : 0);
  return outside
    .flatMap((level) => neighbours(level).after)
    .map(controlIn)
    .find(Boolean);
}

/** For a question about one thing of a list: what comes next, should the answer take that away. */
export function nextTo(element: Element | null) {
  const [levels, address] = [levelsAround(element), location.pathname];
  return () => (location.pathname === address ? findNext(levels) : undefined);
}

/**
 * Whoever works by keyboard goes on where he was. When the button that he pressed goes, alone or with its row, its form or
 * its panel's step, the focus passes to the next thing to do: the same button of the next row, what came in its stead, or
 * what follows. Whoever else knows a better place comes first.
 */
export function keepFocusGoing() {
  let held: Element | null = null;
  let levels: Level[] = [];
  let address = '';
  /** It went or was moved with what is around it, or can't be used now; nobody has left it. */
  let isTaken = false;
  let waiting: ReturnType<typeof setTimeout> | undefined;

  const isUsable = () => held?.isConnected && !held.matches(':disabled') && held.checkVisibility();
  const isLost = () => {
    const around = levels.find(({ parent }) => parent.isConnected)?.parent;
    const { activeElement: now } = document;
    const area = now?.closest('[role=dialog]') ?? now;
    return (isTaken || !held?.isConnected) && Boolean(around && area?.contains(around)) && isNowhere(now);
  };

  const observer = new MutationObserver((changes) => {
    isTaken ||= changes.some(
      ({ target, removedNodes }) => target === held || [...removedNodes].some((node) => node.contains(held))
    );
    if (!isTaken) return;
    clearTimeout(waiting);
    // Many a button rests only while it works.
    waiting = setTimeout(passOn, held?.matches(':disabled') ? 1000 : 0);
  });

  function passOn() {
    // A list that loads gives its rows the focus once they are there.
    const isLoading = levels.some(({ parent }) => parent.isConnected && parent.closest('[aria-busy=true]'));
    // What rests while a form is on its way has it back afterwards.
    const isResting =
      held?.isConnected && !isUsable() && levels.at(-1)!.parent.querySelector('[aria-busy=true]');
    if (!isLost() || isLoading || isResting || location.pathname !== address) return;
    const next = isUsable() ? held : (findNext(levels) ?? document.querySelector('h1'));
    if (next instanceof HTMLElement) next.focus({ preventScroll: next.matches('h1') });
  }

  function remember() {
    if (isLost()) return;
    held = document.activeElement;
    levels = levelsAround(held);
    address = location.pathname;
    isTaken = false;
    observer.disconnect();
    if (levels.length > 0)
      observer.observe(document.body, { childList: true, subtree: true, attributeFilter: ['disabled'] });
  }

  /** A click beside it, for one. */
  function leave() {
    setTimeout(() => {
      const isLeft = !isTaken && document.activeElement === document.body && !held?.closest('[inert]');
      if (isLeft) levels = [];
    });
  }

  document.addEventListener('focusin', remember);
  document.addEventListener('focusout', leave);
}
