import { beforeNavigate, goto } from '$app/navigation';
import { confirmDialog } from './confirm.svelte.ts';
import { translate } from './language.svelte.ts';

/** Asks before unsaved changes are left behind; before the window closes the browser asks in its own words. */
export function askBeforeLeaving(isChanged: () => boolean) {
  let mayLeave = false;
  beforeNavigate(({ to, willUnload, cancel }) => {
    if (mayLeave || !isChanged()) return;
    cancel();
    if (!willUnload && to) void leaveFor(to.url);
  });

  async function leaveFor(url: URL) {
    mayLeave = await askToDiscard();
    if (mayLeave) await goto(url);
  }
}

/** Answers whether unsaved changes may be lost. */
export const askToDiscard = () =>
  confirmDialog({
    title: translate('invoiceStyle.leaveTitle'),
    message: translate('invoiceStyle.leaveMessage'),
    confirmText: translate('invoiceStyle.leave'),
    cancelText: translate('common.cancel'),
    danger: true
  });
