import { goto } from '$app/navigation';
import { currentRegion, regionPath } from '#core/addresses.ts';

/** What a key with Ctrl (on a Mac, Command) does on every company page, by "Shift+" and the key. */
const shortcuts: Partial<Record<string, () => unknown>> = {
  'Shift+n': () => goto(regionPath(`/company/invoices/add/${currentRegion() === 'eu' ? 'foreign' : '380'}`))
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
