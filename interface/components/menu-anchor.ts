/** Where the menu of an item opens: at the pointer, or at the item's lower left corner when a key asked for it. */
export function menuAnchor(event: MouseEvent, item = event.currentTarget as Element) {
  const { left, bottom } = item.getBoundingClientRect();
  const isByKey = event.button < 0;
  const place = isByKey ? new DOMRect(left, bottom, 0, 0) : new DOMRect(event.clientX, event.clientY, 0, 0);
  return { getBoundingClientRect: () => place };
}
