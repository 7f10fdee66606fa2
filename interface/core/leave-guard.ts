import { beforeNavigate, goto } from '$app/navigation';
import { confirmDialog } from './confirm.svelte.ts';
import { stableStringify } from './format.ts';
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
const askToDiscard = () =>
  confirmDialog({
    title: translate('confirm.leaveTitle'),
    message: translate('confirm.leaveMessage'),
    confirmText: translate('confirm.leave'),
    cancelText: translate('common.cancel'),
    danger: true
  });

/** Knows whether a form has changed since it was opened, and asks before that is lost. */
export class FormChanges {
  readonly #read: () => unknown;
  #opened = '';

  constructor(read: () => unknown) {
    this.#read = read;
  }

  /** To be called once the form is filled. */
  start() {
    this.#opened = this.#written();
  }

  exist = () => this.#written() !== this.#opened;
  mayBeLost = () => !this.exist() || askToDiscard();

  #written() {
    return stableStringify(this.#read());
  }
}
