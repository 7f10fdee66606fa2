type Keys = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'target' | 'defaultPrevented'>;

/** What a key means on the book's page: nothing while somebody types, or a dialog is open. */
export function pageCommand(
  { key, ctrlKey, metaKey, altKey, target, defaultPrevented }: Keys,
  { isDialogOpen, hasSelection }: { isDialogOpen: boolean; hasSelection: boolean }
): 'clear' | 'add' | 'search' | undefined {
  if (isDialogOpen || defaultPrevented) return undefined;
  if (key === 'Escape') return hasSelection ? 'clear' : undefined;
  const field = (target as Element | null)?.closest?.('input, textarea, select, [contenteditable]');
  const takesText = field && !field.matches('[type=checkbox], [type=radio]');
  if (takesText || ctrlKey || metaKey || altKey) return undefined;
  if (key.toLowerCase() === 'n') return 'add';
  return key === '/' ? 'search' : undefined;
}
