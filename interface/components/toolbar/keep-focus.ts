/** What is typed after a button was pressed belongs into the text. Only a field hears that it was left. */
export function keepFocus(event: MouseEvent) {
  const button = (event.target as Element).closest('button');
  if (button && !button.ariaHasPopup && !document.activeElement?.matches('input')) event.preventDefault();
}
