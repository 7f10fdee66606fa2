import { goto } from '$app/navigation';
import { headParts } from '#components/page/head-parts.svelte.ts';
import { newInvoicePath } from '#components/page/new-documents.ts';
import { addDocumentModalStore, mayArchive } from '#core/add-document-modals.ts';
import { currentRegion, regionPath } from '#core/addresses.ts';

/** What a key with Ctrl (on a Mac, Command) does on every company page, by "Shift+" and the key. */
const shortcuts: Partial<Record<string, () => unknown>> = {
  k: headParts.openSearch,
  // Where it does nothing, the browser's own window doesn't open instead.
  n: () => currentRegion() === 'rs' && mayArchive() && addDocumentModalStore.openArchiveModal(),
  'Shift+n': () => goto(regionPath(newInvoicePath()))
};

type Press = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'target'>;

/** The deed behind a key press; in text the keys belong to the writing, except for the search's. */
export function shortcutOf({ key, ctrlKey, metaKey, shiftKey, target }: Press) {
  if (!(ctrlKey || metaKey)) return undefined;
  const name = (shiftKey ? 'Shift+' : '') + key.toLowerCase();
  return isTextField(target) && name !== 'k' ? undefined : shortcuts[name];
}

function isTextField(target: EventTarget | null) {
  return (
    target instanceof HTMLElement && (target.isContentEditable || /^(INPUT|TEXTAREA)$/.test(target.tagName))
  );
}
