import type { ActionEntry } from '#components/ActionListItem.svelte';
import type { Action } from '#core/action.svelte.ts';

/** What takes something away stands last in a menu, by itself. */
export const dangerEntry = <Subject, Result>(
  action: Action<Subject, Result>,
  subject: NoInfer<Subject>
): ActionEntry => ({
  label: action.label,
  icon: action.icon,
  danger: true,
  startsGroup: true,
  onselect: () => void action.start(subject)
});
