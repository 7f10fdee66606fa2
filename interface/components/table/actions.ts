import type { ActionEntry } from '../ActionListItem.svelte';
import type { IconName } from '../icons.ts';

/** Something that can be done with a row. */
export type TableAction<Row> = {
  name: string;
  action: (row: Row) => unknown;
  /** Without it the action applies to every row. */
  renderIf?: (row: Row) => boolean;
  icon?: IconName;
  /** "red" sets a deed that destroys apart from the others. */
  color?: string;
  type?: 'button';
};

export function actionsFor<Row>(row: Row, actions: TableAction<Row>[]) {
  return actions.filter((action) => action.renderIf?.(row) ?? true);
}

export function menuEntries<Row>(row: Row, actions: TableAction<Row>[]): ActionEntry[] {
  return actionsFor(row, actions).map(({ name, action, icon, color }, index, shown) => ({
    label: name,
    icon,
    danger: color === 'red',
    startsGroup: color === 'red' && index > 0 && shown[index - 1]?.color !== 'red',
    onselect: () => action(row)
  }));
}
