/** Ctrl+Enter issues an invoice from anywhere in its form, but not from a dialog over it. */
export const onIssueKey = (issue: () => unknown) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || event.repeat) return;
  if ((event.target as Element).closest?.('[role="dialog"], [role="alertdialog"]')) return;
  event.preventDefault();
  issue();
};
