import type { DocumentPanel } from './panel.ts';

/** What is typed into a Word document goes through a field that lies outside of its panel. */
const wordField = '.paged-editor__hidden-pm';

/**
 * Whether a key that was pressed anywhere on the page is meant for the editor in a panel. Beside a list only those
 * pressed within the panel are; filling the window it also gets those of its menus, which lie beside it.
 */
export function isForEditor({ target }: KeyboardEvent, panel: DocumentPanel) {
  if (!(target instanceof Element)) return false;
  const own = `[data-panel="${panel.id}"]`;
  const dialog = target.closest('[role=dialog]');
  // A panel may itself lie in one.
  if (dialog && !dialog.querySelector(own)) return false;
  return panel.fullscreen || target.closest(`${own}, ${wordField}`) !== null;
}
