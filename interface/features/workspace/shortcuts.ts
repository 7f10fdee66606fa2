import { goto } from '$app/navigation';
import { regionPath } from '#core/addresses.ts';
import { newInvoicePath } from './new-documents.ts';

/** What a key with Ctrl (on a Mac, Command) does on every company page, by "Shift+" and the key. */
const shortcuts: Partial<Record<string, () => unknown>> = {
  'Shift+n': () => goto(regionPath(newInvoicePath()))
};

type Press = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'target'>;

/** The deed behind a key press; in text the keys belong to the writing. */
export function shortcutOf({ key, ctrlKey, metaKey, shiftKey, target }: Press) {
  if (!(ctrlKey || metaKey) || isTextField(target)) return undefined;
  return shortcuts[(shiftKey ? 'Shift+' : '') + key.toLowerCase()];
}

function isTextField(target: EventTarget | null) {
  return (
    target instanceof HTMLElement && (target.isContentEditable || /^(INPUT|TEXTAREA)$/.test(target.tagName))
  );
}
