/** `{@attach arrowKeys}` on a list of links or buttons: the arrow keys go from one to the next. */
export function arrowKeys(list: HTMLElement) {
  const move = (event: KeyboardEvent) => {
    const entries = [...list.querySelectorAll<HTMLElement>('a, button:enabled')];
    const current = entries.indexOf(event.target as HTMLElement);
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    const next = step && current >= 0 ? entries[current + step] : undefined;
    if (!next) return;
    event.preventDefault();
    next.focus();
  };
  list.addEventListener('keydown', move);
  return () => list.removeEventListener('keydown', move);
}
