import type { PdfEditor } from './editor.svelte.ts';

type Handler = (this: Element, event: Event) => void;
const types = ['change', 'click', 'input', 'keydown', 'pointerdown', 'pointermove'];

/**
 * The viewer was compiled for an older Svelte, which kept an element's handlers in properties such as `__input`.
 * The one of today doesn't look there, so without this nobody could select a note or type into a form.
 */
export function answerEvents(pages: HTMLElement) {
  const answer = (event: Event) => {
    for (let element = event.target as Element | null; element && element !== pages;) {
      // A handler may take its element away.
      const parent: Element | null = element.parentElement;
      const handler = (element as unknown as Record<string, Handler | undefined>)[`__${event.type}`];
      if (!(element as HTMLButtonElement).disabled) handler?.call(element, event);
      if (event.cancelBubble) return;
      element = parent;
    }
  };
  for (const type of types) pages.addEventListener(type, answer);
  return () => types.forEach((type) => pages.removeEventListener(type, answer));
}

/**
 * The viewer takes the first touch after typing for its end and draws nothing. With a tool in his hand the user means
 * to draw, and where typing had ended before, he means something else, too: the touch happens once more.
 */
export const repeatLostTouch = (editor: PdfEditor) => (pages: HTMLElement) => {
  let isLost = false;
  const look = ({ isTrusted }: Event) => {
    const typed = pages.querySelector('[contenteditable=true]');
    const isOnlyEnd = typed === document.activeElement && editor.tool === 'select';
    isLost = isTrusted && typed !== null && !isOnlyEnd;
  };
  const repeat = (event: PointerEvent) => {
    if (isLost) event.target!.dispatchEvent(new PointerEvent('pointerdown', event));
  };
  pages.addEventListener('pointerdown', look, { capture: true });
  pages.addEventListener('pointerdown', repeat);
  return () => {
    pages.removeEventListener('pointerdown', look, { capture: true });
    pages.removeEventListener('pointerdown', repeat);
  };
};
