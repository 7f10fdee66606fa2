/** In milliseconds. Whoever has read what a dialog says is slower. */
const reading = 700;

const openedAt = new WeakMap<Element, number>();
const dialogAt = ({ target }: Event) => (target as Element).closest('[role=dialog]');
globalThis.document?.addEventListener(
  'focusin',
  (event) => {
    const dialog = dialogAt(event);
    if (dialog && !openedAt.has(dialog)) openedAt.set(dialog, event.timeStamp);
  },
  { capture: true }
);

/** The last key that was no repetition, and the dialog in which it was pressed. */
let last = { key: '', dialog: null as Element | null };
/** Whether the same key comes once more, now in a dialog that has opened meanwhile. */
let isKeyAgain = false;
globalThis.document?.addEventListener(
  'keydown',
  (event) => {
    const { key, repeat, target } = event;
    if (!repeat) {
      const dialog = dialogAt(event);
      isKeyAgain = key === last.key && dialog !== null && dialog !== last.dialog;
      if (!isKeyAgain) last = { key, dialog };
    }
    // A held Enter would go on pressing whatever comes. In texts it makes lines.
    if (key !== 'Enter' || !repeat || (target as Element).closest('textarea, [contenteditable]')) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  },
  { capture: true }
);

/**
 * The second half of a double click would meet what the first has brought: the next step, or a warning. So would a key
 * that is pressed once more just as a dialog opens.
 */
export function isDoublePress(event: MouseEvent) {
  if (event.detail > 0) return event.detail > 1;
  const dialog = dialogAt(event);
  if (!dialog || !isKeyAgain || document.activeElement !== event.currentTarget) return false;
  return event.timeStamp - (openedAt.get(dialog) ?? 0) < reading;
}

const controls = 'a, button, input, label, select, summary, tr, [role=row], [role=option], [role^=menuitem]';
let firstControl: Element | null = null;

/** What has come under the pointer since the first click, such as the next row, isn't meant by the second. */
function keepToFirst(event: MouseEvent) {
  const found = (event.target as Element).closest(controls);
  const control = found instanceof HTMLLabelElement ? found.control : found;
  if (event.detail < 2) firstControl = control;
  if (control === firstControl) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}
globalThis.document?.addEventListener('click', keepToFirst, { capture: true });
globalThis.document?.addEventListener('dblclick', keepToFirst, { capture: true });
