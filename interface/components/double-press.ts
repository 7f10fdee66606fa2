/** In milliseconds. Whoever has read what his first click has brought is slower. */
const longest = 300;

let last = { timeStamp: 0, dialog: null as Element | null, detail: 1 };
let before = { ...last, timeStamp: -Infinity };
globalThis.document?.addEventListener(
  'click',
  ({ timeStamp, target, detail }) => {
    const dialog = (target as Element).closest('[role=dialog], [role=alertdialog]');
    [before, last] = [last, { timeStamp, dialog, detail }];
  },
  { capture: true }
);

/**
 * The second half of a double click would meet what the first has brought: the next step, the next row, or a warning. So
 * would a key that is pressed twice, whose clicks have no number, where the first has opened a dialog.
 */
export function isDoublePress({ detail }: MouseEvent) {
  const isSecondKey =
    detail === 0 && before.detail === 0 && last.dialog !== null && last.dialog !== before.dialog;
  return (detail > 1 || isSecondKey) && last.timeStamp - before.timeStamp < longest;
}

/** A held Enter would go on pressing whatever comes. In texts it makes lines. */
globalThis.document?.addEventListener(
  'keydown',
  (event) => {
    const { key, repeat, target } = event;
    if (key !== 'Enter' || !repeat || (target as Element).closest('textarea, [contenteditable]')) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  },
  { capture: true }
);
