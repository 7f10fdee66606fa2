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
