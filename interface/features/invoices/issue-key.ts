/**
 * Ctrl+Enter issues an invoice from anywhere in its form, but not from a dialog over it. Listens before the fields do:
 * to some of them Enter has a meaning of its own.
 */
export const onIssueKey = (issue: () => unknown) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || event.repeat) return;
  const field = event.target as HTMLElement;
  if (field.closest?.('[role="dialog"]')) return;
  event.preventDefault();
  event.stopPropagation();
  // A field takes over what was typed when it is left.
  field.blur();
  field.focus();
  issue();
};
